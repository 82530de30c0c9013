import { same } from '#platform/page/same.ts'
import {
  hasAgentModel,
  type LocalModelDownloadView,
  type LocalModelSnapshot,
  type LocalModelVariantView,
  type ModelServerState,
} from '#shared/contracts/local-model.ts'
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
import { activeQwen4Variant, activeZuzuravVariant, isAnsweredElsewhere, localVariantInQuestion } from './local-model.ts'
import { buildModelList, type ModelSources } from './model-list.ts'

export type RowSources = ModelSources & Pick<AppModel, 'availableModels' | 'authState'>

/** The models as the picker shows them: what each is, whether it can be used now, and if not, why. */
export function buildModelPickerRows(sources: RowSources): readonly ModelPickerOption[] {
  const { authState, localModel } = sources
  const offersAgent = authState === 'local_only' || (localModel !== null && hasAgentModel(localModel))
  return buildModelList(sources.availableModels, sources)
    .filter(({ id }) => offersAgent || !isAgentTavikModelId(id))
    .map((entry) => ({ supportsTools: true, supportsReasoning: true, disabled: false, ...rowOf(entry, sources) }))
}

/** The rows for one place that shows them. Those that look as before stay the same records, and so does the list. */
export function modelPickerRows(): (sources: RowSources) => readonly ModelPickerOption[] {
  let last: readonly ModelPickerOption[] = []
  return (sources) => {
    const rows = buildModelPickerRows(sources).map((row) => {
      const known = last.find(({ id }) => id === row.id)
      return known && same(known, row) ? known : row
    })
    if (rows.length !== last.length || rows.some((row, index) => row !== last[index])) last = rows
    return last
  }
}

type Row = ModelPickerOption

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

const cloudRow = (entry: ModelPickerEntry): Row => ({
  ...usual(entry, { ...cloudModelCatalog[0], local: false }),
  providerId: 'google',
  providerName: 'Vantrel Cloud',
  ready: true,
  supportsImages: true,
  detailNote: 'Vantrel Cloud · USD credits',
})

/** What the chosen model is called in a few words. A server of another make answers with its own in the place of Ergo. */
export function chosenName({
  availableModels,
  selectedModel,
}: Pick<AppModel, 'availableModels' | 'selectedModel'>): string {
  const name = availableModels.find(({ id }) => id === selectedModel && isErgoRemoteModelId(id))?.name
  return name && name !== pickerModels.ergo.name ? name : modelDisplayName(selectedModel)
}

/** How many tokens the chosen model can keep in mind, as far as that is known. */
export function chosenContextLimit(
  model: ModelSources & Pick<AppModel, 'availableModels' | 'selectedModel'>,
): number | undefined {
  const { availableModels, selectedModel } = model
  const entry = availableModels.find(({ id }) => id === selectedModel)
  return isAgentTavikModelId(selectedModel) ? agentContextLimit(model, entry) : entry?.contextLimit
}

/** The agent has that of the model on which it runs. Without one here, that is the first of these which the host can ask. */
function agentContextLimit(sources: ModelSources, entry: ModelPickerEntry | undefined): number | undefined {
  const { ergoStatus, fireworksStatus, localModel, subqStatus } = sources
  const { installed, server } = localVariantInQuestion(localModel, '')
  const local = localModel?.qwen4?.effectiveContextTokens ?? entry?.contextLimit
  if (installed || server === 'ready' || localModel?.qwen4?.isElsewhere) return local
  if (fireworksStatus?.reachable) return fireworksStatus.maxCtx
  if (subqStatus?.reachable) return pickerModels.subq.contextLimit
  return ergoStatus?.maxCtx ?? local
}

function agentTavikRow(entry: ModelPickerEntry, sources: RowSources): Row {
  const { localModel } = sources
  const qwen4 = localModel?.qwen4
  const elsewhere = qwen4?.isElsewhere ? 'Another computer' : isAnsweredElsewhere(sources) && 'Your own server or key'
  const ownName = qwen4?.modelName === pickerModels.qwen4.name ? undefined : qwen4?.modelName
  const engine = qwen4?.installed ? (ownName ?? 'Quorlix Qwen4-35B-A3B') : 'Offline scaffold'
  return {
    ...usual({ ...entry, contextLimit: agentContextLimit(sources, entry) }, pickerModels.agentTavik),
    name: pickerModels.agentTavik.name,
    providerId: 'agent-tavik',
    providerName: 'Vantrel',
    ready: true,
    supportsImages: !qwen4?.installed || isQwen4VisionReady(localModel),
    detailNote: `Local-first coding agent · ${elsewhere || `${engine} ($0.00)`}`,
    ...(!elsewhere && measured(localModel)),
    searchTokens: ['agent-tavik', 'agent tavik', 'tavik', 'qwen', 'qwen4', 'local', 'offline', 'vantrel', 'ping'],
  }
}

