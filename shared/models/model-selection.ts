import { cloudProviderId } from './cloud-models.ts'
import { toEngineModelRef } from './engine-model-ref.ts'
import { isErgoLocalModelId, isErgoRemoteModelId, isQwen4ModelId } from './model-ids.ts'

/** What the chosen model is and may do. A selection is whatever stands in the settings or came with a prompt. */

type Selection = string | null | undefined

export const isAgentTavikModelSelection = (selection: Selection) => providerOf(selection) === 'agent-tavik'
export const isSubqModelSelection = (selection: Selection) => providerOf(selection) === 'subq'
export const isFireworksModelSelection = (selection: Selection) => providerOf(selection) === 'fireworks'
export const isErgoModelSelection = (selection: Selection) => isErgoRemoteModelId(localEngineModel(selection))
export const isErgoLocalModelSelection = (selection: Selection) => isErgoLocalModelId(localEngineModel(selection))
export const isQwen4LocalModelSelection = (selection: Selection) => isQwen4ModelId(localEngineModel(selection))

/** Zuzurav 2 Mini, and every other model of the local engine that has no test of its own. */
export function isLocalModelSelection(selection: Selection): boolean {
  return (
    providerOf(selection) === 'quorlix' &&
    !isErgoModelSelection(selection) &&
    !isErgoLocalModelSelection(selection) &&
    !isQwen4LocalModelSelection(selection)
  )
}

/** Runs on this machine. */
export function isStrictLocalModelSelection(selection: Selection): boolean {
  return (
    isAgentTavikModelSelection(selection) ||
    isLocalModelSelection(selection) ||
    isErgoLocalModelSelection(selection) ||
    isQwen4LocalModelSelection(selection)
  )
}

/** Runs elsewhere, with a server or key of the person's own. */
export function isByoRemoteModelSelection(selection: Selection): boolean {
  return isErgoModelSelection(selection) || isSubqModelSelection(selection) || isFireworksModelSelection(selection)
}

/** Whether a prompt needs no cloud account. */
export function shouldBypassCloudAuthForSubmit(selection: Selection): boolean {
  return isStrictLocalModelSelection(selection) || isByoRemoteModelSelection(selection)
}

/** Whether images have to stay behind. While it isn't known whether Qwen4 can see, they go along. */
export function isTextOnlyModelSelection(selection: Selection, options: { qwen4VisionReady?: boolean } = {}): boolean {
  if (isQwen4LocalModelSelection(selection) || isAgentTavikModelSelection(selection)) {
    return options.qwen4VisionReady === false
  }
  return isLocalModelSelection(selection) || isErgoLocalModelSelection(selection) || isErgoModelSelection(selection)
}

/** Whether it reads PDFs itself. */
export const readsPdfs = (selection: Selection) => providerOf(selection) === cloudProviderId

/** Whether the program is still of use when the cloud can't be reached. */
export function shouldEnterOfflineLocalOnlyMode(state: {
  offline: boolean
  hasInstalledLocalWeights: boolean
  selectedModel: Selection
}): boolean {
  return state.offline && (state.hasInstalledLocalWeights || shouldBypassCloudAuthForSubmit(state.selectedModel))
}

const providerOf = (selection: Selection) => toEngineModelRef(selection).providerID

function localEngineModel(selection: Selection): string {
  const { providerID, id } = toEngineModelRef(selection)
  return providerID === 'quorlix' ? id : ''
}
