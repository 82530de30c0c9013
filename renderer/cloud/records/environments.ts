import { listOf, textOf } from '#shared/json/fields.ts'
import { flag, number, recordReader, text, textOrNull, trimmed } from '#shared/json/readers.ts'
import { parseGithubRepoSpec } from './github-repo.ts'

/** Where the cloud runs a chat: a container with repositories in it. */
export interface SandboxEnvironment {
  id: string
  /** Null for one's own and for built-in ones. */
  teamId: string | null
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
/** A former built-in one, which the cloud still lists. */
const RETIRED_ENVIRONMENT_ID = 'env_vantrel_default'

const DEFAULT_IMAGE = 'vx-sandbox:trixie-vesk'

const emptyEnvironment: Readonly<SandboxEnvironment> = {
  id: EMPTY_ENVIRONMENT_ID,
  teamId: null,
  name: 'Empty Workspace',
  description:
    'Clean isolated workspace container with git, gh, node 22, and pnpm — no pre-cloned repos. Create a custom environment to link your own GitHub repositories.',
  image: DEFAULT_IMAGE,
  repos: [],
  setupCommand: '',
  isDefault: true,
  builtIn: true,
  updatedAtMs: 0,
}

/** The environments that every account has. */
export const defaultEnvironments: readonly SandboxEnvironment[] = [emptyEnvironment]

/** Reads an environment from whatever the cloud sent. Null when it has no id or name. */
export function normalizeEnvironment(value: unknown): SandboxEnvironment | null {
  const environment = readEnvironment(value)
  return environment.id && environment.name ? environment : null
}

const readEnvironment = recordReader<SandboxEnvironment>({
  id: trimmed(),
  teamId: textOrNull,
  name: trimmed(),
  description: text(),
  image: (value) => textOf(value) || DEFAULT_IMAGE,
  repos: (value) => listOf(value, readRepo),
  setupCommand: text(),
  isDefault: flag(),
  builtIn: flag(),
  updatedAtMs: number(),
})

function readRepo(entry: unknown): EnvironmentRepoRef | null {
  const spec = textOf(entry)
  if (spec !== undefined) return parseGithubRepoSpec(spec)
  const { slug, ref, dir } = readRepoRecord(entry)
  return slug ? { slug, ...(ref && { ref }), ...(dir && { dir }) } : null
}

const readRepoRecord = recordReader<Required<EnvironmentRepoRef>>({ slug: trimmed(), ref: trimmed(), dir: trimmed() })

/** The account's environments and the built-in one, which is the default unless the person has chosen one of their own. */
export function mergeEnvironmentList(environments: readonly SandboxEnvironment[]): readonly SandboxEnvironment[] {
  const listed = new Map<string, SandboxEnvironment>()
  for (const environment of environments) {
    const { id, builtIn } = environment
    if (id === RETIRED_ENVIRONMENT_ID || listed.has(id)) continue
    const isBuiltIn = builtIn || id === EMPTY_ENVIRONMENT_ID
    listed.set(id, isBuiltIn ? { ...environment, teamId: null, builtIn: true } : environment)
  }
  const hasOwnDefault = [...listed.values()].some(({ isDefault, teamId }) => isDefault && !teamId)
  const empty = listed.get(EMPTY_ENVIRONMENT_ID) ?? { ...emptyEnvironment, isDefault: false }
  listed.set(EMPTY_ENVIRONMENT_ID, hasOwnDefault ? empty : { ...empty, isDefault: true })
  return [...listed.values()]
}
