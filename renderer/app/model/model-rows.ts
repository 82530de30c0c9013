/*
 * Turns the known models and what their servers have told into the rows of the model picker, and
 * answers what the chosen model is called and how much it can hold. `buildModelPickerRows` takes
 * the list from `buildModelList`, and `rowOf` hands each entry to the builder of its family, which
 * adds badges, notes and search words. Where a foreign model answers in the place of Qwen4, Ergo
 * or the agent, the row claims only what its server has told. All of this is worked out anew from
 * the sources on each call; only `modelPickerRows` remembers something, namely the rows it gave
 * last.
 */
import { same } from '#platform/page/same.ts'
import {
  hasAgentModel,
  type LocalModelDownloadView,
  type LocalModelSnapshot,
  type LocalModelVariantView,
  type ModelServerState,
} from '#shared/contracts/local-model.ts'
import type { ErgoStatus } from '#shared/contracts/status.ts'
import { cloudModelCatalog } from '#shared/models/cloud-models.ts'
import {
  isAgentTavikModelId,
  isErgoLocalModelId,
  isErgoRemoteModelId,
  isFireworksModelId,
  isQwen4ModelId,
  isSubqModelId,
  isZuzuravModelId,
} from '#shared/models/model-ids.ts'
import { type ModelPickerEntry, pickerModels } from '#shared/models/picker-models.ts'
import { formatBytes, hardwareSummaryText } from '../../base/format.ts'
import { isQwen4VisionReady } from '../../base/image-models.ts'
import type { ModelPickerOption } from '../../base/model-labels.ts'
import { modelDisplayName } from '../../base/model-names.ts'
import type { AppModel } from './app-model.ts'
import {
  activeQwen4Variant,
  activeZuzuravVariant,
  isAnsweredElsewhere,
  isOwnServer,
  type OtherModel,
  otherErgo,
  otherModel,
  standInOf,
} from './local-model.ts'
import { buildModelList, type ModelSources } from './model-list.ts'

export type RowSources = ModelSources & Pick<AppModel, 'availableModels' | 'authState'>

/** The models as the picker shows them: what each is, whether it can be used now, and if not, why. */
export function buildModelPickerRows(sources: RowSources): readonly ModelPickerOption[] {
  const { authState, localModel } = sources
  // `buildModelList` puts the agent into every list, so it is here that it is left out: someone
  // signed in sees it only when this machine has a model it can run on.
  const offersAgent = authState === 'local_only' || (localModel !== null && hasAgentModel(localModel))
  // The defaults stand before `...rowOf`, so whatever a row says itself wins, also a `false`.
  return buildModelList(sources.availableModels, sources)
    .filter(({ id }) => offersAgent || !isAgentTavikModelId(id))
    .map((entry) => ({
      supportsTools: true,
      supportsReasoning: true,
      disabled: false,
      contextTokens: contextTokensOf(entry, sources),
      ...rowOf(entry, sources),
    }))
}

/** The rows for one place that shows them. Those that look as before stay the same records, and so does the list. */
export function modelPickerRows(): (sources: RowSources) => readonly ModelPickerOption[] {
  // Belongs to one place. Two places with different sources that shared it would keep replacing
  // each other's rows, and a new function for each call would remember nothing.
  let last: readonly ModelPickerOption[] = []
  return (sources) => {
    const rows = buildModelPickerRows(sources).map((row) => {
      // Rows are matched by id, so one that has only moved keeps its record. The contents are
      // compared, since arrays such as `searchTokens` are made anew each time.
      const known = last.find(({ id }) => id === row.id)
      return known && same(known, row) ? known : row
    })
    // The length has to be compared too: if the last row of four goes away, the other three are
    // all found at their old index.
    if (rows.length !== last.length || rows.some((row, index) => row !== last[index])) last = rows
    return last
  }
}

type Row = ModelPickerOption

/**
 * The order matters only at the end: whatever belongs to none of the families above is a model of
 * this machine if its entry says `local`, and else a cloud model. An unknown id thus gets a cloud
 * row.
 */
