import { type GeminiLiveTransport, voiceOptions } from '#shared/contracts/voice.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { type BrowserAudioInput, openMicrophone } from '../capture.ts'
import { encodePcm16, meterLevel } from '../samples.ts'
import { aiGateway } from './ai-gateway.ts'
import { BrowserAudioOutput } from './browser-audio-output.ts'
import { findConnectOptions } from './connect-options.ts'
import { geminiDirect } from './gemini-direct.ts'
import {
  type GeminiLiveVoiceConfig,
  type LiveProtocol,
  type LiveServerEvent,
  SPOKEN_RATE,
  type VoiceConnectOptions,
  type VoiceToolCall,
} from './protocol.ts'
import { TurnSound } from './turn-sound.ts'
import { toolDeclarations } from './voice-tools.ts'

const liveProtocols: Readonly<Record<GeminiLiveTransport, LiveProtocol>> = {
  gemini_direct: geminiDirect,
  ai_gateway: aiGateway,
}

const CHUNK_MS = 100
const HANDSHAKE_MS = 15_000
/** On the meter. What is quieter is no speech, */
const SPEECH_LEVEL = 0.065
/** and what is quieter than this isn't kept. */
const KEPT_LEVEL = SPEECH_LEVEL * 0.45

/** What a conversation tells of itself, besides what the service says. */
export type VoiceSessionEvent =
  | Exclude<LiveServerEvent, { kind: 'audio_chunk' }>
  /** Sound of the answer begins or, with 0, ends. */
  | { readonly kind: 'speaking'; readonly level: number }
  | { readonly kind: 'listening'; readonly level: number; readonly isSpeech: boolean }
  /** The conversation goes on, but the person can only write. */
  | { readonly kind: 'no_microphone'; readonly notice: string }
  /** Of the turn that has just ended, if the sound is kept. */
  | { readonly kind: 'turn_sound'; readonly sound: TurnSound }
  /** Without an error it has ended as it should. */
  | { readonly kind: 'ended'; readonly error: string | null; readonly needsKey: boolean }

export interface VoiceSessionOptions {
  /** Gives the sound of each turn, too. */
  readonly keepsSound?: boolean
}

/** One conversation by voice. It begins at once and goes on until `disconnect`. */
export class GeminiLiveVoiceSession {
  readonly #config: GeminiLiveVoiceConfig
  readonly #emit: (event: VoiceSessionEvent) => void
  readonly #over = new AbortController()
  readonly #audioOutput: BrowserAudioOutput
  /** Ids of calls that the model waits for. */
  readonly #runningTools = new Set<string>()
  #protocol: LiveProtocol = geminiDirect
  #socket: WebSocket | null = null
  #audioInput: BrowserAudioInput | null = null
  #sound: TurnSound | null
  #isReady = false
  #isMuted = false
  /** Somebody has said or done something since the last turn ended, so that more may come of it. */
  #isTurnOpen = false
  /** The person has cut an answer short that the service goes on to send. */
  #isSilenced = false
  /** The newest with which another conversation can go on from here. */
  resumptionHandle: string | null = null

  constructor(
    config: GeminiLiveVoiceConfig,
    emit: (event: VoiceSessionEvent) => void,
    { keepsSound = false }: VoiceSessionOptions = {},
  ) {
    this.#config = config
    this.#emit = (event) => {
      if (!this.#over.signal.aborted) emit(event)
    }
    this.#sound = keepsSound ? new TurnSound() : null
    this.#audioOutput = new BrowserAudioOutput((level) => this.#emit({ kind: 'speaking', level }))
    this.#connect().catch((error) => this.#end(messageOf(error)))
  }

