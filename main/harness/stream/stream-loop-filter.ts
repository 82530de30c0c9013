import { type JsonRecord, listOf, numberOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { type RepetitionLimits, RepetitionLoopDetector } from './repetition-detector.ts'

/** In pieces of the stream: a few can't tell anything. */
const [firstNonEmptyString, firstArguments] = [5, 12]
const stopNote = '\n\n[Stream stopped: repetitive output loop detected.]'

export interface LoopStop {
  readonly reason: string
  readonly channel: 'text' | 'tool_json'
}

/**
 * Ends the streamed answer of a model that repeats itself for ever, in its text or in the arguments of a call. A text ends
 * with a note; a call that isn't complete is never run. A filter for the text of a response.
 */
export class StreamLoopFilter {
  readonly #onStop: (stop: LoopStop) => void
  readonly #watch: StreamWatch
  /** Only whole lines go on, so that the last words never follow half an event. */
  #begun = ''
  /** Set to break the answer off. */
  continueWith?: () => Promise<Response>

  constructor(onStop: (stop: LoopStop) => void, limits: Pick<RepetitionLimits, 'isOfSmallModel'> = {}) {
    this.#onStop = onStop
    this.#watch = new StreamWatch(limits)
  }

  take(text: string): string {
    if (this.continueWith) return ''
    const arrived = this.#begun + text
    const end = arrived.lastIndexOf('\n') + 1
    this.#begun = arrived.slice(end)
    const lines = arrived.slice(0, end)
    for (const line of lines.split('\n')) {
      const stop = this.#watch.take(line)
      if (!stop) continue
      this.#begun = ''
      this.continueWith = async () => new Response(stop.lastWords)
      this.#onStop(stop)
      return ''
    }
    return lines
  }

  end(): string {
    return this.#begun
  }
}

class StreamWatch {
  readonly #text: RepetitionLoopDetector
  /** Lists of equal numbers are usual there, and forms with dozens of empty rows. What never ends is found later, too. */
  readonly #arguments = new RepetitionLoopDetector({ shortestPeriod: 4, shortestCover: 4000 })
  #texts = 0
  #calls = 0

  constructor(limits: RepetitionLimits) {
    this.#text = new RepetitionLoopDetector(limits)
  }

  take(line: string): (LoopStop & { readonly lastWords: string }) | undefined {
    const field = line.trim()
    const chunk = field.startsWith('data:') ? parseRecord(field.slice(5)) : undefined
    const [choice] = listOf(chunk?.choices, recordOf)
    const delta = recordOf(choice?.delta)
    if (!chunk || !delta) return
    const content = textOf(delta.content)
    if (content) {
      this.#texts += 1
      const isLoop = this.#text.add(content)
      if (isLoop && this.#texts >= firstNonEmptyString) {
        return { channel: 'text', reason: this.#text.reason ?? '', lastWords: `data: ${lastChunk(chunk)}\n\n${done}` }
      }
    }
    const calls = listOf(delta.tool_calls, recordOf)
    if (calls.length === 0) return
    this.#calls += 1
    const isLoop = calls
      .map((call) => this.#arguments.add(textOf(recordOf(call.function)?.arguments) ?? ''))
      .includes(true)
    if (!isLoop || this.#calls < firstArguments) return
    return { channel: 'tool_json', reason: this.#arguments.reason ?? '', lastWords: done }
  }
}

const done = 'data: [DONE]\n\n'

const lastChunk = ({ created, id, model }: JsonRecord) =>
  JSON.stringify({
    id: textOf(id) ?? 'loop-guard',
    object: 'chat.completion.chunk',
    created: numberOf(created) ?? 1,
    model: textOf(model) ?? '',
    choices: [{ index: 0, delta: { content: stopNote }, finish_reason: 'stop' }],
  })
