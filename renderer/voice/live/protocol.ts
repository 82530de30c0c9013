import type { GeminiLiveTransport, VoiceThinkingLevel } from '#shared/contracts/voice.ts'
import type { JsonRecord } from '#shared/json/fields.ts'

/** One way to speak with a live model over a socket. Every message is one JSON object. */
export interface LiveProtocol {
  address(to: VoiceConnectOptions): string
  subprotocols(to: VoiceConnectOptions): string[]
  /** The first message. The conversation begins once the service has accepted it. */
  opening(model: string, config: GeminiLiveVoiceConfig, tools: readonly VoiceToolDeclaration[]): object
  /** Samples of 16 bits, as Base64. */
  sound(data: string): object
  text(text: string): readonly object[]
  /** The microphone is off. */
  readonly muted: readonly object[]
  /** `isLast`: no other tool is at work. */
  toolResult(
    call: Pick<VoiceToolCall, 'id' | 'name'>,
    result: object,
    state: { readonly thinkingLevel: VoiceThinkingLevel; readonly isLast: boolean },
  ): readonly object[]
  /** Tells the model something that it need not answer. */
  note(text: string): readonly object[]
  /** The person cuts the answer short. */
  readonly interrupt: readonly object[]
  /** What a message of the service tells, in the order in which it counts. */
  read(json: string): readonly LiveServerEvent[]
}

/** Samples a second. */
export const SPOKEN_RATE = 16_000
export const HEARD_RATE = 24_000

export interface GeminiLiveVoiceConfig {
  readonly voiceName: string
  readonly thinkingLevel: VoiceThinkingLevel
  readonly systemInstruction: string
  /** Of an earlier conversation that goes on. */
  readonly resumptionHandle?: string
}

/** Where a conversation takes place. A token is for one, a key for any. */
export interface VoiceConnectOptions {
  readonly transport: GeminiLiveTransport
  readonly serviceOrigin: string
  readonly model: string
  readonly authToken?: string
  readonly apiKey?: string
}

export interface VoiceToolDeclaration {
  readonly name: string
  readonly description: string
  /** A JSON schema in the dialect of the service. */
  readonly parameters?: object
}

export interface VoiceToolCall {
  readonly id: string
  readonly name: string
  readonly args: JsonRecord
}

/** What the service says. */
export type LiveServerEvent =
  /** The conversation begins. */
  | { readonly kind: 'setup_complete' }
  /** With this handle, another conversation could go on from here. */
  | { readonly kind: 'session_resumption'; readonly newHandle: string | null; readonly resumable: boolean }
  /** The service will end the conversation. A gateway says why instead of when. */
  | { readonly kind: 'go_away'; readonly timeLeft: string | null; readonly reason?: string }
  | { readonly kind: 'tool_call'; readonly calls: readonly VoiceToolCall[] }
  | { readonly kind: 'tool_call_cancellation'; readonly ids: readonly string[] }
  /** The person has spoken over the answer. */
  | { readonly kind: 'interrupted' }
  /** What the person says. A text goes on with the one before it, or takes its place. */
  | { readonly kind: 'input_transcription'; readonly text: string; readonly replaces: boolean }
  | { readonly kind: 'output_transcription'; readonly text: string }
  /** Samples of 16 bits. */
  | { readonly kind: 'audio_chunk'; readonly base64: string; readonly sampleRate: number }
  /** What the service does, in its own word. */
  | { readonly kind: 'interaction_status'; readonly status: string }
  | { readonly kind: 'turn_complete' }
