/*
 * Makes another model the chosen one, tells the host, and stores it among the recent models. If
 * the new model rejects images, the attached ones leave both the page's model and the host's side
 * in the same step.
 */
import { set } from '#platform/page/index.ts'
import { modelRejectsImages } from '../../base/image-models.ts'
import { pushRecentModel } from '../../base/stored-lists.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { FocusComposer, PostToHost, ReplaceAttachments, StoreList } from '../model/commands/page.ts'
import { RECENT_MODELS_KEY } from '../model/model-choice.ts'

/** The person wants another model to answer. Images that it can't see are dropped. */
export function chooseModel(model: AppModel, id: string): AppStep {
  const recentModels = pushRecentModel(model.recentModels, id)
  // Asked of the new id, since model.selectedModel is still the old one here.
  const dropsImages = modelRejectsImages(id, model.localModel)
  const next = set(model, { selectedModel: id, recentModels, modelPickerOpen: false, attachmentError: null })
  // Dropping images also raises attachmentGen, so that pictures still on their way find another
  // generation.
  return [
    dropsImages ? set(next, { attachments: [], draggingImages: false, attachmentGen: model.attachmentGen + 1 }) : next,
    PostToHost({ method: 'setModel', model: id }),
    StoreList({ key: RECENT_MODELS_KEY, list: recentModels }),
    dropsImages && ReplaceAttachments({ attachments: [] }),
    model.modelPickerOpen && !model.settingsOpen && FocusComposer({ force: true }),
  ]
}
