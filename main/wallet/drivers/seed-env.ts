/**
 * The seed of the wallet. It leaves the environment as soon as this module loads, so that no shell, server or agent that
 * the program starts inherits it. That's why it imports nothing, and why the entry imports it before anything else.
 */
export function takeSeedEnv(env: Record<string, string | undefined>): string {
  const seed = env.VX_SPARK_MNEMONIC?.trim() ?? ''
  delete env.VX_SPARK_MNEMONIC
  return seed
}

const atStart = takeSeedEnv(process.env)

/** What the program was started with; empty without a seed. */
export const getSeedEnv = (): string => atStart
