import { defaultEnvironments, EMPTY_ENVIRONMENT_ID, type SandboxEnvironment } from '../../cloud/records/environments.ts'
import type { DesktopHost } from './desktop-hosts.ts'

/** Where new chats run: in an environment of the cloud or on one of the person's machines. */
export interface EnvironmentChoice {
  activeEnvId: string
  activeTargetKind: 'cloud' | 'desktop'
  activeDesktopHostId: string | null
}

/** What a browser remembers. */
export interface EnvironmentPrefs extends EnvironmentChoice {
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
  environments: defaultEnvironments,
  hosts: [],
  cachedRepos: [],
  localPairedReachable: null,
}

/** The chosen environment, as long as it exists; then the default one. */
export const keepEnvironment = (chosen: string, environments: readonly SandboxEnvironment[]): string =>
  (environments.find(({ id }) => id === chosen) ?? environments.find(({ isDefault }) => isDefault))?.id ??
  EMPTY_ENVIRONMENT_ID

/** The chosen machine, as long as it is there; then the cloud. */
export function keepTarget(
  { activeDesktopHostId, activeTargetKind }: EnvironmentChoice,
  hosts: readonly DesktopHost[],
) {
  return hosts.some(({ id }) => id === activeDesktopHostId)
    ? { activeDesktopHostId, activeTargetKind }
    : { activeDesktopHostId: null, activeTargetKind: 'cloud' as const }
}
