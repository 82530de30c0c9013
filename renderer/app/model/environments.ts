import { defaultEnvironments, EMPTY_ENVIRONMENT_ID, type SandboxEnvironment } from '../../cloud/records/environments.ts'

/** A machine of the account on which chats can run. */
export interface DesktopHost {
  id: string
  label: string
  hostname: string
  platform: string
  arch: string
  online: boolean
  lastSeenMs: number
  workspaceRoots: readonly string[]
  capabilities: readonly string[]
  activeGrantsCount: number
}

/** Where new chats run. A browser remembers it. */
export interface EnvironmentPrefs {
  activeEnvId: string
  activeTargetKind: 'cloud' | 'desktop'
  activeDesktopHostId: string | null
  activeDesktopCwd: string | null
  /** The origin of a host on this machine that the page is paired with. */
  localPairedOrigin: string | null
}

export interface EnvironmentState extends EnvironmentPrefs {
  loaded: boolean
  loading: boolean
  error: string | null
  environments: readonly SandboxEnvironment[]
  hosts: readonly DesktopHost[]
  cachedRepos: readonly string[]
  /** Null until the paired host was asked. */
  localPairedReachable: boolean | null
}

export const defaultEnvironmentPrefs: Readonly<EnvironmentPrefs> = {
  activeEnvId: EMPTY_ENVIRONMENT_ID,
  activeTargetKind: 'cloud',
  activeDesktopHostId: null,
  activeDesktopCwd: null,
  localPairedOrigin: null,
}

export const initialEnvironments: Readonly<EnvironmentState> = {
  ...defaultEnvironmentPrefs,
  loaded: false,
  loading: false,
  error: null,
  environments: defaultEnvironments(),
  hosts: [],
  cachedRepos: [],
  localPairedReachable: null,
}
