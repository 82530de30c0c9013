import { Redacted } from 'effect'
import { keyVariables, withKeyEnv } from './key-env.ts'

/** Providers that the environment sets up. Keys are wrapped, so that none gets into a log by accident. */
export function readDesktopEnvConfig(env: NodeJS.ProcessEnv = withKeyEnv(process.env)) {
  const text = (name: string) => env[name]?.trim() || undefined
  const secret = (name: string) => {
    const value = text(name)
    return value && Redacted.make(value)
  }
  return {
    ergoUrl: text('VX_QUORLIX_ERGO_URL'),
    ergoApiKey: secret(keyVariables.ergoApiKey),
    subqApiKey: secret(keyVariables.subqApiKey),
    subqBaseUrl: text('SUBQ_BASE_URL'),
    fireworksApiKey: secret(keyVariables.fireworksApiKey),
  }
}