function rowOf(entry: ModelPickerEntry, sources: RowSources): Row {
  const { id } = entry
  if (isAgentTavikModelId(id)) return agentTavikRow(entry, sources)
  if (isQwen4ModelId(id)) return qwen4Row(entry, sources)
  if (isSubqModelId(id)) return subqRow(entry, sources)
  if (isFireworksModelId(id)) return fireworksRow(entry, sources)
  if (isErgoLocalModelId(id)) return ergoLocalRow(entry)
  if (isErgoRemoteModelId(id)) return ergoRow(entry, sources)
  return entry.local === true || isZuzuravModelId(id) ? zuzuravRow(entry, sources) : cloudRow(entry)
}

/** What all rows of a kind have: the entry, with the usual limits where it tells none. */
const usual = (
  entry: ModelPickerEntry,
  { local, contextLimit, outputLimit }: Omit<ModelPickerEntry, 'id' | 'name'>,
) => ({
  ...entry,
  contextLimit: entry.contextLimit ?? contextLimit,
  outputLimit: entry.outputLimit ?? outputLimit,
  local,
  supported: true,
  supportsImages: false,
})

/**
 * An entry without limits borrows those of the first model in the catalog. A cloud model is always
 * shown as ready, whatever its entry says.
 */
const cloudRow = (entry: ModelPickerEntry): Row => ({
  ...usual(entry, { ...cloudModelCatalog[0], local: false }),
  providerId: 'google',
  providerName: 'Vantrel Cloud',
  ready: true,
  supportsImages: true,
  detailNote: 'Vantrel Cloud · USD credits',
})

type Chosen = ModelSources & Pick<AppModel, 'availableModels' | 'selectedModel'>

/** What the chosen model is called in a few words: another one may answer in the place of Qwen4, or of Ergo. */
export function chosenName({ availableModels, localModel, selectedModel }: Chosen): string {
  // Stays undefined unless the chosen model is the remote Ergo and is in the list. The name alone
  // decides whether that is a foreign model, so no status is needed.
  const name = availableModels.find(({ id }) => id === selectedModel && isErgoRemoteModelId(id))?.name
  const other = isQwen4ModelId(selectedModel) ? otherModel(localModel) : name && otherErgo(name, null)
  return other ? other.name : modelDisplayName(selectedModel)
}

/**
 * A chosen model that isn't in the list gets a bare entry without limits. What servers have told
 * of its family is still found through the id.
 */
const chosenEntry = ({ availableModels, selectedModel: id }: Chosen): ModelPickerEntry =>
  availableModels.find((entry) => entry.id === id) ?? { id, name: id }

/** How many tokens the chosen model can keep in mind, or probably can. */
export const chosenContextLimit = (model: Chosen): number | undefined => contextLimitOf(chosenEntry(model), model)

/** The same, unless nobody has told. */
export const chosenContextTokens = (model: Chosen): number | undefined => contextTokensOf(chosenEntry(model), model)

function contextLimitOf(entry: ModelPickerEntry, sources: ModelSources): number | undefined {
  const told = contextTokensOf(entry, sources)
  // What was told comes first. Only the agent goes on to a guess, as its own entry says little
  // about the model that answers for it.
  if (told || !isAgentTavikModelId(entry.id)) return told ?? entry.contextLimit
  const { ergoStatus, localModel } = sources
  // Ergo may have told a `maxCtx` but no `contextTokens`; then 400_000 of the former is the guess.
  // Otherwise what Qwen4 would have here is taken, and the entry's limit comes last.
  const guess = standInOf(sources) === 'ergo' ? ergoStatus?.maxCtx : localModel?.qwen4?.effectiveContextTokens
  return guess ?? entry.contextLimit
}

/** The agent has that of the model on which it runs. */
function contextTokensOf({ id, contextLimit }: ModelPickerEntry, sources: ModelSources): number | undefined {
  const { ergoStatus, fireworksStatus, localModel } = sources
  const isAgent = isAgentTavikModelId(id)
  // False for any model but the agent, so the comparisons below can't match for the others.
  const standIn = isAgent && standInOf(sources)
  if (standIn === 'fireworks') return fireworksStatus?.maxCtx
  if (standIn === 'subq') return pickerModels.subq.contextLimit
  if (standIn === 'ergo' || isErgoRemoteModelId(id)) return ergoStatus?.contextTokens ?? undefined
  // Past this line there are only Qwen4 itself and an agent that runs on it or on nothing yet.
  if (!isAgent && !isQwen4ModelId(id)) return contextLimit
  const qwen4 = localModel?.qwen4
  // When Qwen4 runs on another computer, the local figure says nothing about the agent.
  // `contextLimitOf` may still guess.
  if (!qwen4 || (isAgent && qwen4.isElsewhere)) return undefined
  // The program's own server holds what it is started with.
  return isOwnServer(qwen4.server) ? (qwen4.server.ctx ?? undefined) : qwen4.effectiveContextTokens
}

