import type { QuestionField } from '#shared/contracts/questions.ts'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { QuestionAnswer } from '../../runs.ts'

/** What the agent wants to know, as a form for people. */
export interface ElicitationForm {
  readonly title: string
  readonly fields: readonly ElicitationField[]
}

interface ElicitationField {
  /** As people see it. The value of an option is the id of its choice. */
  readonly shown: QuestionField
  readonly choices: readonly Choice[]
  /** The agent takes an answer beside the choices here. */
  readonly ownAnswerKey?: string
}

interface Choice {
  /** Never empty. */
  readonly id: string
  /** Exactly as the agent gave it. */
  readonly value: string
  readonly label: string
  readonly description?: string
}

type Content = Record<string, string | number | boolean | readonly string[]>

/** Reads what an agent asks. What it can't be answered is left out. */
export function buildElicitationForm(params: unknown): ElicitationForm {
  const request = recordOf(params) ?? {}
  const title =
    trimmedTextOf(request.message) ?? trimmedTextOf(request.title) ?? 'Agent requested additional information'
  const url = textOf(request.url)
  if (url) return { title, fields: [{ shown: { key: 'url', type: 'external', title, url }, choices: [] }] }

  const schema = recordOf(request.requestedSchema) ?? recordOf(request.schema)
  const required = listOf(schema?.required, textOf)
  const all = Object.entries(recordOf(schema?.properties) ?? {}).flatMap(
    ([key, property]) => readField(key, recordOf(property), required.includes(key)) ?? [],
  )
  const fields = sortQuestions(foldOwnAnswers(all))
  // A form without a field would never be shown.
  const open = { shown: { key: 'response', type: 'string', title }, choices: [] } as const
  return { title, fields: fields.length > 0 ? fields : [open] }
}

/** The agent's answer to a person's. Without one they decline; what doesn't fit the form is no answer at all. */
export function buildElicitationResponse({ fields }: ElicitationForm, answers: QuestionAnswer | undefined): JsonRecord {
  if (!answers) return { action: 'decline' }
  const content: Content = {}
  for (const field of fields) {
    if (field.shown.type === 'external') continue
    const read = readAnswer(field, answers[field.shown.key])
    if (!read || (field.shown.required && !(field.shown.key in read))) return { action: 'cancel' }
    Object.assign(content, read)
  }
  return { action: 'accept', content }
}

function readField(key: string, property: JsonRecord | undefined, required: boolean): ElicitationField | undefined {
  if (!property || !key || key !== key.trim()) return undefined
  const about = { key, title: trimmedTextOf(property.title) ?? key, description: trimmedTextOf(property.description) }
  const type = textOf(property.type)
  if (type === 'boolean' || type === 'integer' || type === 'number') {
    const range = { minimum: numberOf(property.minimum), maximum: numberOf(property.maximum) }
    return { shown: { ...about, type, required, ...(type !== 'boolean' && range) }, choices: [] }
  }
  const choices = readChoices(type === 'array' ? recordOf(property.items) : property)
  const options = choices.map(({ id: value, ...choice }) => ({
    value,
    label: choice.label,
    description: choice.description,
  }))
  if (type === 'array') {
    const [minItems, maxItems] = [countOf(property.minItems), countOf(property.maxItems)]
    const most = Math.min(choices.length, maxItems ?? choices.length)
    if (most === 0 || (minItems ?? 0) > most) return undefined
    return { shown: { ...about, type: 'multiselect', required, options, minItems, maxItems }, choices }
  }
  const limits = choices.length > 0 ? { options } : textLimits(property)
  return { shown: { ...about, type: 'string', required, ...limits }, choices }
}

function textLimits({ format, maxLength, minLength, pattern }: JsonRecord) {
  const limits = { minLength: countOf(minLength), maxLength: countOf(maxLength), format: textOf(format) }
  const quick = textOf(pattern)
  if (!quick || !isQuick(quick)) return limits
  return { ...limits, pattern: quick, maxLength: Math.min(limits.maxLength ?? patternLength, patternLength) }
}

/** The longest text that the page tests against an agent's pattern. */
const patternLength = 500

/**
 * Whether a pattern is surely tested in no time, as `^(a+)+$` isn't, which holds the page up for minutes. The agent
 * itself checks the answer in any case.
 */
function isQuick(pattern: string): boolean {
  if (/\\(?:[1-9]|k<)/.test(pattern)) return false
  const rest = pattern.replace(/\\./gs, 'x').replace(/\[[^\]]*\]/g, 'x')
  const repetitions = rest.replaceAll('(?', '(').match(/[*+?{]/g) ?? []
  return repetitions.length <= 2 && rest.split('(').length <= 2 && !/\)[*+?{]/.test(rest)
}