function qwen4Row(entry: ModelPickerEntry, { localModel }: RowSources): Row {
  const qwen4 = localModel?.qwen4
  const variant = localModel ? activeQwen4Variant(localModel) : undefined
  const supported = qwen4?.supported ?? localModel?.hardware.supported ?? true
  const installed = qwen4?.installed ?? entry.ready ?? false
  const canSee = isQwen4VisionReady(localModel)
  const download = localModel && isOfQwen4(localModel.download) ? localModel.download : undefined
  return {
    ...usual(entry, pickerModels.qwen4),
    ...(qwen4?.installed && { name: qwen4.modelName }),
    providerId: 'quorlix',
    providerName: 'Local · Quorlix',
    ready: installed && supported,
    supported,
    costBadge: '$0.00',
    ...(localModel
      ? installBadge({ supported, installed, download, server: qwen4?.server.state })
      : installed
        ? readyBadge
        : { statusBadge: 'Not Installed', statusTone: 'neutral' }),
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
  const installed = variant?.installed ?? entry.ready ?? false
  const download = localModel && !isOfQwen4(localModel.download) ? localModel.download : undefined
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
        ? { statusBadge: 'API Key Set', statusTone: 'info' }
        : { statusBadge: 'Add API Key', statusTone: 'warning' }),
    supportsImages: true,
    detailNote: '4M context · SubQ API (BYOK)',
    searchTokens: ['subq', 'savant', '4m', 'byok', 'openai-compatible'],
  }
}

function fireworksRow(entry: ModelPickerEntry, { fireworksStatus }: RowSources): Row {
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
        ? { statusBadge: fireworksStatus?.error ? 'Auth error' : 'Checking', statusTone: 'warning' }
        : { statusBadge: 'Add API key', statusTone: 'info' }),
    supportsImages: true,
    detailNote: `DeepSeek V4.1 Flash Ultra-fast · ${hasKey ? 'Fireworks API · BYOK' : 'Add Fireworks API key in Settings'}`,
    searchTokens: [
      ...['fireworks', 'deepseek', 'v4.1', 'v4p1', 'flash', '1017', 'ultrafast', 'ultra-fast', 'byok', 'fast'],
    ],
  }
}

function ergoLocalRow(entry: ModelPickerEntry): Row {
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
  const gpus = ergoStatus?.gpus ? `${ergoStatus.gpus}× GPU` : 'Quorlix'
  // On a server of another make, another model answers.
  const isErgo = entry.name === pickerModels.ergo.name
  return {
    ...usual(entry, pickerModels.ergo),
    providerId: 'quorlix',
    providerName: isErgo ? 'Quorlix · Zozi 1.1R' : 'Your own server',
    ready: reachable,
    costBadge: '$0.00',
    ...(reachable
      ? { statusBadge: isErgo ? `Connected · ${gpus}` : 'Connected', statusTone: 'success' }
      : ergoStatus?.configured
        ? { statusBadge: 'Offline', statusTone: 'warning' }
        : { statusBadge: 'Configure URL', statusTone: 'info' }),
    detailNote: `${isErgo ? '1.1T MoE · DUzeze · ' : ''}${ergoStatus?.url || 'Connect Quorlix Ergo server in Settings'}`,
    searchTokens: ['ergo', 'amazon', '1.1t', 'quorlix', 'duzeze', 'moe', 'a100', 'tpu'],
  }
}

type Badge = Pick<Row, 'statusBadge' | 'statusTone'>

const connectedBadge: Badge = { statusBadge: 'Connected', statusTone: 'success' }
const readyBadge: Badge = { statusBadge: 'Ready', statusTone: 'success' }

/** How far a model is on its way to this machine. */
function installBadge(of: {
  supported: boolean
  installed: boolean
  download: LocalModelDownloadView | undefined
  server: ModelServerState | undefined
}): Badge {
  const { download, server } = of
  if (!of.supported) return { statusBadge: 'Unsupported', statusTone: 'warning' }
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
  return of.installed ? readyBadge : { statusBadge: 'Download', statusTone: 'info' }
}

const isOfQwen4 = ({ variantId }: LocalModelDownloadView) => variantId?.startsWith('qwen4-') === true

const hardwareSummary = (localModel: LocalModelSnapshot | null) =>
  localModel?.hardware.probed && { hardwareSummary: hardwareSummaryText(localModel.hardware) }

/** What was found out about Qwen4 on this machine. A server that answers needs nothing of its hardware. */
function measured(localModel: LocalModelSnapshot | null) {
  const isServed = localModel?.qwen4?.server.state === 'ready' && !localModel.hardware.supported
  const { measuredTokPerSec, verifiedTools, verifiedVision } = (localModel && activeQwen4Variant(localModel)) ?? {}
  return { ...(!isServed && hardwareSummary(localModel)), measuredTokPerSec, verifiedTools, verifiedVision }
}

function warnings(localModel: LocalModelSnapshot | null) {
  const { hardware, bootstrap } = localModel ?? {}
  const isBusy = hardware?.temporarilyBlocked || hardware?.verdict === 'LM_HW_VRAM_CONTENTION'
  const isUnderWay = bootstrap && bootstrap.phase !== 'idle' && bootstrap.phase !== 'ready'
  return {
    ...(isUnderWay && bootstrap.statusText && { bootstrapStatusText: bootstrap.statusText }),
    ...(isBusy && {
      contentionWarningText: hardware?.reason || 'GPU VRAM temporarily occupied by another process',
    }),
  }
}

function memoryNote({ gpuResidentBytes, pleMmapBytes }: Partial<LocalModelVariantView> = {}): string {
  if (!gpuResidentBytes || !pleMmapBytes) return '35B-A3B MoE + QSA + PLE'
  const gib = (bytes: number) => Math.max(1, Math.round(bytes / 2 ** 30))
  return `~${gib(gpuResidentBytes)} GB GPU + ${gib(pleMmapBytes)} GB disk-mapped n-gram table`
}