/** What may be said of a model that isn't one of the program's. */
const toldOf = ({ contextTokens, takesTools = false, takesPictures = false }: OtherModel) => ({
  contextLimit: contextTokens,
  supportsTools: takesTools,
  supportsReasoning: false,
  supportsImages: takesPictures,
})

/**
 * Keeps only the id of the entry, so that the choice goes on working, and drops its name and
 * limits, which describe the model whose place is taken.
 */
const rowOfOther = ({ id }: ModelPickerEntry, other: OtherModel) => ({
  id,
  name: other.name,
  ...(other.isOnServer
    ? { providerId: 'own-server', providerName: 'Your own server', local: false }
    : { providerId: 'quorlix', providerName: 'Local · Quorlix', local: true }),
  ...toldOf(other),
})

function agentTavikRow(entry: ModelPickerEntry, sources: RowSources): Row {
  const { localModel } = sources
  const qwen4 = localModel?.qwen4
  // Another computer is named before a server or key. If neither answers, this is false and the
  // note below names the engine and its price instead.
  const elsewhere = qwen4?.isElsewhere ? 'Another computer' : isAnsweredElsewhere(sources) && 'Your own server or key'
  const other = otherForAgent(sources)
  // A foreign model goes by its own name, even when the snapshot calls the place of Qwen4
  // installed.
  const engine = other?.name ?? (qwen4?.installed ? 'Quorlix Qwen4-35B-A3B' : 'Offline scaffold')
  // Later spreads win. `usual` fills in a limit only where `contextLimitOf` found none, and
  // `toldOf` then replaces limit, tools and images, even with undefined or false, when a foreign
  // model answers. Measurements are added only when the work is done by the program's own model
  // here, as they were taken from that one.
  return {
    ...usual({ ...entry, contextLimit: contextLimitOf(entry, sources) }, pickerModels.agentTavik),
    name: pickerModels.agentTavik.name,
    providerId: 'agent-tavik',
    providerName: 'Vantrel',
    ready: true,
    supportsImages: !qwen4?.installed || isQwen4VisionReady(localModel),
    detailNote: `Local-first coding agent · ${elsewhere || `${engine} ($0.00)`}`,
    ...(other ? toldOf(other) : !elsewhere && measured(localModel)),
    searchTokens: ['agent-tavik', 'agent tavik', 'tavik', 'qwen', 'qwen4', 'local', 'offline', 'vantrel', 'ping'],
  }
}

/** What answers for the agent, if that is none of the program's models. */
function otherForAgent({ availableModels, ...sources }: RowSources): OtherModel | null {
  const { ergoStatus, localModel } = sources
  const standIn = standInOf(sources)
  // When the host hasn't listed Ergo, its usual name is used, which stands for the program's own
  // model.
  const ergo = availableModels.find(({ id }) => isErgoRemoteModelId(id)) ?? pickerModels.ergo
  if (standIn === 'ergo') return otherErgo(ergo.name, ergoStatus)
  return standIn || localModel?.qwen4?.isElsewhere ? null : otherModel(localModel)
}

