import path from 'node:path'
import { type JsonRecord, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { ClassEModuleRegistry } from '../../models/class-e/exact-modules.ts'
import {
  type ClassEExecReceipt,
  parseExecReturns,
  type Rewritten,
  refusal,
  rewriteExecCalls,
  spanOf,
} from '../../models/class-e/exec-spans.ts'
import { EventSplitter, eventData, filterText, isEventStream, type TextFilter } from '../protocol/response-body.ts'

export interface ExecCallOptions {
  readonly homeDir: string
  /** Hears what came of each call. */
  readonly onReceipt: (receipt: ClassEExecReceipt) => void
}

/** Runs the small exact functions that a model calls within its answer, so that it reads their results in the same answer. */
export function execCallWrapper({ homeDir, onReceipt }: ExecCallOptions): (response: Response) => Response {
  const modules = new ClassEModuleRegistry(path.join(homeDir, '.vantrel', 'modules'))
  return (response) => {
    // Some servers run them by themselves.
    if (!response.ok || response.headers.get('x-vx-classe-inline') === '1') return response
    const spans = new ExecSpans((name, numbers) => modules.invoke(name, numbers))
    return filterText(response, isEventStream(response) ? new Events(spans, onReceipt) : new Body(spans, onReceipt))
  }
}

type Invoke = Parameters<typeof rewriteExecCalls>[1]

const SPAN_LIMIT_BYTES = 4096
const CALL_TAG = '<exec_call'
const CALL_END = '</exec_call>'
/** A tag that may still become a call, however much of it has come. */
const BEGUN_CALL = /^<exec_call(\s*|\s+m[^>]*|\s+module="[^"]*"\s*(>[\s\S]*)?)$/

/** Finds the calls in a text that comes in pieces. */
class ExecSpans {
  readonly #invoke: Invoke
  /** A call that has begun, or what may become one. */
  held = ''

  constructor(invoke: Invoke) {
    this.#invoke = invoke
  }

  /** Gives what can be passed on by now. */
  take(content: string): Rewritten {
    const piece = this.held + content
    const receipts: ClassEExecReceipt[] = []
    const refuse = () => {
      const receipt = refusal('unknown', 'span_exceeds_4kib')
      receipts.push(receipt)
      return spanOf(receipt)
    }
    let text = ''
    let at = 0
    let held = ''
    while (at < piece.length) {
      const start = piece.indexOf(CALL_TAG, at)
      if (start < 0) {
        held = begunTag(piece.slice(at))
        text += piece.slice(at, piece.length - held.length)
        break
      }
      text += piece.slice(at, start)
      const end = piece.indexOf(CALL_END, start) + CALL_END.length
      if (end < CALL_END.length) {
        const rest = piece.slice(start)
        if (!BEGUN_CALL.test(rest)) {
          // The model only writes about calls.
          text += CALL_TAG
          at = start + CALL_TAG.length
          continue
        }
        if (Buffer.byteLength(rest) > SPAN_LIMIT_BYTES) text += refuse()
        else held = rest
        break
      }
      const span = piece.slice(start, end)
      at = end
      if (/^\s*<exec_(return|refuse)[\s/>]/.test(piece.slice(end))) text += span
      else if (Buffer.byteLength(span) > SPAN_LIMIT_BYTES) text += refuse()
      else {
        const rewritten = rewriteExecCalls(span, this.#invoke)
        text += rewritten.text
        receipts.push(...rewritten.receipts)
      }
    }
    this.held = held
    const passed = piece.slice(0, piece.length - held.length)
    return { text, receipts: [...receipts, ...parseExecReturns(passed)] }
  }

  /** All of a text at once. One in which a server has run calls is left alone. */
  takeWhole(text: string): Rewritten {
    const known = parseExecReturns(text)
    return /<exec_(return|refuse)/.test(text) ? { text, receipts: known } : rewriteExecCalls(text, this.#invoke)
  }
}

/** The end of a text that may be the beginning of a call's tag. */
function begunTag(text: string): string {
  const tail = text.slice(Math.max(0, text.lastIndexOf('<')))
  return tail && CALL_TAG.startsWith(tail) ? tail : ''
}

class Events implements TextFilter {
  readonly #events = new EventSplitter()
  readonly #spans: ExecSpans
  readonly #onReceipt: ExecCallOptions['onReceipt']
  /** The last event with text. What was held back comes in one like it. */
  #latest: JsonRecord = {}

  constructor(spans: ExecSpans, onReceipt: ExecCallOptions['onReceipt']) {
    this.#spans = spans
    this.#onReceipt = onReceipt
  }

  take(text: string): string {
    return this.#events
      .take(text)
      .map((event) => this.#pass(event))
      .join('')
  }

  end(): string {
    const rest = this.#events.end()
    return rest.trim() ? this.#pass(rest) : this.#release()
  }

  #pass(event: string): string {
    if (!event.trim()) return ''
    const asItCame = `${event}\n\n`
    // Nearly all of an answer: nothing in it can be a call.
    if (!this.#spans.held && !event.includes('<') && !event.includes('\\u003c')) return asItCame
    const chunk = parseRecord(eventData(event) ?? '')
    const [choice, content] = contentOf(chunk, 'delta')
    // After the end of the answer nobody reads on.
    if (content === undefined) return (isLast(event, choice) ? this.#release() : '') + asItCame
    this.#latest = chunk!
    const before = this.#spans.held
    try {
      const { receipts, text } = this.#spans.take(content)
      for (const receipt of receipts) this.#onReceipt(receipt)
      const last = isLast(event, choice) ? this.#spans.held : ''
      if (last) this.#spans.held = ''
      return text + last === content ? asItCame : eventOf(withContent(chunk!, 'delta', text + last))
    } catch (error) {
      logNonFatalError('exec-calls', error, 'stream')
      this.#spans.held = ''
      return (before ? eventOf(onlyText(this.#latest, before)) : '') + asItCame
    }
  }

  #release(): string {
    const { held } = this.#spans
    this.#spans.held = ''
    return held && eventOf(onlyText(this.#latest, held))
  }
}

const isLast = (event: string, choice: JsonRecord | undefined) =>
  Boolean(choice?.finish_reason) || eventData(event) === '[DONE]'

const eventOf = (chunk: JsonRecord) => `data: ${JSON.stringify(chunk)}\n\n`

/** An answer in one piece. */
class Body implements TextFilter {
  readonly #spans: ExecSpans
  readonly #onReceipt: ExecCallOptions['onReceipt']
  #text = ''

  constructor(spans: ExecSpans, onReceipt: ExecCallOptions['onReceipt']) {
    this.#spans = spans
    this.#onReceipt = onReceipt
  }

  take(text: string): string {
    this.#text += text
    return ''
  }

  end(): string {
    const body = parseRecord(this.#text)
    const [, content] = contentOf(body, 'message')
    if (!content?.includes(CALL_TAG)) return this.#text
    try {
      const { receipts, text } = this.#spans.takeWhole(content)
      for (const receipt of receipts) this.#onReceipt(receipt)
      return text === content ? this.#text : JSON.stringify(withContent(body!, 'message', text))
    } catch (error) {
      logNonFatalError('exec-calls', error, 'body')
      return this.#text
    }
  }
}

type Place = 'delta' | 'message'

/** The first choice, and its text. */
function contentOf(chunk: JsonRecord | undefined, place: Place) {
  const choice = Array.isArray(chunk?.choices) ? recordOf(chunk.choices[0]) : undefined
  return [choice, textOf(recordOf(choice?.[place])?.content)] as const
}

function withContent(chunk: JsonRecord, place: Place, content: string): JsonRecord {
  return withChoice(chunk, (choice) => ({ ...choice, [place]: { ...recordOf(choice[place]), content } }))
}

const onlyText = (chunk: JsonRecord, content: string) =>
  withChoice(chunk, (choice) => ({ ...choice, delta: { content }, finish_reason: null }))

function withChoice(chunk: JsonRecord, change: (choice: JsonRecord) => JsonRecord): JsonRecord {
  const [choice, ...others] = Array.isArray(chunk.choices) ? chunk.choices : []
  return { ...chunk, choices: [change(recordOf(choice) ?? {}), ...others] }
}
