import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'

/**
 * The templates of some models refuse a conversation in which a person speaks twice without an answer between, or an
 * answer with two calls. Those models get it in a plain form, once their server has refused it. Others don't: they would
 * imitate it.
 */
export class PlainServers {
  readonly #known = new Set<string>()

  /** The messages as this server takes them. */
  shape(server: string, body: JsonRecord): JsonRecord {
    return this.#known.has(server) ? inPlainForm(body) : body
  }

  /** True when a request was refused for its form, and can be sent again in the plain one. */
  learn(server: string, refusal: string): boolean {
    if (this.#known.has(server) || !/must alternate|single tool-call/i.test(refusal)) return false
    this.#known.add(server)
    return true
  }
}

/** Stands where the model said nothing between a result and the person's next words. */
const silence = { role: 'assistant', content: '…' }

export function inPlainForm(body: JsonRecord): JsonRecord {
  const messages = listOf(body.messages, recordOf)
  const results = new Map(messages.filter(isResult).map((result) => [result.tool_call_id, result]))
  const plain: JsonRecord[] = []
  for (const message of messages) {
    const before = plain.at(-1)
    const calls = listOf(message.tool_calls, recordOf)
    if (calls.length > 0) {
      for (const [index, call] of calls.entries()) {
        const result = results.get(call.id)
        plain.push({ ...message, ...(index > 0 && { content: null }), tool_calls: [call] }, ...(result ? [result] : []))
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
