import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import type { VoiceConfig } from '#shared/contracts/voice.ts'
import { askHost } from '../../host-bridge/ask-host.ts'

export interface KeyAnswer {
  /** Null when the host doesn't tell. */
  readonly source: VoiceConfig['source'] | null
  readonly error: string | null
}

/** Tells whether there is a key, and keeps a new one; an empty one is forgotten. */
export const AskKey = command<{ apiKey?: string }, KeyAnswer>(
  'voice/AskKey',
  ({ apiKey }) =>
    Effect.map(
      apiKey === undefined ? askHost('voiceGetConfig') : askHost('voiceSetApiKey', { apiKey }),
      ({ error = null, source = null }) => ({ error, source }),
    ),
  { mode: 'queue' },
)
