/** How the agent's program is started. */
export interface AntigravityLaunch {
  readonly binaryPath: string
  readonly args: readonly string[]
  /** All of it: nothing is inherited beside it. */
  readonly env: Readonly<Record<string, string>>
  /** What was taken out of it, because it would change how the agent signs in. */
  readonly unsetEnvKeys: readonly string[]
}
