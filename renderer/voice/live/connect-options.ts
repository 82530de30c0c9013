/*
 * Chooses how a voice call reaches the service. With a desktop bridge the host is asked for a
 * token and its good answer is returned as it came; elsewhere the typed key is paired with the
 * default origin and model. A refusal is returned as a value with a sentence to show.
 */
import { Effect } from 'effect'
import { DEFAULT_VOICE_MODEL, LIVE_VOICE_ORIGIN } from '#shared/contracts/voice.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import type { VoiceConnectOptions } from './protocol.ts'
import { readWebKey } from './web-key.ts'

interface NoWay {
  readonly error: string
  readonly needsKey: boolean
}

const noKey: NoWay = { error: 'Enter a Gemini API key to connect.', needsKey: true }

/** A desktop host keeps the key and gives a token; elsewhere the person has typed one. */
export async function findConnectOptions(): Promise<VoiceConnectOptions | NoWay> {
  if (hasDesktopBridge()) {
    const token = await Effect.runPromise(askHost('voiceMintSessionToken', {}))
    if (token.ok) return token
    // Only an explicit false asks for a key; an absent flag counts as a failed mint.
    if (token.configured === false) return { error: token.error || noKey.error, needsKey: true }
    return { error: token.error || 'Could not mint Gemini Live session token.', needsKey: false }
  }
  const apiKey = readWebKey()
  if (!apiKey) return noKey
  return { transport: 'gemini_direct', serviceOrigin: LIVE_VOICE_ORIGIN, model: DEFAULT_VOICE_MODEL, apiKey }
}
