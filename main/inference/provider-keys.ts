import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { Redacted } from 'effect'
import { engineNames } from '#platform/engine/index.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { ApiKeySource } from '#shared/contracts/status.ts'
import { parseRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { readDesktopEnvConfig } from '../base/env/provider-env.ts'
import type { SecretSlot } from '../base/settings/secret-slot.ts'

/** The names under which the person's own keys are kept. */
export const ERGO_API_KEY_SECRET_NAME = 'quorlix.ergo.apiKey'
export const SUBQ_API_KEY_SECRET_NAME = 'subq.apiKey'
export const FIREWORKS_API_KEY_SECRET_NAME = 'fireworks.apiKey'

/** The key of the settings, else the environment's, else the engine's own. */
export function resolveFireworksApiKey(
  secret: SecretSlot,
  env?: NodeJS.ProcessEnv,
): { readonly apiKey: string | null; readonly source: ApiKeySource } {
  const saved = secret.load()?.trim()
  if (saved) return { apiKey: saved, source: 'desktop_secret' }
  const { fireworksApiKey } = readDesktopEnvConfig(env)
  if (fireworksApiKey) return { apiKey: Redacted.value(fireworksApiKey), source: 'env' }
  const apiKey = readEngineAuthProviderKey('fireworks', env)
  return { apiKey, source: apiKey ? 'engine_auth' : 'none' }
}

/** The key of the settings, else the environment's. */
export const resolveSubqApiKey = (secret: (name: string) => SecretSlot): string | null =>
  keyOf(secret(SUBQ_API_KEY_SECRET_NAME), readDesktopEnvConfig().subqApiKey)

/** The same for the Ergo server that the person has named. */
export const resolveErgoApiKey = (secret: (name: string) => SecretSlot): string | null =>
  keyOf(secret(ERGO_API_KEY_SECRET_NAME), readDesktopEnvConfig().ergoApiKey)

const keyOf = (secret: SecretSlot, ofEnvironment: Redacted.Redacted | '' | undefined): string | null =>
  secret.load()?.trim() || (ofEnvironment ? Redacted.value(ofEnvironment) : null)

/** A key from the file in which the engine keeps those of its providers. */
export function readEngineAuthProviderKey(
  provider: 'fireworks' | 'google',
  env: NodeJS.ProcessEnv = process.env,
  homeDir = homedir(),
): string | null {
  for (const folder of [env.XDG_DATA_HOME, path.join(homeDir, '.local', 'share')]) {
    const key = folder && readKey(path.join(folder, engineNames.folder, 'auth.json'), provider)
    if (key) return key
  }
  return null
}

function readKey(file: string, provider: string): string | undefined {
  try {
    return trimmedTextOf(recordOf(parseRecord(readFileSync(file, 'utf8'))?.[provider])?.key)
  } catch {
    return undefined
  }
}

/** The Ergo server that the person has named; "" when there is none. */
export function resolveEffectiveErgoEndpointUrl(
  { ergoEndpointUrl }: Pick<DesktopPrefs, 'ergoEndpointUrl'>,
  env: NodeJS.ProcessEnv = process.env,
): string {
  return ergoEndpointUrl.trim() || readDesktopEnvConfig(env).ergoUrl || ''
}
