/*
 * Runs one voice conversation over a WebSocket: it gets a token from the host, opens the socket,
 * sends the setup and opens the microphone once the service is ready. From then on microphone
 * chunks go out, while incoming sound goes to the speaker and other events to the owner. One abort
 * signal marks the end for every step, so work that finishes late neither opens a socket nor emits
 * anything. Whatever ends the call, the `ended` event has to go out before `close`, which silences
 * the emitter.
 */
import { Effect } from 'effect'
import type { VoiceSessionToken } from '#shared/ipc/calls/voice.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { type Microphone, openMicrophone } from '../capture.ts'
import { encodePcm16, meterLevel } from '../samples.ts'
import {
  type CallSettings,
  callAddress,
  mutedMessage,
  noteMessage,
  readServerMessage,
  type ServerEvent,
  SPOKEN_RATE,
  setupMessage,
  soundMessage,
  type ToolCall,
  textMessage,
  toolMessage,
} from './protocol.ts'
import { Speaker } from './speaker.ts'
import { toolDeclarations } from './voice-tools.ts'

const CHUNK_MS = 100
/**
 * Covers the time from creating the socket until the service says it is ready, not the wait for
 * the token.
 */
const HANDSHAKE_MS = 15_000

/** What a call tells of itself, besides what the service says. */
export type CallEvent =
  | Exclude<ServerEvent, { kind: 'sound' }>
  /** Sound of the answer begins or, with 0, ends. */
  | { readonly kind: 'speaking'; readonly level: number }
  | { readonly kind: 'listening'; readonly level: number }
  /** The conversation goes on, but the person can only write. */
  | { readonly kind: 'no_microphone'; readonly reason: string }
  /** Without an error it has ended as it should. */
  | { readonly kind: 'ended'; readonly error: string | null; readonly needsKey: boolean }

/** One conversation by voice. It begins at once and goes on until `close`. */
export class VoiceCall {
  readonly #settings: CallSettings
  readonly #emit: (event: CallEvent) => void
  readonly #over = new AbortController()
  readonly #speaker: Speaker
  #socket: WebSocket | null = null
  #microphone: Microphone | null = null
  #isReady = false
  #isMuted = false
  /** The person has cut an answer short that the service goes on to send. */
  #isSilenced = false

  constructor(settings: CallSettings, emit: (event: CallEvent) => void) {
    this.#settings = settings
    // After `close` the owner hears nothing more, not even an `ended`, so a call closed by its
    // owner ends quietly.
    this.#emit = (event) => {
      if (!this.#over.signal.aborted) emit(event)
    }
    this.#speaker = new Speaker((level) => this.#emit({ kind: 'speaking', level }))
    void this.#connect()
  }

  /** Releases the microphone too, also one that the browser still asks for. */
  close(): void {
    if (this.#over.signal.aborted) return
    this.#over.abort(new Error('The conversation is over.'))
    this.#socket?.close(1000)
    void this.#speaker.close()
  }

  setMuted(muted: boolean): void {
    // Kept as well as passed on, because the microphone may not be open yet. `#listen` applies it
    // later.
    this.#isMuted = muted
    this.#microphone?.setMuted(muted)
    if (muted) this.#send(mutedMessage)
  }

  /** What the person writes instead of saying it. */
  write(text: string): void {
    this.#speaker.silence()
    // What is written asks for a new answer, which must be heard even if the last one was cut
    // short.
    this.#isSilenced = false
    this.#send(textMessage(text))
  }

  tell(note: string): void {
    this.#send(noteMessage(note))
  }

  answer(call: Pick<ToolCall, 'id' | 'name'>, result: object): void {
    this.#send(toolMessage(call, result, this.#settings.thinkingLevel))
  }

  /** Cuts the answer short. */
  interrupt(): void {
    this.#isSilenced = true
    this.#speaker.silence()
  }

  async #connect() {
    const token = await Effect.runPromise(askHost('voiceMintSessionToken', {}))
    // The call may have been closed while the host was fetching the token.
    if (this.#over.signal.aborted) return
    // A key is asked for just when the host says outright that none is configured. Other failures
    // show their error alone.
    if (!token.ok) return this.#end(token.error, token.configured === false)
    this.#open(token)
  }

  #open(token: VoiceSessionToken) {
    const socket = new WebSocket(callAddress(token))
    socket.binaryType = 'arraybuffer'
    this.#socket = socket
    const patience = setTimeout(() => {
      if (!this.#isReady) this.#end(`The voice service did not answer within ${HANDSHAKE_MS / 1000} seconds.`)
    }, HANDSHAKE_MS)
    socket.onopen = () => this.#send(setupMessage(token.model, this.#settings, toolDeclarations))
    socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
      const json = typeof data === 'string' ? data : new TextDecoder().decode(data)
      for (const event of readServerMessage(json)) this.#hear(event)
    }
    // An error is always followed by this.
    socket.onclose = ({ code, reason }) => {
      clearTimeout(patience)
      // 1000 is a normal close and 1005 one without a code. Before the service was ready, even
      // these count as a failure. A close with code 1006 and a blank reason is reported as
      // "(1006)".
      const isGood = this.#isReady && [1000, 1005].includes(code)
      this.#end(isGood ? null : `The voice service has ended the conversation (${reason.trim() || code}).`)
    }
  }

  #hear(event: ServerEvent) {
    if (event.kind === 'ready') {
      // A repeated `ready` must not open a second microphone.
      if (this.#isReady) return
      this.#isReady = true
      void this.#listen()
    }
    if (event.kind === 'interrupted') this.#speaker.silence()
    const isAnswer = event.kind === 'sound' || event.kind === 'said'
    // Checked before the flag is cleared below. Sound and words of the cut answer are dropped,
    // while tool calls and other events still get through.
    if (this.#isSilenced && isAnswer) return
    // Each of these shows that the cut answer is over, so what follows belongs to a new one.
    if (['turn_ended', 'interrupted', 'heard'].includes(event.kind)) this.#isSilenced = false
    if (event.kind === 'sound') this.#speaker.play(event.data, event.sampleRate)
    else this.#emit(event)
  }

  async #listen() {
    try {
      // The signal also ends a permission prompt that is still open when the call closes.
      this.#microphone = await openMicrophone({
        sampleRate: SPOKEN_RATE,
        chunkMs: CHUNK_MS,
        signal: this.#over.signal,
        onChunk: (samples) => this.#send(soundMessage(encodePcm16(samples))),
        onLevel: (loudness) => this.#emit({ kind: 'listening', level: meterLevel(loudness) }),
      })
      // The person may have muted while the browser was still asking for permission.
      this.#microphone.setMuted(this.#isMuted)
    } catch (error) {
      // The call isn't ended here: writing still works, and answers can still be heard.
      this.#emit({ kind: 'no_microphone', reason: messageOf(error) })
    }
  }

  #send(message: object) {
    // Messages are dropped, not queued, while the socket isn't open. Sound from the past would be
    // of no use, but a note or text sent too early is gone as well.
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(message))
  }

  #end(error: string | null, needsKey = false) {
    // The order matters: once `close` has aborted, this event would be swallowed. A later close of
    // the socket comes here again and does nothing.
    this.#emit({ kind: 'ended', error, needsKey })
    this.close()
  }
}