function qwen4Row(entry: ModelPickerEntry, { localModel }: RowSources): Row {
  const qwen4 = localModel?.qwen4
  const variant = localModel ? activeQwen4Variant(localModel) : undefined
  // What is said of Qwen4 itself goes before what is said of the hardware in general. Without a
  // snapshot nothing speaks against it.
  const supported = qwen4?.supported ?? localModel?.hardware.supported ?? true
  const installed = qwen4?.installed ?? entry.ready ?? false
  const canSee = isQwen4VisionReady(localModel)
  // The snapshot has a single download for both local families. This row takes it only if it is
  // one of Qwen4, and `zuzuravRow` takes it in the other case.
  const download = localModel && isOfQwen4(localModel.download) ? localModel.download : undefined
  const { server } = qwen4 ?? {}
  // A server of the person's own that neither answers nor starts. The badge then says offline,
  // where it would otherwise offer a download that doesn't help.
  const isAway = server && isOwnServer(server) && server.state !== 'ready' && server.state !== 'starting'
  // Holds for Qwen4 and for a foreign model in its place alike. Without a snapshot only the entry
  // can tell whether it is installed.
  const standing = {
    ready: installed && supported,
    supported,
    costBadge: '$0.00',
    ...(localModel
      ? installBadge({ supported, installed, download, server: server?.state, isAway })
      : installed
        ? readyBadge
        : { statusBadge: 'Not Installed', statusTone: 'neutral' as const }),
  }
  const other = otherModel(localModel)
  if (other) {
    // The address is shown only for a model on a server; without one, or with an empty one, the
    // note about the price stands in.
    const detailNote = (other.isOnServer && server?.baseUrl) || 'Local · Free ($0.00)'
    return { ...rowOfOther(entry, other), ...standing, detailNote }
  }
  return {
    ...usual(entry, pickerModels.qwen4),
    ...standing,
    providerId: 'quorlix',
    providerName: 'Local · Quorlix',
    supportsImages: canSee,
    detailNote: [
      memoryNote(variant),
      canSee ? 'Multimodal Vision + Tools' : 'Text + Tools (install Vision Encoder for images)',
      'Local · Free ($0.00)',
    ].join(' · '),
    ...measured(localModel),
    ...warnings(localModel),
    searchTokens: [
      ...['qwen', 'qwen4', '35b', 'a3b', 'moe', 'ple', 'qsa', 'quorlix', 'local', 'offline', 'free', '$0', '$0.00'],
      ...(variant ? [variant.id, variant.quantization] : []),
      ...(installed && qwen4?.mtp.active ? ['mtp', 'turbo'] : []),
      ...(canSee ? ['vision', 'mmproj', 'multimodal'] : []),
    ],
  }
}

function zuzuravRow(entry: ModelPickerEntry, { localModel }: RowSources): Row {
  const variant = localModel ? activeZuzuravVariant(localModel) : undefined
  const supported = localModel?.hardware.supported ?? true
  // An entry's `ready` counts only while no variant is known; a variant that says it isn't
  // installed is believed.
  const installed = variant?.installed ?? entry.ready ?? false
  // A download that names no variant is shown here, as `isOfQwen4` denies it.
  const download = localModel && !isOfQwen4(localModel.download) ? localModel.download : undefined
  // A size of 0 means that it isn't known and is left out of the note.
  const size = variant && variant.expectedBytes > 0 ? ` (${formatBytes(variant.expectedBytes)})` : ''
  return {
    ...usual(entry, pickerModels.zuzurav),
    providerId: 'quorlix',
    providerName: 'Local · Quorlix',
    ready: installed && supported,
    supported,
    costBadge: '$0.00',
    ...(localModel && installBadge({ supported, installed, download, server: localModel.server.state })),
    detailNote: `${variant ? variant.name + size : 'Local weights'} · Text-only`,
    ...hardwareSummary(localModel),
    searchTokens: [
      ...['zuzurav', 'quorlix', 'local', 'offline', 'free', '$0'],
      ...(variant ? [variant.id, variant.name] : []),
    ],
  }
}

function subqRow(entry: ModelPickerEntry, { subqStatus }: RowSources): Row {
  // A key is enough to count as ready here. The badge tells more: connected if the service
  // answers, an error or offline once a check has failed, and that the key is set as long as no
  // check has been made.
  const configured = subqStatus?.configured ?? entry.ready ?? false
  return {
    ...usual(entry, pickerModels.subq),
    providerId: 'subq',
    providerName: 'SubQ',
    ready: configured,
    costBadge: 'BYOK',
    ...(subqStatus?.reachable
      ? connectedBadge
      : configured
        ? (failedBadge(subqStatus) ?? { statusBadge: 'API Key Set', statusTone: 'info' })
        : { statusBadge: 'Add API Key', statusTone: 'warning' }),
    supportsImages: true,
    detailNote: '4M context · SubQ API (BYOK)',
    searchTokens: ['subq', 'savant', '4m', 'byok', 'openai-compatible'],
  }
}

