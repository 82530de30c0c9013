import type { VoiceKeySource } from '#shared/contracts/voice.ts'
import { type Environment, resolveLoginShellEnv } from '../../base/processes/login-shell-env.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import { readEngineAuthProviderKey } from '../../inference/provider-keys.ts'

export const VOICE_API_KEY_SECRET_NAME = 'voice.gemini.apiKey'

export interface VoiceKey {
  readonly apiKey: string | null
  readonly source: VoiceKeySource
}

/** The key of the settings, else the environment's or that of the person's shell, else the engine's own. */
export async function resolveGeminiApiKey(secret: SecretSlot, readShell = resolveLoginShellEnv): Promise<VoiceKey> {
  const saved = secret.load()?.trim()
  if (saved) return { apiKey: saved, source: 'desktop_secret' }
  const own = keyIn(process.env)
  if (own) return { apiKey: own, source: 'env' }
  const shell = await readShell()
  const ofShell = keyIn(shell)
  if (ofShell) return { apiKey: ofShell, source: 'env' }
  const apiKey = readEngineAuthProviderKey('google', shell)
  return { apiKey, source: apiKey ? 'engine_auth' : 'none' }
}

/** Whoever empties the first variable wants no key from the second one. */
const keyIn = (env: NodeJS.ProcessEnv | Environment): string | undefined =>
  (env.GEMINI_API_KEY ?? env.GOOGLE_API_KEY)?.trim()
