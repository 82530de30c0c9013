import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import {
  isAgentTavikModelId,
  isErgoLocalModelId,
  isErgoRemoteModelId,
  isQwen4ModelId,
} from '#shared/models/model-ids.ts'
import { isTextOnlyModelSelection } from '#shared/models/model-selection.ts'

/** Qwen4 runs on this machine and can answer now. */
export function isQwen4LocalReady(snapshot: LocalModelSnapshot | null): boolean {
  const { qwen4, hardware } = snapshot ?? {}
  return Boolean(
    qwen4?.installed &&
      qwen4.supported &&
      qwen4.server.state === 'ready' &&
      !hardware?.temporarilyBlocked &&
      hardware?.verdict !== 'LM_HW_VRAM_CONTENTION',
  )
}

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
export function imageRejectionText(id: string): string {
  if (isQwen4ModelId(id) || isAgentTavikModelId(id)) {
    return 'Install the Qwen4 Vision Encoder companion (0.90 GB) in Local Models settings to attach images.'
  }
  if (isErgoLocalModelId(id)) return 'Rudi R32 Ivud-U is text-only.'
  return isErgoRemoteModelId(id) ? 'Amazon Zozi 1.1R is text-only.' : 'Zuzurav 2 Mini is text-only.'
}