function readChoices(schema: JsonRecord | undefined): Choice[] {
  const titled = [schema?.oneOf, schema?.anyOf].find(Array.isArray)
  const raw = titled
    ? listOf(titled, recordOf).flatMap(({ const: value, title, description }) =>
        typeof value === 'string'
          ? { value, title: trimmedTextOf(title), description: trimmedTextOf(description) }
          : [],
      )
    : listOf(schema?.enum, textOf).map((value) => ({ value, title: undefined, description: undefined }))
  const choices = raw.map(({ description, title, value }) => {
    // Quotation marks keep what a trimmed value would lose.
    const id = value && value === value.trim() ? value : JSON.stringify(value)
    return { id, value, label: title ?? id, description }
  })
  const withId = (choice: Choice) => ({ ...choice, label: `${choice.label} [${choice.id}]` })
  const labels = choices.map(({ label }) => label)
  const told = choices.map((choice) => (isRepeated(choice.label, labels) ? withId(choice) : choice))
  // A label with an id can be the title of another choice.
  const toldLabels = told.map(({ label }) => label)
  return toldLabels.some((label) => isRepeated(label, toldLabels)) ? choices.map(withId) : told
}

const isRepeated = (text: string, texts: readonly string[]) => texts.indexOf(text) !== texts.lastIndexOf(text)

/** Agents ask for an answer beside the choices in a field of its own, called after the other. The card has a place for it. */
function foldOwnAnswers(fields: readonly ElicitationField[]): ElicitationField[] {
  const folded = new Set<string>()
  const result = fields.map((field) => {
    const { key, required, type } = field.shown
    const mayFold = findOther(field) ?? (type === 'string' && field.choices.length > 0 && !required)
    const own = fields.find(
      ({ choices, shown }) =>
        [`${key}__other`, `${key}_other`].includes(shown.key) &&
        shown.type === 'string' &&
        choices.length === 0 &&
        !shown.required,
    )
    if (!mayFold || !own || folded.has(own.shown.key)) return field
    folded.add(own.shown.key)
    // That place stands for the choice which only says that there is another answer.
    const other = findOther(field)?.id
    const options = field.shown.options?.filter(({ value }) => value !== other)
    return { ...field, shown: { ...field.shown, options, custom: true }, ownAnswerKey: own.shown.key }
  })
  return result.filter(({ shown }) => !folded.has(shown.key))
}

/** Questions that are only numbered come in any order. */
function sortQuestions(fields: readonly ElicitationField[]): readonly ElicitationField[] {
  const place = ({ shown }: ElicitationField) => Number(/^q(\d+)$/.exec(shown.key)?.[1] ?? Number.NaN)
  return fields.some((field) => Number.isNaN(place(field))) ? fields : fields.toSorted((a, b) => place(a) - place(b))
}

const findOther = ({ choices }: ElicitationField) =>
  choices.find(({ label, value }) => [label, value].some((word) => word.trim().toLowerCase() === 'other'))

const countOf = (value: unknown) => {
  const count = numberOf(value)
  return count !== undefined && count >= 0 ? Math.floor(count) : undefined
}

/** What an answer adds to the content; nothing when it doesn't fit. */
function readAnswer(field: ElicitationField, answer: string | readonly string[] | undefined): Content | undefined {
  const { key, maxItems = Number.POSITIVE_INFINITY, minItems = 0, type } = field.shown
  if (answer === undefined || answer.length === 0) return {}
  if (type === 'boolean') return answer === 'true' || answer === 'false' ? { [key]: answer === 'true' } : undefined
  if (type === 'integer' || type === 'number') {
    const number = typeof answer === 'string' && answer.trim() ? Number(answer) : Number.NaN
    return (type === 'integer' ? Number.isInteger(number) : Number.isFinite(number)) ? { [key]: number } : undefined
  }
  if (field.choices.length === 0) return typeof answer === 'string' ? { [key]: answer } : undefined

  const chosen = new Set<string>()
  const own: string[] = []
  for (const text of [answer].flat()) {
    const choice = field.choices.find(({ id }) => id === text) ?? field.choices.find(({ label }) => label === text)
    if (choice) chosen.add(choice.value)
    else own.push(text.trim())
  }
  const other = own.length > 0 && findOther(field)
  if (other) chosen.add(other.value)
  if (own.length > 0 && !field.ownAnswerKey) return undefined
  const added = field.ownAnswerKey && own.length > 0 && { [field.ownAnswerKey]: own.join(', ') }
  const [value] = chosen
  if (type !== 'multiselect') return { ...(value !== undefined && { [key]: value }), ...added }
  return chosen.size < minItems || chosen.size > maxItems ? undefined : { [key]: [...chosen], ...added }
}
