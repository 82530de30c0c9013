/**
 * Keys that the program was started with. They leave the environment as soon as this module loads, so that no browser,
 * server or agent that the program starts inherits them. That's why it imports nothing, and why the entry imports it
 * before anything else.
 */
type Environment = Record<string, string | undefined>

export const keyVariables = {
  ergoApiKey: 'VX_QUORLIX_ERGO_API_KEY',
  subqApiKey: 'SUBQ_API_KEY',
  fireworksApiKey: 'FIREWORKS_API_KEY',
}

/** Outside search services, the preferred one first, with the variable that holds the key of each. */
export const searchKeys = {
  exa: 'EXA_API_KEY',
  parallel: 'PARALLEL_API_KEY',
  tavily: 'TAVILY_API_KEY',
  tinyfish: 'TINYFISH_API_KEY',
  firecrawl: 'FIRECRAWL_API_KEY',
}

/** All of them. A person's own shell may set them again, so whoever asks it leaves them out. */
export const privateVariables: readonly string[] = [
  ...Object.values(keyVariables),
  ...Object.values(searchKeys),
  ...['BREEZ_API_KEY', 'SPARK_API_KEY'],
]

function takeKeyEnv(env: Environment): Environment {
  const taken: Environment = {}
  for (const name of privateVariables) {
    taken[name] = env[name]
    delete env[name]
  }
  return taken
}

const atStart = takeKeyEnv(process.env)

/** The environment with the keys that it held at the start, for those who need them. */
export const withKeyEnv = (env: Environment): Environment => ({ ...atStart, ...env })
