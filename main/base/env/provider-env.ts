import { Redacted } from 'effect'

const keyVariables = {
  ergoApiKey: 'VX_QUORLIX_ERGO_API_KEY',
  subqApiKey: 'SUBQ_API_KEY',
  fireworksApiKey: 'FIREWORKS_API_KEY',
}

/** Variables that hold keys. Whatever runs for an agent must not inherit them. */
export const privateVariables: readonly string[] = Object.values(keyVariables)

/** Providers that the environment sets up. Keys are wrapped, so that none gets into a log by accident. */
export function readDesktopEnvConfig(env: NodeJS.ProcessEnv = process.env) {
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
