/*
 * Turns accounts, connected agents and ready-made models into one flat list of options for the
 * composer. Ready-made models are taken as they are and only get agents appended; otherwise rows
 * are built from the accounts, and with no source at all the built-in managed models are returned.
 * Accounts and agents go through the same steps: drop the unusable, sort, remove duplicate ids,
 * map to options. Since the sort comes before the removal, the best entry of each id survives.
 * Rows built from accounts are finally enabled or disabled by model id alone.
 */
import { isAgentTavikModelId } from '#shared/models/model-ids.ts'
import { builtinModelCatalog } from '../../cloud/records/builtin-models.ts'
import {
  MANAGED_PROVIDER_ACCOUNT_ID,
  type ProviderAccount,
  type ProviderKind,
  type ProviderModelInfo,
  providerHarness,
  providerLabel,
} from '../../cloud/records/provider-accounts.ts'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import type { ComposerModelOption, ComposerRuntime, ModelSources } from './model-option.ts'

/** The models to choose from; there is always one. */
export function resolveComposerModels({
  models = [],
  providerAccounts = [],
  runtimes = [],
}: ModelSources): readonly ComposerModelOption[] {
  // Given models win over `providerAccounts`, which is not read here. Their account ids still
  // count as known, so that a native agent of the same account isn't listed a second time.
  if (models.length > 0) {
    const known = new Set(models.map(({ providerAccountId }) => providerAccountId))
    return [...models, ...buildRuntimeModelOptions(runtimes, known)]
  }
  const hasSources = providerAccounts.length + runtimes.length > 0
  return hasSources ? buildProviderModelOptions(providerAccounts, runtimes) : defaultManagedModelOptions
}

/**
 * Shared by the built-in rows, which have no account record to take these fields from.
 */
const managed = {
  providerAccountId: MANAGED_PROVIDER_ACCOUNT_ID,
  providerKind: 'vantrel',
  authKind: 'managed_credits',
  executionScope: 'cloud_and_local',
  status: 'connected',
  harness: providerHarness.vantrel,
} as const

/** What the service itself provides, for people without an account elsewhere. */
export const defaultManagedModelOptions: readonly ComposerModelOption[] = builtinModelCatalog.vantrel.map(
  ({ id, label, supportsEffort }) => ({
    id,
    label,
    supportsEffort,
    ...managed,
    ...(isAgentTavikModelId(id)
      ? { provider: 'Vantrel', providerIcon: 'vantrel', badge: 'Default' }
      : { provider: providerLabel.vantrel, providerIcon: 'sparkles', disabled: true }),
  }),
)

const providerIcons: Readonly<Record<ProviderKind, IconName>> = {
  anthropic: 'bot',
  openai: 'terminal',
  google: 'brain',
  vantrel: 'sparkles',
}

/** The models of accounts and connected agents. Only Agent Tavik can be chosen: it passes work on to the others. */
export function buildProviderModelOptions(
  accounts: readonly ProviderAccount[],
  runtimes: readonly ComposerRuntime[],
): readonly ComposerModelOption[] {
  // `toSorted` copies, so the caller's array keeps its order. Of two records with one id, a
  // connected one ranks 1 and one in error ranks 2, so the connected one is kept.
  const usable = accounts
    .filter(({ status }) => status !== 'disconnected')
    .toSorted((a, b) => rankOf(a) - rankOf(b) || a.label.localeCompare(b.label))
    .filter(isFirst(({ providerAccountId }) => providerAccountId))
  const own = usable.flatMap((account) => modelsOf(account).map((model) => optionOf(account, model)))
  // A managed account already brings the service's models, and rank 0 puts them first. Without one
  // the default rows take that place.
  const hasManaged = usable.some(isManaged)
  // The managed account counts as known even when it isn't among the accounts, because its rows
  // are listed either way.
  const known = usable.map(({ providerAccountId }) => providerAccountId)
  const rows = [
    ...(hasManaged ? own : [...defaultManagedModelOptions, ...own]),
    ...buildRuntimeModelOptions(runtimes, new Set([...known, MANAGED_PROVIDER_ACCOUNT_ID])),
  ]
  // An account's own `availableModels` may lack Agent Tavik. The first default row then goes in
  // front; the `!` relies on the built-in catalog not being empty.
  const complete = rows.some(({ id }) => isAgentTavikModelId(id)) ? rows : [defaultManagedModelOptions[0]!, ...rows]
  // Overwrites whatever `disabled` a row came with, so this has to stay the last step.
  return complete.map((row) =>
    isAgentTavikModelId(row.id)
      ? { ...row, disabled: false }
      : { ...row, disabled: true, disabledReason: 'Agent Tavik only' },
  )
}

const isManaged = ({ provider, providerAccountId }: ProviderAccount) =>
  provider === 'vantrel' || providerAccountId === MANAGED_PROVIDER_ACCOUNT_ID

/**
 * Lower comes first: managed 0, connected 1, the rest 2. Equal ranks are ordered by label.
 */
const rankOf = (account: ProviderAccount) => {
  if (isManaged(account)) return 0
  return account.status === 'connected' ? 1 : 2
}

/**
 * An empty list means that the account names no models itself, and the built-in catalog of its
 * provider stands in.
 */
