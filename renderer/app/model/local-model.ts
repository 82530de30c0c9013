import type {
  LocalModelSnapshot,
  LocalModelVariantView,
  ModelServerState,
  Qwen4LocalView,
  Qwen4ServerSnapshot,
} from '#shared/contracts/local-model.ts'
import type { ErgoStatus } from '#shared/contracts/status.ts'
import { isAgentTavikModelId, isErgoRemoteModelId, isQwen4ModelId, isZuzuravModelId } from '#shared/models/model-ids.ts'
import { pickerModels } from '#shared/models/picker-models.ts'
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

/** A model of which the program knows nothing by itself. What is absent nobody has told yet. */
export interface OtherModel {
  readonly name: string
  /** On a server of the person's own. Else it is a file on this machine. */
  readonly isOnServer: boolean
  readonly contextTokens?: number
  readonly takesTools?: boolean
  readonly takesPictures?: boolean
}

/**
 * What answers in the place of Qwen4; null while that itself does. Beside its name stands only what its server has told: what the
 * program knows of Qwen4, and of this machine with it, is true of no other model.
 */
export function otherModel(snapshot: LocalModelSnapshot | null): OtherModel | null {
  const { modelName: name, server } = snapshot?.qwen4 ?? {}
  if (!name || !server || name === pickerModels.qwen4.name) return null
  const { ctx, state, takesTools, visionReady: takesPictures } = server
  const told = { ...(ctx && { contextTokens: ctx }), takesTools, takesPictures }
  return { name, isOnServer: isOwnServer(server), ...(state === 'ready' && told) }
}

/** The same for the model that answers on an "Ergo server". */
export function otherErgo(name: string, status: ErgoStatus | null): OtherModel | null {
  if (name === pickerModels.ergo.name) return null
  const { contextTokens, takesTools } = status ?? {}
  return { name, isOnServer: true, ...(status?.reachable && { ...(contextTokens && { contextTokens }), takesTools }) }
}

/** The person runs it, also while it is away. */
export const isOwnServer = ({ baseUrl, engine }: Qwen4ServerSnapshot): boolean =>
  baseUrl !== null && !engine?.startsWith('quorlix')

/** The model that answers can't change files or run commands. */
export function onlyTalks({ selectedModel, ...sources }: AgentSources & Pick<AppModel, 'selectedModel'>): boolean {
  const { ergoStatus, localModel } = sources
  const asksErgo =
    isErgoRemoteModelId(selectedModel) || (isAgentTavikModelId(selectedModel) && standInOf(sources) === 'ergo')
  return (asksErgo ? ergoStatus : modelHere(localModel, selectedModel)?.server)?.takesTools === false
}

/** Where the person has, or had, a server of their own for the model. When it is away, that is what they should hear of. */
export const ownServerOf = ({ qwen4 }: LocalModelSnapshot, variant: LocalModelVariantView | undefined) =>
  variant && isOfQwen4(variant) ? qwen4?.server.baseUrl : null

/** Without a model here, Agent Tavik is answered by a server or with a key of the person's own, at its price. */
export const isAnsweredElsewhere = (sources: AgentSources): boolean => standInOf(sources) !== null

/** By what; null while a model on the person's computers answers, or nothing does. */
export function standInOf({ localModel, ...services }: AgentSources): OwnService | null {
  const { installed, server } = localVariantInQuestion(localModel, '')
  const isHere = server === 'ready' || localModel?.qwen4?.isElsewhere === true || (installed && server !== 'failed')
  return isHere ? null : findOwnService(services)
}

type OwnServices = Pick<AppModel, 'ergoStatus' | 'fireworksStatus' | 'subqStatus'>
type AgentSources = OwnServices & Pick<AppModel, 'localModel'>
type OwnService = 'fireworks' | 'subq' | 'ergo'

export const hasOwnService = (services: OwnServices): boolean => findOwnService(services) !== null

/** The first that can be asked, as the host would. One that was found to be away may be gone for good. */
function findOwnService({ ergoStatus, fireworksStatus, subqStatus }: OwnServices): OwnService | null {
  const services = [
    ['fireworks', fireworksStatus],
    ['subq', subqStatus],
    ['ergo', ergoStatus],
  ] as const
  const found = services.find(([, status]) => status?.configured && (status.reachable || status.checkedAtMs === 0))
  return found?.[0] ?? null
}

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