function fireworksRow(entry: ModelPickerEntry, { fireworksStatus }: RowSources): Row {
  // Unlike with SubQ, a key alone doesn't make this row ready: the service must have answered.
  // Until the first check is done the badge says so.
  const reachable = fireworksStatus?.reachable ?? entry.ready ?? false
  const hasKey = Boolean(fireworksStatus?.hasApiKey || fireworksStatus?.configured)
  return {
    ...usual(entry, pickerModels.fireworks),
    providerId: 'fireworks',
    providerName: 'Fireworks AI',
    ready: reachable,
    costBadge: 'BYOK',
    ...(reachable
      ? connectedBadge
      : hasKey
        ? (failedBadge(fireworksStatus) ?? checkingBadge)
        : { statusBadge: 'Add API key', statusTone: 'info' }),
    supportsImages: true,
    detailNote: `DeepSeek V4.1 Flash Ultra-fast · ${hasKey ? 'Fireworks API · BYOK' : 'Add Fireworks API key in Settings'}`,
    searchTokens: [
      ...['fireworks', 'deepseek', 'v4.1', 'v4p1', 'flash', '1017', 'ultrafast', 'ultra-fast', 'byok', 'fast'],
    ],
  }
}

function ergoLocalRow(entry: ModelPickerEntry): Row {
  // There is no status for this one, so the entry is all there is to go by; if it says nothing,
  // the model counts as not installed.
  const ready = entry.ready ?? false
  return {
    ...usual(entry, pickerModels.ergoLocal),
    providerId: 'quorlix',
    providerName: 'Local · Quorlix',
    ready,
    costBadge: '$0.00',
    ...(ready
      ? { statusBadge: 'Metal 4 · DUzeze', statusTone: 'success' }
      : { statusBadge: 'Not Installed', statusTone: 'neutral' }),
    detailNote: ready ? '155B-A36B Sub-MoE · Offline' : 'Place Ergo-E32-Maya-S in ~/.vantrel/models/ergo-e32-maya-s',
    searchTokens: ['ergo', 'e32', 'maya', 'small', 'local', 'offline', 'metal', 'quorlix', 'duzeze', 'qpack'],
  }
}

function ergoRow(entry: ModelPickerEntry, { ergoStatus }: RowSources): Row {
  const reachable = ergoStatus?.reachable ?? entry.ready ?? false
  // Zero GPUs are treated like an unknown number, so the badge never reads `0× GPU`.
  const gpus = ergoStatus?.gpus ? `${ergoStatus.gpus}× GPU` : 'Quorlix'
  const address = ergoStatus?.url || 'Connect Quorlix Ergo server in Settings'
  // Shared by the program's own Ergo and by a foreign model on that server. Which model answers
  // changes nothing about address, key and connection.
  const standing = {
    ready: reachable,
    costBadge: ergoStatus?.hasApiKey ? 'BYOK' : '$0.00',
    ...(reachable
      ? connectedBadge
      : ergoStatus?.configured
        ? (failedBadge(ergoStatus) ?? checkingBadge)
        : { statusBadge: 'Configure URL', statusTone: 'info' as const }),
  }
  const other = otherErgo(entry.name, ergoStatus)
  if (other) return { ...rowOfOther(entry, other), ...standing, detailNote: address }
  // The badge is replaced after `standing` and only when the server answers, so the tone of
  // `connectedBadge` stays and a failure keeps its own words.
  return {
    ...usual(entry, pickerModels.ergo),
    ...standing,
    ...(reachable && { statusBadge: `Connected · ${gpus}` }),
    providerId: 'ergo',
    providerName: 'Quorlix · Zozi 1.1R',
    detailNote: `1.1T MoE · DUzeze · ${address}`,
    searchTokens: ['ergo', 'amazon', '1.1t', 'quorlix', 'duzeze', 'moe', 'a100', 'tpu'],
  }
}

type Badge = Pick<Row, 'statusBadge' | 'statusTone'>

const connectedBadge: Badge = { statusBadge: 'Connected', statusTone: 'success' }
const readyBadge: Badge = { statusBadge: 'Ready', statusTone: 'success' }
const checkingBadge: Badge = { statusBadge: 'Checking', statusTone: 'warning' }
const offlineBadge: Badge = { statusBadge: 'Offline', statusTone: 'warning' }

/** Why a service doesn't answer, once it was asked. */
function failedBadge(status: Pick<ErgoStatus, 'checkedAtMs' | 'refusesKey'> | null): Badge | undefined {
  // A refused key is named first, since such a service has been checked as well and would
  // otherwise pass for offline. Before any check there is no badge, and the caller puts its own
  // there.
  if (status?.refusesKey) return { statusBadge: 'Auth error', statusTone: 'warning' }
  return status?.checkedAtMs ? offlineBadge : undefined
}

