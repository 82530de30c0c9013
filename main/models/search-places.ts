/** Where programs, kernels and models of local servers may lie. */
export interface SearchPlaces {
  readonly platform: NodeJS.Platform
  readonly arch: string
  readonly env: NodeJS.ProcessEnv
  readonly homeDir: string
  /** What comes with the program. */
  readonly resourcesPath?: string
  /** The checkout that the program runs from; none for an installed one. */
  readonly repoRoot?: string
}
