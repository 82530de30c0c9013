/*
 * Chooses the status words of a reply that has only just been asked for. Most model ids simply
 * give "Sending" with the model's name; the local Qwen4 option goes by the state of its server and
 * names the runtime that the hardware's backend points to.
 */
import { QWEN4_LOCAL_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppMessage } from '../model/transcript.ts'

export type StatusWords = Pick<AppMessage, 'statusPhase' | 'statusDetail'>

/** What a reply says until the agent tells what it does. A model of this machine may have to be loaded first. */
export function startingStatus(model: AppModel, modelId: string): StatusWords {
  if (modelId !== QWEN4_LOCAL_MODEL_OPTION_ID)
    return { statusPhase: 'Sending', statusDetail: modelName(model, modelId) }
  const { hardware, qwen4 } = model.localModel ?? {}
  // No backend known reads as 'none'. The table has no entry for that, so it ends at the same
  // general name as an unlisted backend.
  const runtime = runtimes[hardware?.backend ?? 'none'] ?? 'Local Quorlix'
  switch (qwen4?.server.state) {
    case 'starting':
      // With `||`, an empty phase or detail falls back too, not just a missing one.
      return {
        statusPhase: qwen4.server.startupPhase || 'Loading model',
        statusDetail: qwen4.server.startupDetail || `Initializing ${runtime}`,
      }
    case 'ready':
      return { statusPhase: 'Sending', statusDetail: `Qwen4 35B-A3B · ${runtime}` }
    default:
      return { statusPhase: 'Starting', statusDetail: `Qwen4 35B-A3B · local ${runtime} runtime` }
  }
}

const runtimes: Readonly<Record<string, string>> = { cuda: 'CUDA', metal: 'Metal 4' }

export const modelName = ({ availableModels }: AppModel, modelId: string): string =>
  availableModels.find(({ id }) => id === modelId)?.name ?? modelId
