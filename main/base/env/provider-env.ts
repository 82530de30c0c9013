import { Redacted } from 'effect'
import { keyVariables, withKeyEnv } from './key-env.ts'

/** Outside search services, the preferred one first, with the variable that holds the key of each. */
export const searchKeys = {
  exa: 'EXA_API_KEY',
  parallel: 'PARALLEL_API_KEY',
  tavily: 'TAVILY_API_KEY',
  tinyfish: 'TINYFISH_API_KEY',
  firecrawl: 'FIRECRAWL_API_KEY',
}

/** Variables that hold keys of this program. Whatever runs for an agent must not inherit them. */
export const privateVariables: readonly string[] = [
  ...Object.values(keyVariables),
  ...Object.values(searchKeys),
  ...['BREEZ_API_KEY', 'SPARK_API_KEY'],
]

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