  /** Releases the microphone too, also one that the browser still asks for. The service reads why it is left. */
  disconnect(reason = this.#isReady ? 'client_disconnect' : 'connect_interrupted'): void {
    if (this.#over.signal.aborted) return
    this.#over.abort(new Error('The conversation is over.'))
    this.#socket?.close(1000, reason)
    void this.#audioOutput.close()
  }

  setMuted(muted: boolean): void {
    this.#isMuted = muted
    this.#audioInput?.setMuted(muted)
    if (muted) this.#send(this.#protocol.muted)
  }

  /** What the person writes instead of saying it. */
  sendText(text: string): void {
    this.#audioOutput.flush()
    this.#isSilenced = false
    this.#isTurnOpen = true
    this.#send(this.#protocol.text(text))
  }

  sendContextUpdate(note: string): void {
    this.#send(this.#protocol.note(note))
  }

  sendToolResult(call: Pick<VoiceToolCall, 'id' | 'name'>, result: object): void {
    this.#runningTools.delete(call.id)
    this.#isTurnOpen = true
    const { thinkingLevel } = this.#config
    this.#send(this.#protocol.toolResult(call, result, { thinkingLevel, isLast: this.#runningTools.size === 0 }))
  }

  /** Cuts the answer short. All of it may have come already: then the next one is to be heard. */
  interrupt(): void {
    this.#isSilenced = this.#isTurnOpen
    this.#audioOutput.flush()
    this.#send(this.#protocol.interrupt)
  }

  async #connect() {
    const found = await findConnectOptions()
    if (this.#over.signal.aborted) return
    if ('error' in found) return this.#end(found.error, found.needsKey)
    this.#open(found)
  }

  #open(options: VoiceConnectOptions) {
    const protocol = liveProtocols[options.transport]
    const socket = new WebSocket(protocol.address(options), protocol.subprotocols(options))
    socket.binaryType = 'arraybuffer'
    this.#protocol = protocol
    this.#socket = socket
    const patience = setTimeout(() => {
      if (this.#isReady) return
      this.#end(`The voice service did not answer within ${HANDSHAKE_MS / 1000} seconds.`, false, 'connect_timeout')
    }, HANDSHAKE_MS)
    socket.onopen = () => this.#send([protocol.opening(options.model, this.#config, toolDeclarations)])
    socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
      const json = typeof data === 'string' ? data : new TextDecoder().decode(data)
      for (const event of protocol.read(json)) this.#hear(event)
    }
    // What follows it has only a number to tell.
    socket.onerror = () => {
      clearTimeout(patience)
      this.#end('Gemini Live WebSocket connection failed.')
    }
    socket.onclose = ({ code, reason }) => {
      clearTimeout(patience)
      if (this.#isReady && [1000, 1005].includes(code)) return this.#end(null)
      if (reason.trim()) return this.#end(`Voice session closed (${code}): ${reason.trim()}`)
      this.#end(
        this.#isReady
          ? `Voice session disconnected unexpectedly (code ${code}).`
          : `Voice session closed before setup completed (code ${code}).`,
      )
    }
  }

  #hear(event: LiveServerEvent) {
    if (event.kind === 'setup_complete') {
      if (this.#isReady) return
      this.#isReady = true
      void this.#startMic()
    }
    if (event.kind === 'session_resumption') this.resumptionHandle = event.newHandle ?? this.resumptionHandle
    if (event.kind === 'tool_call') for (const { id } of event.calls) this.#runningTools.add(id)
    if (event.kind === 'tool_call_cancellation') for (const id of event.ids) this.#runningTools.delete(id)
    if (event.kind === 'interrupted') this.#audioOutput.flush()
    const isAnswer = event.kind === 'audio_chunk' || event.kind === 'output_transcription'
    const endsTurn = event.kind === 'turn_complete' || event.kind === 'interrupted'
    if (endsTurn) this.#isTurnOpen = false
    else if (isAnswer || event.kind === 'input_transcription' || event.kind === 'tool_call') this.#isTurnOpen = true
    if (this.#isSilenced && isAnswer) return
    if (endsTurn || event.kind === 'input_transcription') this.#isSilenced = false
    if (event.kind === 'audio_chunk') {
      this.#sound?.add('assistant', event.base64)
      this.#audioOutput.enqueuePcm16Base64(event.base64, event.sampleRate)
    } else this.#emit(event)
    if (endsTurn && this.#sound) {
      this.#emit({ kind: 'turn_sound', sound: this.#sound })
      this.#sound = new TurnSound()
    }
  }

  async #startMic() {
    let level = 0
    try {
      this.#audioInput = await openMicrophone({
        sampleRate: SPOKEN_RATE,
        chunkMs: CHUNK_MS,
        signal: this.#over.signal,
        onChunk: (samples) => {
          const pcm16Base64 = encodePcm16(samples)
          if (level > KEPT_LEVEL) this.#sound?.add('user', pcm16Base64)
          this.#send([this.#protocol.sound(pcm16Base64)])
        },
        onLevel: (loudness) => {
          level = meterLevel(loudness)
          this.#emit({ kind: 'listening', level, isSpeech: level > SPEECH_LEVEL })
        },
        onGone: () => this.#tellNoMicrophone('disconnected'),
      })
      this.#audioInput.setMuted(this.#isMuted)
    } catch (error) {
      this.#tellNoMicrophone(messageOf(error))
    }
  }

  #tellNoMicrophone(reason: string) {
    const { name } = voiceOptions.find(({ voiceName }) => voiceName === this.#config.voiceName) ?? voiceOptions[0]
    const notice = `Mic unavailable (${reason}) — you can still type prompts below to talk with ${name}.`
    this.#emit({ kind: 'no_microphone', notice })
  }

  #send(messages: readonly object[]) {
    if (this.#socket?.readyState !== WebSocket.OPEN) return
    for (const message of messages) this.#socket.send(JSON.stringify(message))
  }

  #end(error: string | null, needsKey = false, reason?: string) {
    this.#emit({ kind: 'ended', error, needsKey })
    this.disconnect(reason)
  }
}
