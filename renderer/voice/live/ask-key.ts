import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import type { VoiceConfig } from '#shared/contracts/voice.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { keepWebKey, readWebKey } from './web-key.ts'

export interface KeyAnswer {
  /** Null when the host doesn't tell. `page`: this page keeps it, and nobody else. */
  readonly source: VoiceConfig['source'] | 'page' | null
  readonly error: string | null
}

/** Tells whether there is a key, and keeps a new one; an empty one is forgotten. */
export const AskKey = command<{ apiKey?: string }, KeyAnswer>(
  'voice/AskKey',
  ({ apiKey }) => {
    if (!hasDesktopBridge()) {
      if (apiKey !== undefined) keepWebKey(apiKey)
      return Effect.succeed({ error: null, source: readWebKey() ? 'page' : 'none' })
    }
    return Effect.map(
      apiKey === undefined ? askHost('voiceGetConfig') : askHost('voiceSetApiKey', { apiKey }),
      ({ error = null, source = null }) => ({ error, source }),
    )
  },
  { mode: 'queue' },
)
