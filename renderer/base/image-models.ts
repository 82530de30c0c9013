import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import {
  isAgentTavikModelId,
  isErgoLocalModelId,
  isErgoRemoteModelId,
  isQwen4ModelId,
} from '#shared/models/model-ids.ts'
import { isTextOnlyModelSelection } from '#shared/models/model-selection.ts'
import { pickerModels } from '#shared/models/picker-models.ts'

/** Qwen4 can see: its running server says so, or the companion that lets it see would be loaded with it. */
export function isQwen4VisionReady(snapshot: LocalModelSnapshot | null): boolean {
  const qwen4 = snapshot?.qwen4
  if (!qwen4?.installed) return false
  const { server, mmproj } = qwen4
  return server.visionReady || (server.state !== 'ready' && mmproj.installed && mmproj.enabled)
}

/** Whether images can't go along with a prompt to this model. */
export function modelRejectsImages(id: string, snapshot: LocalModelSnapshot | null): boolean {
  // The agent sees with Qwen4 once that is installed. Before, nothing speaks against images.
  const dependsOnQwen4 = !isAgentTavikModelId(id) || snapshot?.qwen4?.installed
  return isTextOnlyModelSelection(id, { qwen4VisionReady: dependsOnQwen4 ? isQwen4VisionReady(snapshot) : undefined })
}

/** Tells a person why. */
export function imageRejectionText(id: string, snapshot: LocalModelSnapshot | null): string {
  const projector = missingProjector(id, snapshot)
  if (projector) return `To see pictures, this model needs the “${projector}”.`
  // On a server, another model may answer.
  if ([isQwen4ModelId, isAgentTavikModelId, isErgoRemoteModelId].some((isIt) => isIt(id)))
    return "This model can't see pictures."
  return isErgoLocalModelId(id) ? 'Rudi R32 Ivud-U is text-only.' : 'Zuzurav 2 Mini is text-only.'
}

/**
 * What the settings call the file with which the model would see. It fits only the catalogue's models, not a file or a server
 * of the person's own.
 */
export function missingProjector(id: string, snapshot: LocalModelSnapshot | null): string | undefined {
  const { qwen4, variants = [] } = snapshot ?? {}
  const isPublished =
    qwen4?.modelName === pickerModels.qwen4.name &&
    variants.some((variant) => variant.id === qwen4.activeVariantId && variant.installed)
  const isInUse = qwen4?.mmproj.installed && qwen4.mmproj.enabled
  const isMissing = (isQwen4ModelId(id) || isAgentTavikModelId(id)) && isPublished && !isInUse
  return isMissing ? qwen4?.mmproj.name : undefined
}
