/** As programs of different makes write them. */
const thisComputer = 'localhost,127.0.0.1,::1,[::1]'

/**
 * Keeps from a proxy what goes to this computer: a company's would read the prompts to one's own model. Node and all
 * programs that this one starts look there.
 */
export function spareProxy(env: NodeJS.ProcessEnv): void {
  const name = env.no_proxy === undefined ? 'NO_PROXY' : 'no_proxy'
  const spared = env[name]
  if (spared !== '*') env[name] = spared ? `${spared},${thisComputer}` : thisComputer
}