/** How far a model is on its way to this machine. */
function installBadge(of: {
  supported: boolean
  installed: boolean
  /**
   * Only a download of the row's own family; the caller has sorted out the other one.
   */
  download: LocalModelDownloadView | undefined
  server: ModelServerState | undefined
  /** A server of the person's own should answer. */
  isAway?: boolean
}): Badge {
  const { download, server } = of
  // Comes before the hardware and the installation, since a server of the person's own needs
  // neither on this machine.
  if (of.isAway) return offlineBadge
  if (!of.supported) return { statusBadge: 'Unsupported', statusTone: 'warning' }
  // A download under way hides the state of the server. Any other phase, or no download, falls
  // through to it.
  switch (download?.phase) {
    case 'downloading':
      return { statusBadge: `Downloading ${Math.round(download.pct)}%`, statusTone: 'info' }
    case 'verifying':
      return { statusBadge: `Verifying ${Math.round(download.verifyPct)}%`, statusTone: 'info' }
    case 'paused':
      return { statusBadge: 'Paused', statusTone: 'warning' }
  }
  if (server === 'starting') return { statusBadge: 'Starting', statusTone: 'info' }
  if (server === 'ready') return { statusBadge: 'Running', statusTone: 'success' }
  // Where nothing is installed, a failed start isn't worth telling, and the row offers the
  // download instead.
  if (server === 'failed' && of.installed) return { statusBadge: 'Could not start', statusTone: 'warning' }
  return of.installed ? readyBadge : { statusBadge: 'Download', statusTone: 'info' }
}

/**
 * The comparison makes a missing `variantId` false instead of undefined.
 */
const isOfQwen4 = ({ variantId }: LocalModelDownloadView) => variantId?.startsWith('qwen4-') === true

/**
 * Before the hardware was probed this is no record, and spreading it adds nothing to the row.
 */
const hardwareSummary = (localModel: LocalModelSnapshot | null) =>
  localModel?.hardware.probed && { hardwareSummary: hardwareSummaryText(localModel.hardware) }

/** What was found out about Qwen4 on this machine. A server that answers needs nothing of its hardware. */
function measured(localModel: LocalModelSnapshot | null) {
  // A server that is ready although the hardware isn't supported can't depend on that hardware, so
  // its summary would mislead.
  const isServed = localModel?.qwen4?.server.state === 'ready' && !localModel.hardware.supported
  const { measuredTokPerSec, verifiedTools, verifiedVision } = (localModel && activeQwen4Variant(localModel)) ?? {}
  return { ...(!isServed && hardwareSummary(localModel)), measuredTokPerSec, verifiedTools, verifiedVision }
}

function warnings(localModel: LocalModelSnapshot | null) {
  const { hardware, bootstrap } = localModel ?? {}
  const isBusy = hardware?.temporarilyBlocked || hardware?.verdict === 'LM_HW_VRAM_CONTENTION'
  // `idle` and `ready` are the two phases in which there is nothing to wait for, so a leftover
  // text isn't shown then.
  const isUnderWay = bootstrap && bootstrap.phase !== 'idle' && bootstrap.phase !== 'ready'
  return {
    ...(isUnderWay && bootstrap.statusText && { bootstrapStatusText: bootstrap.statusText }),
    ...(isBusy && {
      contentionWarningText: hardware?.reason || 'GPU VRAM temporarily occupied by another process',
    }),
  }
}

function memoryNote({ gpuResidentBytes, pleMmapBytes }: Partial<LocalModelVariantView> = {}): string {
  // Both sizes are needed for the note; if either is missing or 0, the general description of the
  // model is shown.
  if (!gpuResidentBytes || !pleMmapBytes) return '35B-A3B MoE + QSA + PLE'
  // Counts in units of 2^30 bytes and rounds, so 20e9 bytes become 19. Anything smaller than one
  // unit is shown as 1 rather than 0.
  const gib = (bytes: number) => Math.max(1, Math.round(bytes / 2 ** 30))
  return `~${gib(gpuResidentBytes)} GB GPU + ${gib(pleMmapBytes)} GB disk-mapped n-gram table`
}
