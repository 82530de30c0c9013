/*
 * Turns a conversation into the messages of a chat-completions request. `messagesToWire` joins the
 * system parts, has `fitResults` shorten the tool results to suit the model's context limit, and
 * hands each message to the builder for its role. User messages and the files of tool results both
 * go through `filePart`, which sends a file or a notice in its place, depending on the model's
 * capabilities. One tool message can become several on the wire, so positions in the output
 * needn't match the input.
 */
import type { ModelRecord } from '../contract/plugin.ts'
import type { ModelPart, ModelResult, WireExtras } from '../contract/records.ts'
import type { ModelRequest } from '../parts.ts'
import { fitResults } from './fit-results.ts'

export type WireMessage = Readonly<Record<string, unknown>>

/** The conversation as the chat-completions API takes it. */
export function messagesToWire({ system, messages, to }: Pick<ModelRequest, 'system' | 'messages' | 'to'>) {
  // One system message, because many chat templates refuse a second one.
  const instructions = system.map((part) => part.text).join('\n\n')
  const wire: WireMessage[] = instructions ? [{ role: 'system', content: instructions }] : []
  for (const message of fitResults(messages, to.model.limit.context)) {
    const parts = typeof message.content === 'string' ? [textPart(message.content)] : message.content
    if (message.role === 'user') wire.push(userMessage(parts, to.model))
    else if (message.role === 'assistant') wire.push(assistantMessage(parts, to.model, message.providerMetadata))
    else wire.push(...toolMessages(parts, to.model))
  }
  return wire
}

function userMessage(parts: readonly ModelPart[], model: ModelRecord): WireMessage {
  const content = parts.flatMap((part) =>
    part.type === 'file' ? filePart(part, model) : part.type === 'text' ? [textPart(part.text)] : [],
  )
  const texts = content.filter((part) => part.type === 'text')
  // The list form is used only if something other than text is among the parts. Otherwise two
  // texts `a` and `b` go out as one string with an empty line between them.
  return { role: 'user', content: texts.length < content.length ? content : joinTexts(texts, '\n\n') }
}

function assistantMessage(parts: readonly ModelPart[], model: ModelRecord, extras?: WireExtras): WireMessage {
  // The extras of a call are spread first, so the fields set here win over them. `arguments` has
  // to be JSON text, hence `{}` for a call without input.
  const calls = parts
    .filter((part) => part.type === 'tool-call')
    .map(({ id, name, input, providerMetadata }) => ({
      ...providerMetadata,
      id,
      type: 'function',
      function: { name: validName(name), arguments: JSON.stringify(input ?? {}) },
    }))
  const text = joinTexts(
    parts.filter((part) => part.type === 'text'),
    '',
  )
  const reasoning = joinTexts(
    parts.filter((part) => part.type === 'reasoning'),
    '',
  )
  const reasoningField = model.compatibility?.reasoningField
  // Here, too, the extras give way to the fields after them. Without text, `content` is null
  // beside calls and an empty string if there are none. Reasoning goes out only if the model's
  // record names a field for it.
  return {
    ...extras,
    role: 'assistant',
    content: text || (calls.length > 0 ? null : ''),
    ...(reasoning && reasoningField && { [reasoningField]: reasoning }),
    ...(calls.length > 0 && { tool_calls: calls }),
  }
}

/** Models make up names. Providers would refuse every later request for one that they don't allow. */
const validName = (name: string) => name.replace(/[^\w-]/g, '_') || 'unknown'

/** Results hold only text on the wire, so their files follow in the name of the user. */
function toolMessages(parts: readonly ModelPart[], model: ModelRecord): WireMessage[] {
  const results = parts.filter((part) => part.type === 'tool-result')
  const files = results.flatMap(({ result }) =>
    typeof result === 'object' && result.type === 'content' ? result.value.filter((part) => part.type === 'file') : [],
  )
  // The results stay together, because the API expects the calls to be answered before another
  // role speaks. Their files share a single user message after them.
  return [
    ...results.map(({ id, result }) => ({ role: 'tool', tool_call_id: id, content: resultText(result) })),
    ...(files.length > 0 ? [userMessage(files, model)] : []),
  ]
}

/**
 * Files in the content are skipped, since `toolMessages` sends them separately.
 */
function resultText(result: ModelResult): string {
  if (typeof result === 'string') return result
  if (result.type === 'json') return JSON.stringify(result.value)
  if (result.type === 'content')
    return joinTexts(
      result.value.filter((part) => part.type === 'text'),
      '\n',
    )
  return result.value
}

type FilePart = Extract<ModelPart, { type: 'file' }>

type WirePart =
  | { type: 'text'; text: string }
  | { type: 'image_url'; image_url: { url: string } }
  | { type: 'file'; file: { filename: string; file_data: string } }

function filePart({ uri, mime, name, inText }: FilePart, { capabilities }: ModelRecord): WirePart[] {
  // Other types have no kind, so they never go out as files: `audio/wav` ends in a notice with its
  // MIME type, or in nothing if `inText` is set.
  const kind = mime.startsWith('image/') ? 'image' : mime === 'application/pdf' ? 'pdf' : undefined
  if (kind === undefined || !capabilities.input.includes(kind)) {
    if (inText) return []
    // Providers look for exactly this text.
    const notice = `ERROR: Cannot read "${name}" (this model does not support ${kind ?? mime} input). Inform the user.`
    return [textPart(notice)]
  }
  return kind === 'image'
    ? [{ type: 'image_url', image_url: { url: uri } }]
    : [{ type: 'file', file: { filename: name, file_data: uri } }]
}

const textPart = (text: string) => ({ type: 'text' as const, text })
const joinTexts = (parts: readonly { readonly text: string }[], between: string) =>
  parts.map((part) => part.text).join(between)