const modelsOf = ({ availableModels, provider }: ProviderAccount) =>
  availableModels.length > 0 ? availableModels : builtinModelCatalog[provider]

function optionOf(account: ProviderAccount, { id, label, supportsEffort }: ProviderModelInfo): ComposerModelOption {
  const { authKind, desktopHostLabel, executionScope, hostOnline, provider: kind, providerAccountId, status } = account
  const badge = badgeOf(account)
  // Optional fields are left out rather than set to undefined. `hostOnline` is compared with
  // undefined because false has to get through: it says that the host is offline.
  return {
    id,
    label,
    supportsEffort,
    providerAccountId,
    providerKind: kind,
    authKind,
    executionScope,
    status,
    provider: kind === 'vantrel' ? providerLabel.vantrel : account.label.trim() || providerLabel[kind],
    providerIcon: providerIcons[kind],
    harness: providerHarness[kind],
    ...(badge && { badge }),
    ...(desktopHostLabel && { desktopHostLabel }),
    ...(hostOnline !== undefined && { hostOnline }),
  }
}

const accountBadges: Partial<Record<ProviderAccount['status'], string>> = {
  needs_reauth: 'Reconnect',
  rate_limited: 'Rate limited',
  error: 'Error',
}

/**
 * A status with a badge of its own beats the place: a local account that needs signing in says
 * 'Reconnect', not 'Local'. An unknown `hostOnline` counts as online.
 */
function badgeOf({ executionScope, hostOnline, status }: ProviderAccount): string | undefined {
  const isLocal = executionScope === 'local_only'
  return accountBadges[status] ?? (isLocal ? (hostOnline === false ? 'Local · offline' : 'Local') : undefined)
}

/**
 * The Record demands an icon for each kind, so a new kind fails the type check until it is added
 * here.
 */
const runtimeIcons: Readonly<Record<ComposerRuntime['kind'], IconName>> = {
  remote_api: 'cloud',
  remote_ws: 'cloud',
  acp_remote: 'cloud',
  a2a: 'cloud',
  openai_compat: 'zap',
  acp_registry: 'bot',
  acp_local: 'bot',
  native: 'sparkles',
}
/**
 * Holds statuses and host scopes in one table. 'connected' has no entry, which lets the lookup go
 * on to the scope.
 */
const runtimeBadges: Partial<Record<ComposerRuntime['status'] | ComposerRuntime['hostScope'], string>> = {
  auth_required: 'Auth required',
  offline: 'Offline',
  degraded: 'Degraded',
  desktop: 'Local',
  remote: 'Remote',
}

/** Without those that stand for an account whose models are listed anyway. */
export function buildRuntimeModelOptions(
  runtimes: readonly ComposerRuntime[],
  knownAccounts: ReadonlySet<string | undefined>,
): readonly ComposerModelOption[] {
  // A native agent is hidden if its id starts with 'native:' or its account is known. One with an
  // unlisted account stays, as nothing else would show it.
  const isOffered = ({ kind, providerAccountId, runtimeId, status }: ComposerRuntime) =>
    status !== 'disabled' &&
    !(
      kind === 'native' &&
      (runtimeId.startsWith('native:') || (providerAccountId && knownAccounts.has(providerAccountId)))
    )
  const isDown = ({ status }: ComposerRuntime) => Number(status !== 'connected')
  // Duplicates go after sorting here too: of two agents with one id, the connected one is kept,
  // then the one whose name sorts first.
  return runtimes
    .filter(isOffered)
    .toSorted((a, b) => isDown(a) - isDown(b) || a.displayName.localeCompare(b.displayName))
    .filter(isFirst(({ runtimeId }) => runtimeId))
    .map(runtimeOptionOf)
}

/** Leaves out what has the id of one before it. */
const isFirst =
  <Item>(idOf: (item: Item) => string) =>
  (item: Item, index: number, all: readonly Item[]) =>
    all.findIndex((other) => idOf(other) === idOf(item)) === index

/**
 * The id is the first of model, registry id and runtime id that isn't blank, so two agents may
 * share it; `runtimeId` tells them apart. A degraded agent counts as 'connected' and shows its
 * state only by the badge.
 */
function runtimeOptionOf(runtime: ComposerRuntime): ComposerModelOption {
  const { desktopHostId, desktopHostLabel, displayName, hostScope, kind, providerAccountId, runtimeId, status } =
    runtime
  const badge = runtimeBadges[status] ?? runtimeBadges[hostScope]
  return {
    id: runtime.model?.trim() || runtime.registryAgentId?.trim() || runtimeId,
    label: displayName,
    provider: 'Connected Runtimes',
    providerIcon: runtimeIcons[kind],
    runtimeId,
    runtimeKind: kind,
    runtimeLabel: displayName,
    hostScope,
    status: status === 'auth_required' ? 'needs_reauth' : status === 'offline' ? 'error' : 'connected',
    executionScope: hostScope === 'desktop' ? 'local_only' : 'cloud_and_local',
    hostOnline: status !== 'offline',
    supportsEffort: runtime.supportsEffort ?? false,
    ...(badge && { badge }),
    ...(providerAccountId && { providerAccountId }),
    ...(desktopHostId && { desktopHostId }),
    ...(desktopHostLabel && { desktopHostLabel }),
  }
}
