import type { DictationMode, DictationModelId } from '../../contracts/status.ts'
import type { GeminiLiveTransport, VoiceConfig, VoiceKeySource, VoiceMicPermission } from '../../contracts/voice.ts'

/** Of the service's interface. Tokens are made for it, and pages speak it. */
export const VOICE_API_VERSION = 'v1beta'

/** The live voice assistant. The key for it stays in the main process; pages get a token for one conversation. */
export interface VoiceCalls {
  voiceGetConfig(): VoiceConfig
  /** An empty key removes the saved one. */
  voiceSetApiKey(said: { apiKey: string }): VoiceConfig
  voiceClearApiKey(): VoiceConfig
  /** `requestMicPermission`: whether the system may ask the person for the microphone; it does when left out. */
  voiceMintSessionToken(said: { requestMicPermission?: boolean }): VoiceSessionToken
}

export interface VoiceSessionToken {
  readonly transport: GeminiLiveTransport
  readonly authToken: string
  /** ISO 8601. */
  readonly expiresAt: string
  readonly model: string
  readonly voiceName: string
  /** Where the page connects. */
  readonly serviceOrigin: string
  /** False when there is no key yet. */
  readonly configured: boolean
  readonly source: VoiceKeySource
  readonly micPermission: VoiceMicPermission
}

/** Writes down what a person says, on this computer. One dictation runs at a time, in whatever window. */
export interface DictationCalls {
  dictationGetStatus(): DictationAnswer
  /** What isn't said stays. */
  dictationSetConfig(said: Partial<DictationSettings>): DictationAnswer
  /** Answers when the model is there. The chosen one when left out. */
  dictationDownloadModel(said: { modelId?: DictationModelId }): DictationAnswer
  dictationStart(said: { requestMicPermission?: boolean }): DictationAnswer & {
    readonly sessionId: string
    /** The chosen model isn't there yet. */
    readonly needsDownload?: boolean
  }
  /**
   * More of what was said: samples of 32 bits, 16,000 a second, as Base64. `partial` is what was understood so far; what
   * `requestPartial` asks for comes later, as an event.
   */
  dictationChunk(said: { sessionId: string; pcmBase64: string; requestPartial?: boolean }): { readonly partial: string }
  /** A failure, too, brings as `text` what was understood so far. */
  dictationStop(said: { sessionId?: string }): { readonly text: string; readonly result: Transcript | null }
  dictationCancel(said: { sessionId?: string }): void
  dictationTranscribeWav(said: {
    wavBase64: string
    mode?: DictationMode
    language?: string
    /** Tells when each word was said. */
    timestamps?: boolean
  }): { readonly result: Transcript }
}

export interface DictationSettings {
  readonly modelId: DictationModelId
  readonly mode: DictationMode
  /** A language code, or `auto`. */
  readonly language: string
  /** How exact the model's numbers are; less needs half the memory. */
  readonly quant: DictationQuant
}

export type DictationQuant = 'bf16' | 'q8_0'

interface DictationAnswer {
  readonly status: DictationState
}

export interface DictationState {
  /** This kind of computer can run the program. */
  readonly supported: boolean
  readonly backend: 'metal' | 'cuda' | 'none'
  /** The program is here. */
  readonly binaryReady: boolean
  readonly micPermission: VoiceMicPermission
  readonly activeSessionId: string | null
  readonly config: DictationSettings
  readonly models: readonly DictationModelState[]
  readonly languages: readonly { readonly code: string; readonly label: string }[]
  readonly downloadProgress: DictationDownload | null
}

export interface DictationModelState {
  readonly id: DictationModelId
  readonly name: string
  readonly shortLabel: string
  readonly paramsLabel: string
  readonly expectedBytes: number
  readonly installed: boolean
  readonly modelDir: string
  readonly bytesOnDisk: number
}

/** Of one file of the model. */
export interface DictationDownload {
  readonly modelId: DictationModelId
  readonly fileName: string
  readonly bytesDownloaded: number
  readonly totalBytes: number
  readonly percent: number
}

/** What the program made of a recording. It may tell more. */
export interface Transcript {
  readonly text: string
}

/** What happens to a dictation, as `event` of the event `dictation_event`. */
export type DictationEvent =
  | { readonly kind: 'status'; readonly status: DictationState }
  | { readonly kind: 'download_progress'; readonly progress: DictationDownload }
  | { readonly kind: 'partial'; readonly sessionId: string; readonly text: string }
