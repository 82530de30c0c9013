import { Effect } from 'effect'
import { base64Encode } from '#shared/text/base64.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { type BrowserAudioInput, openMicrophone } from '../capture.ts'

const SAMPLE_RATE = 16_000
const CHUNK_MS = 250

export interface DictationStart {
  readonly ok: boolean
  /** The model isn't there yet. */
  readonly needsDownload: boolean
  readonly error: string | null
}

export interface DictatedText {
  readonly text: string
  readonly error: string | null
}

export interface DictationListener {
  level(level: number): void
  /** There is no more microphone. What was said is still here. */
  gone(): void
  /** It goes on without being heard. */
  lost(error: string): void
}

/** One dictation, from the click to the text. */
export class LocalDictationRecorder {
  readonly #tell: DictationListener
  readonly #cancelled = new AbortController()
  #sessionId = ''
  #microphone: BrowserAudioInput | null = null
  /** The last one: they go in the order in which they were heard. */
  #sent: Promise<unknown> = Promise.resolve()
  readonly started: Promise<DictationStart>

  constructor(tell: DictationListener) {
    this.#tell = tell
    this.started = this.#start()
  }

  /** Stops to listen and gives what was said. */
  async stop(): Promise<DictatedText> {
    const microphone = this.#microphone
    if (!microphone) return { text: '', error: null }
    this.#microphone = null
    await microphone.stop()
    await this.#sent
    const answer = await Effect.runPromise(askHost('dictationStop', { sessionId: this.#sessionId }))
    const error = answer.ok ? null : answer.error || 'Transcription failed.'
    return { text: answer.text ?? '', error }
  }

  /** Lets go of everything, also of what is only just starting. After `stop` there is nothing left. */
  cancel(): void {
    this.#cancelled.abort(new Error('The dictation was cancelled.'))
    if (this.#microphone) this.#forget()
    this.#microphone = null
  }

  async #start(): Promise<DictationStart> {
    const answer = await Effect.runPromise(askHost('dictationStart', { requestMicPermission: true }))
    if (!answer.ok) {
      const error = answer.error || 'Could not start local dictation.'
      return { ok: false, needsDownload: answer.needsDownload === true, error }
    }
    this.#sessionId = answer.sessionId
    try {
      this.#microphone = await openMicrophone({
        sampleRate: SAMPLE_RATE,
        chunkMs: CHUNK_MS,
        signal: this.#cancelled.signal,
        onChunk: (samples) => this.#send(samples),
        onLevel: this.#tell.level,
        onGone: this.#tell.gone,
      })
      return { ok: true, needsDownload: false, error: null }
    } catch (error) {
      this.#forget()
      return { ok: false, needsDownload: false, error: `No microphone (${messageOf(error)}).` }
    }
  }

  #send(samples: Float32Array<ArrayBuffer>) {
    const chunk = {
      sessionId: this.#sessionId,
      pcmBase64: base64Encode(new Uint8Array(samples.buffer)),
      requestPartial: this.#microphone !== null, // not for the last one
    }
    this.#sent = Effect.runPromise(askHost('dictationChunk', chunk)).then(({ ok }) => {
      // The host listens to one window at a time.
      if (!ok && this.#microphone) this.#tell.lost('Another window dictates now.')
    })
  }

  #forget() {
    void Effect.runPromise(askHost('dictationCancel', { sessionId: this.#sessionId }))
  }
}
