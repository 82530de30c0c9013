import type { ApiKeySource } from './status.ts'

/** The live voice assistant, as the main process and the pages both know it. */

export type VoiceKeySource = ApiKeySource | 'hosted_broker' | 'ai_gateway'
export type VoiceMicPermission = 'granted' | 'denied' | 'not-determined' | 'unknown'
export type VoiceThinkingLevel = 'MINIMAL' | 'LOW' | 'MEDIUM' | 'HIGH'

export interface VoiceConfig {
  /** There is a key to begin a session with. */
  configured: boolean
  source: VoiceKeySource
  model: string
  voiceName: string
  micPermission: VoiceMicPermission
}

export interface VoiceTranscriptEntry {
  id: string
  role: 'user' | 'assistant' | 'system'
  text: string
  /** Nothing more is added to it. */
  final: boolean
  timestampMs: number
}

/** A tool call of the assistant, and where the page goes when it is clicked. */
export interface VoiceAction {
  id: string
  toolName: string
  title: string
  summary: string
  status: 'running' | 'done' | 'error' | 'cancelled' | 'needs_approval'
  startedAtMs: number
  endedAtMs: number | null
  targetView: string | null
  targetProjectId: string | null
  targetConversationId: string | null
}

/** How a page speaks with the model: with the service itself, or through a gateway. */
export type GeminiLiveTransport = 'gemini_direct' | 'ai_gateway'

export const LIVE_VOICE_ORIGIN = 'https://generativelanguage.googleapis.com'
export const DEFAULT_VOICE_MODEL = 'gemini-4-live'
export const DEFAULT_GATEWAY_VOICE_MODEL = 'google/gemini-3.8-live'
export const DEFAULT_VOICE_NAME = 'Sulafat'

/** The voices that can be chosen. `voiceName` is what the service calls one. */
export const voiceOptions = [
  {
    id: 'sulafat',
    name: 'Mirel',
    voiceName: DEFAULT_VOICE_NAME,
    tone: 'Warm',
    description: 'Primary Mirel voice — grounded, sharp, and warmly conversational.',
  },
  {
    id: 'leda',
    name: 'Mirel (Bright)',
    voiceName: 'Leda',
    tone: 'Bright',
    description: 'Alternate Mirel voice — bright, poised, and direct.',
  },
  {
    id: 'kore',
    name: 'Kore',
    voiceName: 'Kore',
    tone: 'Firm',
    description: 'Clear, composed, and structured studio voice.',
  },
  {
    id: 'aoede',
    name: 'Aoede',
    voiceName: 'Aoede',
    tone: 'Breezy',
    description: 'Relaxed, natural conversational delivery.',
  },
  {
    id: 'zephyr',
    name: 'Zephyr',
    voiceName: 'Zephyr',
    tone: 'Bright',
    description: 'Energetic, upbeat assistant voice.',
  },
  {
    id: 'puck',
    name: 'Puck',
    voiceName: 'Puck',
    tone: 'Upbeat',
    description: 'Quick, playful conversational voice.',
  },
  {
    id: 'charon',
    name: 'Charon',
    voiceName: 'Charon',
    tone: 'Informative',
    description: 'Calm, measured technical collaborator voice.',
  },
] as const
