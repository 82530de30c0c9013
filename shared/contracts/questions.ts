import { booleanOf, type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '../json/fields.ts'

/** A tool call that waits for the person's word. */
export interface PendingPermission {
  id: string
  sessionId: string
  conversationId?: string
  action: string
  /** What the action touches: paths, commands, addresses. */
  resources: readonly string[]
  message: string
  /** Why the person is asked, in sentences. */
  reasons?: readonly string[]
  /** What "Always allow" would save, in every project. */
  always?: readonly string[]
  /** The arguments of a tool whose name and resources don't tell what it would do. */
  input?: JsonRecord
  /** The command of the activity that waits for the answer. */
  command?: string
  /** What would change in files. */
  diff?: string
  defaultToNo?: boolean
  /** "Always allow" isn't offered. */
  suppressAlwaysAllowRule?: boolean
}

export type PermissionReply = 'once' | 'always' | 'reject'

/** A question as the agent asked it; `decodeQuestionForm` makes a form of it. */
export interface QuestionRequest {
  id: string
  /** `global` when no session asked. */
  sessionId: string
  conversationId?: string
  title: string
  fields: readonly unknown[]
}

/** What the person fills in to answer an agent. */
export interface QuestionForm {
  id: string
  sessionId: string
  conversationId?: string
  title: string
  /** At least one. */
  fields: readonly QuestionField[]
}

/** `external` is a step that the person does elsewhere and confirms here. */
export type QuestionFieldType = 'string' | 'number' | 'integer' | 'boolean' | 'multiselect' | 'external'

export interface QuestionField {
  key: string
  type: QuestionFieldType
  title?: string
  description?: string
  required?: boolean
  /** Not shown; its default is the answer. */
  hidden?: boolean
  /** Shown only when all of these hold for the answers before it. */
  when?: readonly QuestionFieldCondition[]
  format?: string
  placeholder?: string
  /** Bounds on the length of a text, and a regular expression that it must match. */
  minLength?: number
  maxLength?: number
  pattern?: string
  minimum?: number
  maximum?: number
  /** Bounds on the number of chosen options. */
  minItems?: number
  maxItems?: number
  /** An answer beside the options is allowed. */
  custom?: boolean
  options?: readonly QuestionFieldOption[]
  url?: string
  defaultString?: string
  defaultNumber?: number
  defaultBoolean?: boolean
  defaultArray?: readonly string[]
}

export interface QuestionFieldOption {
  value: string
  label: string
  description?: string
}

export interface QuestionFieldCondition {
  key: string
  op: 'eq' | 'neq'
  value: string | number | boolean
}

/** Reads what an agent asked. Null when no usable form is left; fields that can't be read are dropped. */
export function decodeQuestionForm(value: unknown): QuestionForm | null {
  const request = recordOf(value)
  const id = trimmedTextOf(request?.id)
  const sessionId = trimmedTextOf(request?.sessionId ?? request?.sessionID)
  const fields = listOf(request?.fields, decodeQuestionField)
  if (!id || !sessionId || fields.length === 0) return null
  return {
    id,
    sessionId,
    conversationId: trimmedTextOf(request?.conversationId),
    title: trimmedTextOf(request?.title) ?? 'Question',
    fields,
  }
}

/** Reads a list of open questions and keeps those that make a form. */
export function decodeQuestionFormList(value: unknown): QuestionForm[] {
  return listOf(value, decodeQuestionForm)
}

/** Reads one field of a form. */
export function decodeQuestionField(value: unknown): QuestionField | null {
  const field = recordOf(value)
  const key = trimmedTextOf(field?.key ?? field?.name)
  if (!field || !key) return null
  const options = listOf(field.options, decodeOption)
  const when = listOf(field.when, decodeCondition)
  return {
    key,
    type: fieldTypes.find((type) => type === trimmedTextOf(field.type)) ?? 'string',
    title: trimmedTextOf(field.title),
    description: trimmedTextOf(field.description),
    required: booleanOf(field.required),
    hidden: booleanOf(field.hidden),
    when: when.length > 0 ? when : undefined,
    format: trimmedTextOf(field.format),
    placeholder: trimmedTextOf(field.placeholder),
    minLength: numberOf(field.minLength),
    maxLength: numberOf(field.maxLength),
    pattern: trimmedTextOf(field.pattern),
    minimum: numberOf(field.minimum),
    maximum: numberOf(field.maximum),
    minItems: numberOf(field.minItems),
    maxItems: numberOf(field.maxItems),
    custom: booleanOf(field.custom),
    options: options.length > 0 ? options : undefined,
    url: trimmedTextOf(field.url),
    defaultString: textOf(field.default),
    defaultNumber: numberOf(field.default),
    defaultBoolean: booleanOf(field.default),
    defaultArray: Array.isArray(field.default) ? listOf(field.default, textOf) : undefined,
  }
}

const fieldTypes: readonly QuestionFieldType[] = ['number', 'integer', 'boolean', 'multiselect', 'external']

/** An option may be a bare text, or name only its value or only its label. */
function decodeOption(entry: unknown): QuestionFieldOption | null {
  const option = recordOf(entry) ?? { value: textOf(entry) }
  const value = trimmedTextOf(option.value ?? option.label)
  const label = trimmedTextOf(option.label ?? option.value)
  return value && label ? { value, label, description: trimmedTextOf(option.description) } : null
}

function decodeCondition(entry: unknown): QuestionFieldCondition | null {
  const condition = recordOf(entry)
  const key = trimmedTextOf(condition?.key)
  const op = condition?.op
  const value = textOf(condition?.value) ?? numberOf(condition?.value) ?? booleanOf(condition?.value)
  return key && (op === 'eq' || op === 'neq') && value !== undefined ? { key, op, value } : null
}
