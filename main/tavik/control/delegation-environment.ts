const secretNames = /API_KEY|SECRET|TOKEN|PASSWORD|MNEMONIC|PRIVATE_KEY|NSEC/i
/** With a sign-in of their own, other agents talk to their makers and nobody else. */
const modelAddresses = ['ANTHROPIC_BASE_URL', 'GOOGLE_GEMINI_BASE_URL']

/** All that another agent gets to see of the environment: no secrets. It brings its own sign-in. */
export function buildDelegateEnvironment(
  base: Readonly<Record<string, string>>,
  { usesApiKey }: { readonly usesApiKey: boolean },
): Readonly<Record<string, string>> {
  const isWanted = (name: string) => !secretNames.test(name) && (usesApiKey || !modelAddresses.includes(name))
  return {
    ...Object.fromEntries(Object.entries(base).filter(([name]) => isWanted(name))),
    // Nobody is there to type a password.
    SSH_CONNECTION: '1',
    GIT_TERMINAL_PROMPT: '0',
  }
}
