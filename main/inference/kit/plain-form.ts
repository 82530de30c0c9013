import type { SessionHooks } from '#platform/engine/index.ts'
import { sha256Hex } from '#shared/crypto/sha256.ts'
import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { sessionState } from '../../base/session-state.ts'

type Refusal = Pick<SessionHooks['retry']['error'], 'message' | 'response' | 'status'>

/**
 * Services and servers of other makes refuse requests for their form: one for a field that another one needs, or because a
 * person speaks twice without an answer between. A request goes out in a plainer form once its server has refused it, and so
 * does all that the same model is asked there later. Others don't get it: models would imitate it, and lose what they can
 * make use of.
 */
export class PlainServers {
  /** By address and model. */
  readonly #known = new Map<string, readonly Form[]>()

  /**
   * The request as the server at this address takes it. To be asked last: whatever adds a field comes before. Only what
   * belongs to a session's turn names the session, and can be learned from.
   */
  shape(address: string, body: JsonRecord, sessionId?: string): JsonRecord {
    const to = `${address} ${body.model}`
    const inUse = this.#known.get(to) ?? []
    if (sessionId) Object.assign(lastRequests.of(sessionId), { to, inUse })
    return forms.reduce((shaped, form) => (inUse.includes(form) ? form.shape(shaped) : shaped), body)
  }

  /**
   * True when a session's request was refused for its form, and can be sent again in another one. Of several chats side by
   * side, each is refused before it knows what the first has taught.
   */
  learn(sessionId: string, { message, response, status }: Refusal): boolean {
    if (ofAccount.includes(status)) return false
    const { to, inUse } = lastRequests.of(sessionId)
    // Gateways say only in the body what the service behind them has said.
    const told = [message, response?.body ?? ''].map((text) => text.split(quotation, 1)[0]!)
    const fitting = told.flatMap((text) => forms.filter((form) => form.fits(text)))
    const form = fitting.find((one) => !inUse.includes(one))
    if (form) this.#known.set(to, [...(this.#known.get(to) ?? []), form])
    // What was changed hasn't helped: the refusal has another reason, or another server answers there by now.
    else if (fitting.length > 0) this.#known.delete(to)
    return form !== undefined
  }
}

/** Where the newest request of a session's turn went, and the forms that it had. */
const lastRequests = sessionState(() => ({ to: '', inUse: [] as readonly Form[] }))

/** Behind it stands what the person or the model has written, which may speak of such fields, too. */
const quotation = /\b(?:input|failed_generation)\b\\*["']\s*:|, value: |\bat pos \d+:/

/** They speak of tokens, too, but of those that the key may use. */
const ofAccount: readonly (number | undefined)[] = [401, 402, 403, 429]

interface Form {
  /** Whether a refusal with these words can be met so. */
  readonly fits: (refusal: string) => boolean
  readonly shape: (body: JsonRecord) => JsonRecord
}

const names = (words: RegExp) => (refusal: string) => words.test(refusal)
const missesThoughts = names(/reasoning_content.{0,80}(?:missing|passed back)|missing.{0,80}reasoning_content/is)
const hasUnknownField = (refusal: string) =>
  !missesThoughts(refusal) && /reasoning_content|extra inputs|' is unsupported/i.test(refusal)

/** The first that fits and isn't in use yet is tried. */
const forms: readonly Form[] = [
  { fits: names(/must alternate|single tool-call|role 'user' after/i), shape: inPlainForm },
  { fits: names(/tool call id|tool_calls\[\d+\]\.id/i), shape: withShortIds },
  { fits: names(/stream_options/i), shape: ({ stream_options, ...body }) => body },
  {
    fits: names(/max_(?:completion_)?tokens/i),
    shape: ({ max_tokens, max_completion_tokens, ...body }) => body,
  },
  { fits: hasUnknownField, shape: (body) => withMessages(body, (message) => only(message, messageFields)) },
  // What Google's models have sealed stands here, and they want it back.
  { fits: hasUnknownField, shape: (body) => withCalls(body, (call) => only(call, callFields)) },
  { fits: missesThoughts, shape: withThoughts },
]

const messageFields = ['role', 'content', 'name', 'tool_calls', 'tool_call_id']
const callFields = ['id', 'type', 'function']

const only = (record: JsonRecord, fields: readonly string[]) =>
  Object.fromEntries(Object.entries(record).filter(([name]) => fields.includes(name)))

const withMessages = (body: JsonRecord, change: (message: JsonRecord) => JsonRecord): JsonRecord => ({
  ...body,
  messages: listOf(body.messages, recordOf).map(change),
})

const callsOf = ({ tool_calls }: JsonRecord) => listOf(tool_calls, recordOf)

const withCalls = (body: JsonRecord, change: (call: JsonRecord) => JsonRecord) =>
  withMessages(body, (message) =>
    message.tool_calls ? { ...message, tool_calls: callsOf(message).map(change) } : message,
  )

/** Some take ids of exactly nine letters and digits. */
function withShortIds(body: JsonRecord): JsonRecord {
  const short = (id: unknown) => sha256Hex(`${id}`).slice(0, 9)
  return withMessages(
    withCalls(body, (call) => ({ ...call, id: short(call.id) })),
    (message) => (isResult(message) ? { ...message, tool_call_id: short(message.tool_call_id) } : message),
  )
}

/** Some want to have thoughts back with each answer, also with one of another model. */
function withThoughts(body: JsonRecord): JsonRecord {
  return withMessages(body, (message) =>
    message.role === 'assistant' ? { ...message, reasoning_content: message.reasoning_content || ' ' } : message,
  )
}

/** Stands where the model said nothing between a result and the person's next words. */
const silence = { role: 'assistant', content: '…' }

/**
 * Person and model take turns, and each call stands alone with its result: the templates of some models refuse everything
 * else. `noWords` is the text of a call that has none.
 */
export function inPlainForm(body: JsonRecord, noWords: '' | null = ''): JsonRecord {
  const messages = listOf(body.messages, recordOf)
  const results = new Map(messages.filter(isResult).map((result) => [result.tool_call_id, result]))
  const plain: JsonRecord[] = []
  for (const message of messages) {
    const before = plain.at(-1)
    const calls = callsOf(message)
    if (calls.length > 0) {
      for (const [index, call] of calls.entries()) {
        const result = results.get(call.id)
        const content = index > 0 ? noWords : (message.content ?? noWords)
        plain.push({ ...message, content, tool_calls: [call] }, ...(result ? [result] : []))
      }
    } else if (isResult(message)) {
      // It stands behind its call.
    } else if (before && before.role === message.role && !before.tool_calls) {
      plain[plain.length - 1] = { ...before, content: joined(before.content, message.content) }
    } else {
      if (message.role === 'user' && before && isResult(before)) plain.push(silence)
      plain.push(message)
    }
  }
  return { ...body, messages: plain }
}

const isResult = ({ role }: JsonRecord) => role === 'tool'

function joined(first: unknown, second: unknown): unknown {
  const texts = [first, second].map(textOf)
  if (texts.every((text) => text !== undefined)) return texts.filter(Boolean).join('\n\n')
  return [first, second].flatMap((content) => (Array.isArray(content) ? content : [{ type: 'text', text: content }]))
}
