/** Where the cloud runs a chat: a container with repositories in it. */
export interface SandboxEnvironment {
  id: string
  /** Absent for built-in ones. */
  teamId?: string | null
  name: string
  description: string
  image: string
  repos: readonly EnvironmentRepoRef[]
  setupCommand: string
  isDefault: boolean
  builtIn: boolean
  updatedAtMs: number
}

export interface EnvironmentRepoRef {
  /** `owner/name` */
  slug: string
  ref?: string
  /** The folder that it is cloned to. */
  dir?: string
}

export const EMPTY_ENVIRONMENT_ID = 'env_empty'

/** The environments that every account has. */
export const defaultEnvironments = (updatedAtMs = 0): readonly SandboxEnvironment[] => [
  {
    id: EMPTY_ENVIRONMENT_ID,
    name: 'Empty Workspace',
    description:
      'Clean isolated workspace container with git, gh, node 22, and pnpm — no pre-cloned repos. Create a custom environment to link your own GitHub repositories.',
    image: 'vx-sandbox:trixie-vesk',
    repos: [],
    setupCommand: '',
    isDefault: true,
    builtIn: true,
    updatedAtMs,
  },
]
