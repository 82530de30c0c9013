/**
 * Keys of providers that the program was started with. They leave the environment as soon as this module loads, so that
 * no browser, server or agent that the program starts inherits them. That's why it imports nothing, and why the entry
 * imports it before anything else.
 */
type Environment = Record<string, string | undefined>

export const keyVariables = {
  ergoApiKey: 'VX_QUORLIX_ERGO_API_KEY',
  subqApiKey: 'SUBQ_API_KEY',
  fireworksApiKey: 'FIREWORKS_API_KEY',
}

function takeKeyEnv(env: Environment): Environment {
  const taken: Environment = {}
  for (const name of Object.values(keyVariables)) {
    taken[name] = env[name]
    delete env[name]
  }
  return taken
}

const atStart = takeKeyEnv(process.env)

/** The environment with the keys that it held at the start. */
export const withKeyEnv = (env: Environment): Environment => ({ ...atStart, ...env })
