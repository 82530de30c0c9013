import type { SandboxEnvironment } from '../../../cloud/records/environments.ts'
import type { DesktopHost } from '../desktop-hosts.ts'

/** Where chats can run: environments of the cloud, and the person's machines. */
export interface EnvironmentMessages {
  EnvOpenedEnvironments: {}
  EnvRefreshedAll: {}
  /** A list is null when it couldn't be loaded. */
  EnvDataLoaded: {
    environments: readonly SandboxEnvironment[] | null
    hosts: readonly DesktopHost[] | null
    cachedRepos: readonly string[]
    error: string | null
  }
  DesktopHostsLiveSynced: { accountId: string; hosts: readonly DesktopHost[] }
  /** The person or the network is back. */
  EnvPresenceRefreshRequested: {}
  EnvLocalHostProbed: { origin: string; reachable: boolean }
}
