import { type JsonRecord, listOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { EventSplitter, eventData, filterText, isEventStream, isJson, type TextFilter } from './response-body.ts'
import { parseStatusComment, type ServerStatus, statusPrefix } from './server-status.ts'
import { type AnswerEnd, type ExtractedToolCall, extractQwen4ToolCalls, ToolCallScanner } from './tool-call-text.ts'
import type { ToolParameterTypes } from './tool-parameters.ts'

export interface ToolCallRewriteOptions {
  readonly toolParamTypes?: ToolParameterTypes
  /** Hears what the server is busy with. */
  readonly onStatus?: (status: ServerStatus) => void
}

/**
 * Qwen4 writes its tool calls into the text of its answers. Here they become the calls that every client understands,
 * and the text is what remains.
 */
export function rewriteQwen4ToolCallResponse(response: Response, options: ToolCallRewriteOptions = {}): Response {
  if (!response.ok) return response
  if (isEventStream(response)) return filterText(response, new ToolCallStream(options))
  return isJson(response) ? filterText(response, wholeCompletion(options.toolParamTypes)) : response
}

/**
 * Events without any of it go on unread. JSON may write the beginning of a tag as a code. Backticks and the lines that they
 * begin tell whether a call is only shown.
 */
const signOfCalls = /<|\\u003c|`|~|\\n|"tool_calls"/i
const signOfWork = new RegExp(`${signOfCalls.source}|${statusPrefix}|\\r`, 'i')
/** The first words of a line tell whether a call stands between words. Thoughts have a name of their own. */
const signOfWords = /"content"\s*:\s*"[^"]/

/** Hands on whole events only. */
class ToolCallStream implements TextFilter {
  readonly #onStatus: ToolCallRewriteOptions['onStatus']
  readonly #events = new EventSplitter()
  readonly #scanner: ToolCallScanner
  /** The server tells of the calls itself, so nothing is looked for any more. */
  #isNative = false

  constructor({ toolParamTypes, onStatus }: ToolCallRewriteOptions) {
    this.#onStatus = onStatus
    this.#scanner = new ToolCallScanner(toolParamTypes)
  }

  take(text: string): string {
    // Nearly all of an answer is like this.
    const isWhole = !this.#events.hasBegun && text.endsWith('\n\n')
    if (isWhole && !this.#isOfInterest(text, signOfWork)) return text
    return this.#events
      .take(text)
      .map((event) => this.#rewrite(event))
      .join('')
  }

  end(): string {
    const rest = this.#events.end()
    return (rest.trim() && this.#rewrite(rest)) + this.#heldText()
  }

  #rewrite(event: string): string {
    const answer = event.includes(statusPrefix) ? this.#withoutStatus(event) : event
    if (!answer) return ''
    const data = eventData(answer)
    if (data === '[DONE]') return `${this.#heldText()}${answer}\n\n`
    const chunk = data && !this.#isNative && this.#isOfInterest(data, signOfCalls) ? parseRecord(data) : undefined
    const [choice, ...others] = chunk ? choicesOf(chunk) : []
    if (!chunk || !choice) return `${answer}\n\n`

    const { content, ...delta } = recordOf(choice.delta) ?? {}
    if (isFilled(delta.tool_calls)) {
      this.#isNative = true
      return `${this.#heldText()}${answer}\n\n`
    }
    const finish = textOf(choice.finish_reason) ?? null
    const before = this.#scanner.found
    const { text, calls } = this.#scanner.take(textOf(content) ?? '', endOf(finish))
    const finish_reason = this.#scanner.found > 0 ? finishWithCalls(finish) : finish
    if (text && text === content && finish_reason === finish) return `${answer}\n\n`
    const visible = calls.length > 0 ? text.trimEnd() : text
    const rewritten = {
      ...delta,
      ...(visible && { content: visible }),
      ...(calls.length > 0 && {
        tool_calls: calls.map((call, index) => ({ index: before + index, ...wireCall(call) })),
      }),
    }
    const saysNothing = Object.keys(rewritten).length === 0 && !finish && Object.keys(chunk).every(isHead)
    return saysNothing
      ? ''
      : eventOf({ ...chunk, choices: [{ ...choice, delta: rewritten, finish_reason }, ...others] })
  }

  #isOfInterest(text: string, signs: RegExp): boolean {
    return this.#isAtWork || signs.test(text) || (!this.#scanner.isBehindWords && signOfWords.test(text))
  }

  /** What comes next may belong to a call. */
  get #isAtWork(): boolean {
    return this.#scanner.isWaiting || this.#scanner.found > 0
  }

  /** Tells the status that an event brings, and gives what else is in it. */
  #withoutStatus(event: string): string {
    const isStatus = (line: string) => line.startsWith(statusPrefix)
    const lines = event.split('\n')
    for (const status of lines.filter(isStatus).map(parseStatusComment)) {
      try {
        if (status) this.#onStatus?.(status)
      } catch (error) {
        logNonFatalError('qwen4XmlToolCalls', error, 'status')
      }
    }
    return lines.filter((line) => !isStatus(line)).join('\n')
  }

  /** Text that turned out to be no call, because nothing follows. */
  #heldText(): string {
    const content = this.#scanner.release()
    return content && eventOf({ ...ownChunk, choices: [{ index: 0, delta: { content }, finish_reason: null }] })
  }
}

const ownChunk = { id: 'chatcmpl-qwen4', object: 'chat.completion.chunk', created: 1, model: 'qwen4-35b-a3b' }

/** Figures stand beside the choices. */
const isHead = (name: string) => name === 'choices' || Object.hasOwn(ownChunk, name)

const eventOf = (chunk: object) => `data: ${JSON.stringify(chunk)}\n\n`

function wholeCompletion(types?: ToolParameterTypes): TextFilter {
  let text = ''
  return {
    take(piece) {
      text += piece
      return ''
    },
    end() {
      const completion = parseRecord(text)
      const { payload, mutated } = rewriteToolCallsInCompletion(completion ?? {}, types)
      return mutated ? JSON.stringify(payload) : text
    },
  }
}

/** The same for an answer that came as a whole. */
export function rewriteToolCallsInCompletion(payload: JsonRecord, types?: ToolParameterTypes) {
  let found = 0
  const choices = choicesOf(payload).map((choice) => {
    const message = recordOf(choice.message)
    const content = textOf(message?.content)
    if (!content || isFilled(message?.tool_calls)) return choice
    const { toolCalls, cleanedContent, mutated } = extractQwen4ToolCalls(
      content,
      types,
      found,
      endOf(choice.finish_reason),
    )
    if (!mutated) return choice
    found += toolCalls.length
    return {
      ...choice,
      finish_reason: finishWithCalls(choice.finish_reason ?? 'stop'),
      message: { ...message, content: cleanedContent || null, tool_calls: toolCalls.map(wireCall) },
    }
  })
  return found > 0 ? { payload: { ...payload, choices }, mutated: true } : { payload, mutated: false }
}

const wireCall = ({ id, name, argumentsJson }: ExtractedToolCall) => ({
  id,
  type: 'function',
  function: { name, arguments: argumentsJson },
})

const endOf = (finish: unknown): AnswerEnd | undefined =>
  finish ? (finish === 'length' ? 'cut off' : 'stopped') : undefined

/** The server doesn't know that the model has made calls. */
const finishWithCalls = (reason: unknown) => (reason === 'stop' || reason === 'eos' ? 'tool_calls' : reason)

const choicesOf = (payload: JsonRecord) => listOf(payload.choices, recordOf)
const isFilled = (value: unknown) => Array.isArray(value) && value.length > 0
