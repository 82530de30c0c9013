import { set } from '#platform/page/index.ts'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { isAgentTavikModelId } from '#shared/models/model-ids.ts'
import { isQwen4LocalReady } from '../../base/image-models.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { PostToHost } from '../model/commands/page.ts'
import { showToast } from './show-toast.ts'

/**
 * Agent Tavik thinks with a model of this machine. Someone who is signed in goes on in the cloud while that model isn't
 * ready. Until the host has told of the models here, nothing changes.
 */
export function switchToReadyModel(model: AppModel): AppStep {
  const { authState, localModel, selectedModel } = model
  const isNeeded = authState === 'signed_in' && isAgentTavikModelId(selectedModel) && localModel !== null
  if (!isNeeded || isQwen4LocalReady(localModel)) return [model]
  const [next, ...requests] = showToast(set(model, { selectedModel: defaultCloudModelId }), 'Switching to cloud')
  return [next, PostToHost({ method: 'setModel', model: defaultCloudModelId }), ...requests]
}
