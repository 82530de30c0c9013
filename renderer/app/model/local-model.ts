import type {
  LocalModelSnapshot,
  LocalModelVariantView,
  ModelServerState,
  Qwen4LocalView,
} from '#shared/contracts/local-model.ts'
import { isAgentTavikModelId, isQwen4ModelId, isZuzuravModelId } from '#shared/models/model-ids.ts'
import type { AppModel } from './app-model.ts'

/** The files and the server that a chosen model needs on this machine. */
export interface LocalVariantInQuestion {
  readonly variant: LocalModelVariantView | undefined
  readonly installed: boolean
  readonly supported: boolean
  readonly server: ModelServerState
}

/** Zuzurav when it is chosen. Otherwise Qwen4, on which the agent thinks, also while a model elsewhere is chosen. */
export function localVariantInQuestion(
  snapshot: LocalModelSnapshot | null,
  selectedModel: string,
): LocalVariantInQuestion {
  if (!snapshot) return { variant: undefined, installed: false, supported: false, server: 'idle' }
  const { qwen4, hardware, server } = snapshot
  const needsQwen4 = !isZuzuravModelId(selectedModel)
  const variant = needsQwen4 ? activeQwen4Variant(snapshot) : activeZuzuravVariant(snapshot)
  if (needsQwen4 && qwen4) {
    return { variant, installed: qwen4.installed, supported: qwen4.supported, server: qwen4.server.state }
  }
  return {
    variant,
    installed: variant?.installed ?? false,
    supported: hardware.supported && variant?.supportedOnHardware !== false,
    server: needsQwen4 ? 'idle' : server.state,
  }
}

/** Agent Tavik thinks on another computer of the person's. No other model does. */
export const isModelElsewhere = (snapshot: LocalModelSnapshot | null, chosen: string): boolean =>
  isAgentTavikModelId(chosen) && snapshot?.qwen4?.isElsewhere === true

/** What answers on this machine in the place of Qwen4, if that is what the chosen model needs. */
export function modelHere(snapshot: LocalModelSnapshot | null, chosen: string): Qwen4LocalView | null {
  const needsQwen4 = isQwen4ModelId(chosen) || isAgentTavikModelId(chosen)
  return needsQwen4 && !isModelElsewhere(snapshot, chosen) ? (snapshot?.qwen4 ?? null) : null
}

/** Where the person has, or had, a server of their own for the model. When it is away, that is what they should hear of. */
export const ownServerOf = ({ qwen4 }: LocalModelSnapshot, variant: LocalModelVariantView | undefined) =>
  variant && isOfQwen4(variant) ? qwen4?.server.baseUrl : null

/** Without a model here, Agent Tavik is answered by a server or with a key of the person's own, at its price. */
export function isAnsweredElsewhere(sources: OwnServices & Pick<AppModel, 'localModel'>): boolean {
  const { installed, server } = localVariantInQuestion(sources.localModel, '')
  return !installed && server !== 'ready' && hasOwnService(sources)
}

type OwnServices = Pick<AppModel, 'ergoStatus' | 'fireworksStatus' | 'subqStatus'>

export const hasOwnService = ({ ergoStatus, fireworksStatus, subqStatus }: OwnServices): boolean =>
  [fireworksStatus, subqStatus, ergoStatus].some(
    (status) => status?.configured && (status.reachable || status.checkedAtMs === 0),
  )

/** The model that is chosen needs a server of the person's own, and that doesn't answer. */
export function lacksOwnServer(snapshot: LocalModelSnapshot | null, selectedModel: string): boolean {
  const { installed, server, variant } = localVariantInQuestion(snapshot, selectedModel)
  return snapshot !== null && !installed && server !== 'ready' && Boolean(ownServerOf(snapshot, variant))
}

/** The variant of Zuzurav 2 Mini that is chosen, or the first. */
export function activeZuzuravVariant(snapshot: LocalModelSnapshot): LocalModelVariantView | undefined {
  const variants = snapshot.variants.filter((variant) => !isOfQwen4(variant))
  return variants.find(({ id }) => id === snapshot.activeVariantId) ?? variants[0]
}

/** The variant of Qwen4 that is chosen, or the first. */
export function activeQwen4Variant(snapshot: LocalModelSnapshot): LocalModelVariantView | undefined {
  const variants = snapshot.variants.filter(isOfQwen4)
  return variants.find(({ id }) => id === snapshot.qwen4?.activeVariantId) ?? variants[0]
}

const isOfQwen4 = ({ modelFamily }: LocalModelVariantView) => modelFamily === 'qwen4-35b-a3b'
