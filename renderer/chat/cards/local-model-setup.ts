import type { LocalModelSnapshot, LocalModelVariantView } from '#shared/contracts/local-model.ts'
import { isAgentTavikModelId, isQwen4ModelId, isZuzuravModelId } from '#shared/models/model-ids.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { hasOwnService, localVariantInQuestion, ownServerOf } from '../../app/model/local-model.ts'
import { formatBytes } from '../../base/format.ts'
import { type LocalModelTransfer, transferOf } from './local-model-progress.tsx'

/** How the way to a model on this machine stands. */
export interface LocalModelSetup {
  readonly phase: 'probing' | 'unsupported' | 'ready_to_import' | 'ready_to_download' | LocalModelTransfer['phase']
  readonly variant: LocalModelVariantView | undefined
  /** The variants of the same model. */
  readonly variants: readonly LocalModelVariantView[]
  readonly transfer: LocalModelTransfer | null
  readonly error: string | null
  readonly needsToken: boolean
  /** A file that belongs to the model is on its way; only one is at a time. */
  readonly companionBusy: boolean
  readonly canDownload: boolean
}

type Sources = Pick<AppModel, 'selectedModel' | 'localModelActionBusy' | 'localModelError'>

export function localModelSetup(snapshot: LocalModelSnapshot, model: Sources): LocalModelSetup {
  const { download, duzeze, hardware, hfTokenConfigured } = snapshot
  const { variant: chosen, installed, supported } = localVariantInQuestion(snapshot, model.selectedModel)
  const variants = snapshot.variants.filter(({ modelFamily }) => modelFamily === chosen?.modelFamily)
  // An import turns into a variant of its own.
  const variant = variants.find((known) => transferOf(snapshot, known)) ?? chosen
  const transfer = transferOf(snapshot, variant)
  const needsToken = variant?.requiresHFToken === true && !hfTokenConfigured && !installed
  const companionBusy = isMoving(duzeze.state) || (download.variantId === 'duzeze-mtp' && isMoving(download.phase))
  return {
    variant,
    variants,
    transfer,
    needsToken,
    companionBusy,
    phase: transfer?.phase ?? (hardware.probed ? nextPhase(snapshot, variant) : 'probing'),
    error: model.localModelError ?? variant?.error ?? null,
    canDownload:
      supported && variant?.isCustom === false && !needsToken && !companionBusy && !model.localModelActionBusy,
  }
}

function nextPhase(snapshot: LocalModelSnapshot, variant: LocalModelVariantView | undefined) {
  if (variant?.isCustom) return 'ready_to_import'
  if (snapshot.hardware.supported) return 'ready_to_download'
  return runsAnyModel(snapshot, variant) ? 'ready_to_import' : 'unsupported'
}

/** Its server takes every model that chats, and does without a GPU. */
export const runsAnyModel = ({ qwen4 }: LocalModelSnapshot, variant: LocalModelVariantView | undefined): boolean =>
  variant?.modelFamily === 'qwen4-35b-a3b' && qwen4?.binaryAvailable === true

const isMoving = (state: string) => state === 'downloading' || state === 'verifying'

/** Whether the program brings models to this machine itself. What does it also tells of sharing them. */
export const canFetchModels = (snapshot: LocalModelSnapshot | null): boolean => snapshot?.swarmSeeding !== undefined

/** How any model gets here. The folder's name looks as if it had to be that one, so it is told only where nothing else helps. */
export const wayOfModelFile = (snapshot: LocalModelSnapshot): string =>
  canFetchModels(snapshot) ? 'Import a GGUF file' : `Put a GGUF file into ${snapshot.modelsRootDir}/qwen4-35b-a3b`

/** The chosen model runs on this machine. */
export const isOwnModel = (id: string): boolean => isAgentTavikModelId(id) || isQwen4ModelId(id) || isZuzuravModelId(id)

/**
 * Whether the person can get the model that is to answer, and first has to. A server that is ready needs no files of ours: it may
 * be one that the person runs.
 */
export function needsLocalModel(model: AppModel): boolean {
  const { authState, localModel, selectedModel } = model
  if (!localModel || !canFetchModels(localModel)) return false
  if (authState !== 'local_only' || !isOwnModel(selectedModel) || hasStandIn(model)) return false
  const { installed, server, variant } = localVariantInQuestion(localModel, selectedModel)
  return !installed && server !== 'ready' && !ownServerOf(localModel, variant)
}

/** Without a model here, something else would answer. */
export const hasStandIn = (model: AppModel): boolean =>
  isAgentTavikModelId(model.selectedModel) && (model.localModel?.qwen4?.isElsewhere === true || hasOwnService(model))

/** Nobody has looked yet whether the model that is to answer is on this machine. */
export const isModelUnknown = ({ authState, localModel, selectedModel }: AppModel): boolean =>
  !localModel && authState === 'local_only' && isOwnModel(selectedModel)

/** Nothing here can answer, and the program can't fetch what does: the person has to bring it. */
export function lacksAnyModel(model: AppModel): boolean {
  const { authState, localModel, selectedModel } = model
  if (!localModel || canFetchModels(localModel)) return false
  if (authState !== 'local_only' || !isOwnModel(selectedModel) || hasStandIn(model)) return false
  const { installed, server } = localVariantInQuestion(localModel, selectedModel)
  const ownServer = localModel.qwen4?.server.baseUrl
  return !installed && server === 'idle' && !ownServer
}

export const runsHere = ({ installed, supportedOnHardware }: LocalModelVariantView): boolean =>
  installed || supportedOnHardware

/** Without the quantisation in brackets at its end. */
export const shortVariantName = (name: string): string => name.replace(/\s*\([^()]*\)$/, '') || name

export const variantSize = ({ expectedBytes }: LocalModelVariantView): string =>
  expectedBytes > 0 ? formatBytes(expectedBytes) : ''
