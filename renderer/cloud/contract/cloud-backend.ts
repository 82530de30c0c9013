/*
 * Gathers the groups into one object and derives from it the map through which functions are
 * called. The groups keep their tables in `CloudBackendSpec`, while the map holds functions alone,
 * typed so exactly that the compiler knows `cloudBackendApi.public.accounts.me`. The group
 * `events` comes from `turn-events.ts`, not from `events.ts`, which holds fields that
 * conversations use. A new group joins both objects once it is imported and listed in the spec.
 */
import { Struct } from 'effect'
import { accounts } from './accounts.ts'
import { agentDeviceAuth } from './agent-device-auth.ts'
import { agentRuntimes } from './agent-runtimes.ts'
import { analytics } from './analytics.ts'
import { authRateLimits } from './auth-rate-limits.ts'
import { briefings } from './briefings.ts'
import { browserSessions } from './browser-sessions.ts'
import { capabilitiesAndVaults } from './capabilities-and-vaults.ts'
import { contextStores } from './context-stores.ts'
import { conversations } from './conversations.ts'
import { desktop } from './desktop.ts'
import { e2eeDevices } from './e2ee-devices.ts'
import { encryptionKeys } from './encryption-keys.ts'
import { environments } from './environments.ts'
import { github } from './github.ts'
import { maintenance } from './maintenance.ts'
import { managedAgents } from './managed-agents.ts'
import { mcpCredentials } from './mcp-credentials.ts'
import { memory } from './memory.ts'
import { mesh } from './mesh.ts'
import { notifications } from './notifications.ts'
import { platformApi } from './platform-api.ts'
import { projectPrimitives } from './project-primitives.ts'
import { projectWorkspace } from './project-workspace.ts'
import { projects } from './projects.ts'
import { providerAccounts } from './provider-accounts.ts'
import { scopedConnectors } from './scoped-connectors.ts'
import { slackAgent } from './slack-agent.ts'
import { snapshots } from './snapshots.ts'
import { swarmXp } from './swarm-xp.ts'
import { sync } from './sync.ts'
import { teamDocs } from './team-docs.ts'
import { teams } from './teams.ts'
import { traces } from './traces.ts'
import { events } from './turn-events.ts'
import { turns } from './turns.ts'
import { webhookState } from './webhook-state.ts'
import { workflows } from './workflows.ts'

/**
 * All that pages and the realtime backend share. Pages import the records that they need, never this file: it would weigh
 * on their start.
 */
export const CloudBackendSpec = {
  accounts,
  agentDeviceAuth,
  agentRuntimes,
  analytics,
  authRateLimits,
  briefings,
  browserSessions,
  capabilitiesAndVaults,
  contextStores,
  conversations,
  desktop,
  e2eeDevices,
  encryptionKeys,
  environments,
  events,
  github,
  maintenance,
  managedAgents,
  mcpCredentials,
  memory,
  mesh,
  notifications,
  platformApi,
  projectPrimitives,
  projectWorkspace,
  projects,
  providerAccounts,
  scopedConnectors,
  slackAgent,
  snapshots,
  swarmXp,
  sync,
  teamDocs,
  teams,
  traces,
  turns,
  webhookState,
  workflows,
}

/**
 * `Struct.map` needs its function described in types too: it puts the type of each property into
 * `~lambda.in` and reads the outcome from `~lambda.out`. Without this, the map would lose which
 * group has which functions.
 */
interface FunctionsOf extends Struct.Lambda {
  <Functions>(group: { readonly functions: Functions }): Functions
  /**
   * A property without `functions` comes out as `never`, so a call on it would not compile.
   */
  readonly '~lambda.out': this['~lambda.in'] extends { readonly functions: infer Functions } ? Functions : never
}
/**
 * Keeps the key of each group and puts its functions in the group's place: `{ accounts: { tables,
 * functions } }` becomes `{ accounts: functions }`. Both sides of the map below are this one
 * object, so being listed under `public` does not make a function public. Its kind tells that.
 */
const functions = Struct.map(
  CloudBackendSpec,
  Struct.lambda<FunctionsOf>(({ functions }) => functions),
)

/** The functions by group and name. Each stands on both sides, and pages only call those of `public`. */
export const cloudBackendApi = { public: functions, internal: functions }
