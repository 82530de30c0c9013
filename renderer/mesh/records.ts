import { Schema } from 'effect'
import { flag, list, maybe, nullable, number, oneOf, record, text, texts } from '../cloud/contract/fields.ts'
import {
  EarnMode,
  ForgeJobEvent,
  ForgeJobMode,
  ForgeJobStatus,
  MeshPrivacyTier,
} from '../cloud/contract/mesh-records.ts'

/** What the cloud answers about the mesh: the computers that lend each other their power, and what that earns. */

const MeshSupportedModel = record({
  ...text('id upstreamModel label'),
  minTier: MeshPrivacyTier,
  /** In tokens. */
  ...number('contextWindow'),
})

const MeshAccountSummary = record({
  ...text('accountId'),
  ...number('balanceUsdMicros balanceCents'),
  ...text('balanceFormatted'),
  ...number('claimableRewardMicros claimableCents'),
  ...flag('earning'),
  ...number('overallLevel totalXp pairedHostsCount onlineHostsCount activeApiKeysCount activeForgeJobsCount'),
})

/** Without an account for who is signed out. */
export const MeshOverview = record({
  ...flag('authenticated'),
  ...number('onlineNodes hostedStobas seededModels'),
  supportedModels: list(MeshSupportedModel),
  ...nullable({ account: MeshAccountSummary }),
  ...number('updatedAtMs'),
})
export interface MeshOverview extends Schema.Schema.Type<typeof MeshOverview> {}

/** A computer of the account. */
const MeshHost = record({
  ...text('hostId label'),
  ...flag('online'),
  ...text('platform hardware'),
  ...number('lastHeartbeatMs seededCount'),
})

const MeshEarnPreferences = record({
  ...flag('enabled'),
  mode: EarnMode,
  /** Whether each kind of work is switched on, by its id. */
  classes: Schema.Record(Schema.String, Schema.Boolean),
  ...number('updatedAtMs'),
})

export const EarnPreferencesResult = record({
  ...flag('ok'),
  preferences: MeshEarnPreferences,
  /** The computers that know of it already. */
  ...texts('syncedHostIds'),
})
export interface EarnPreferencesResult extends Schema.Schema.Type<typeof EarnPreferencesResult> {}

/** A kind of work. The cloud may know of more kinds than the page. */
const MeshEarnClass = record({
  ...text('id label'),
  ...number('level xp'),
  ...text('metric'),
  ...flag('enabled'),
})

const MeshActivityItem = record({
  ...text('id'),
  kind: oneOf('xp_award credit_grant credit_debit forge_job'),
  ...text('title summary'),
  ...number('atMs'),
  state: oneOf('done running waiting failed'),
  ...nullable(number('amountCents xpDelta')),
  ...text('receipt'),
})

export const MeshEarnStatus = record({
  ...text('accountId'),
  preferences: MeshEarnPreferences,
  ...flag('earning'),
  ...number('overallLevel totalXp weeklyXp progressRatio balanceUsdMicros balanceCents'),
  ...text('balanceFormatted'),
  ...number('claimableRewardMicros claimableCents monthlyEarnedMicros monthlyCapMicros'),
  ...number('verifiedAwardsCount linkedSeederCount pairedHostsCount onlineHostsCount'),
  hosts: list(MeshHost),
  classes: list(MeshEarnClass),
  activity: list(MeshActivityItem),
})
export interface MeshEarnStatus extends Schema.Schema.Type<typeof MeshEarnStatus> {}

/** A point of the graph. */
export const MeshTopologyNode = record({
  ...text('id label'),
  ...maybe({
    ring: oneOf('idle working ok alert warn info current'),
    kind: oneOf('person agent thing'),
    ...text('group stateLabel'),
    /** Drawn without its label. */
    ...flag('quiet'),
  }),
  role: oneOf('hub desktop_host hosted_stoba swarm_category fleet'),
  ...flag('online'),
  ...maybe({
    ...text('hardware'),
    privacyTier: MeshPrivacyTier,
    ...text('region'),
    ...number('seededCount'),
    ...text('hostId'),
  }),
})
export interface MeshTopologyNode extends Schema.Schema.Type<typeof MeshTopologyNode> {}

/** A computer of the service that answers for others. */
const MeshHostedNode = record({
  ...text('stobaId label region hardware'),
  privacyTier: MeshPrivacyTier,
  status: oneOf('online degraded offline'),
  ...texts('models'),
})

const MeshSwarmCategory = record({
  ...text('id label'),
  ...number('modelsCount activeSeeders'),
  /** Its files can be checked block by block. */
  ...flag('verifiedBep52'),
})

const MeshSwarmModel = record({
  ...text('id name category btmh sizeLabel'),
  ...number('expectedBytes seeders'),
  /** By computers of the account. */
  ...flag('seeding'),
})

const MeshFleet = record({
  ...text('fleetId name'),
  mode: oneOf('private_lan paired_workstations hosted_mesh'),
  ...texts('hostIds'),
  ...number('onlineHosts totalHosts'),
  ...flag('airGapped'),
})

export const MeshTopology = record({
  ...text('accountId'),
  nodes: list(MeshTopologyNode),
  edges: list(record(text('from to'))),
  hosts: list(MeshHost),
  hostedStobas: list(MeshHostedNode),
  swarmCategories: list(MeshSwarmCategory),
  swarmModels: list(MeshSwarmModel),
  fleets: list(MeshFleet),
  ...number('updatedAtMs'),
})
export interface MeshTopology extends Schema.Schema.Type<typeof MeshTopology> {}

/** A model that is trained further. */
export const MeshForgeJob = record({
  ...text('jobId name baseModel'),
  mode: ForgeJobMode,
  status: ForgeJobStatus,
  ...number('trainedTokens epochs'),
  ...nullable(text('manifestName')),
  events: list(ForgeJobEvent),
  ...number('createdAtMs'),
})
export interface MeshForgeJob extends Schema.Schema.Type<typeof MeshForgeJob> {}

/** `prefix` is all that is shown of the key itself. */
export const MeshApiKey = record({
  ...text('keyId label prefix'),
  minTier: MeshPrivacyTier,
  ...nullable(number('lastUsedAtMs revokedAtMs')),
})
export interface MeshApiKey extends Schema.Schema.Type<typeof MeshApiKey> {}

/** `secret` is the key itself, which nobody tells again. */
export const NewMeshApiKey = record({ key: MeshApiKey, ...text('secret'), ...nullable(text('rotatedKeyId')) })

/** Money is in millionths of a US dollar. */
export const CreditLedgerEntry = record({
  ...text('entryId'),
  kind: oneOf('grant debit'),
  ...number('deltaMicros'),
  ...text('reason'),
  ...nullable(text('model')),
  ...number('inputTokens outputTokens createdAtMs'),
})
export interface CreditLedgerEntry extends Schema.Schema.Type<typeof CreditLedgerEntry> {}

const content = Schema.optional(record(maybe(nullable(text('content')))))

/** An answer of a model, or a piece of one. */
export const ChatCompletionChunk = record(
  maybe({
    ...text('model'),
    choices: list(record({ delta: content, message: content })),
    /** In place of a piece, when the model can't go on. */
    error: Schema.Unknown,
    /** Null in every piece but the last. */
    ...nullable({ usage: record(maybe(number('prompt_tokens completion_tokens'))) }),
  }),
)
export interface ChatCompletionChunk extends Schema.Schema.Type<typeof ChatCompletionChunk> {}
