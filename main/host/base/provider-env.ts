import { Redacted } from 'effect'

/** Providers that the environment sets up. Keys are wrapped, so that none gets into a log by accident. */
export function readDesktopEnvConfig(env: NodeJS.ProcessEnv = process.env) {
  const text = (name: string) => env[name]?.trim() || undefined
  const secret = (name: string) => {
    const value = text(name)
    return value && Redacted.make(value)
  }
  return {
    ergoUrl: text('VX_QUORLIX_ERGO_URL'),
    ergoApiKey: secret('VX_QUORLIX_ERGO_API_KEY'),
    subqApiKey: secret('SUBQ_API_KEY'),
    subqBaseUrl: text('SUBQ_BASE_URL'),
    fireworksApiKey: secret('FIREWORKS_API_KEY'),
  }
}
