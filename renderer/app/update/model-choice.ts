/*
 * Changes which model answers and opens the list to choose it from. Both functions return the next
 * model followed by requests, where a `false` entry stands for one that isn't needed. A choice is
 * kept in the app's state, told to the host and stored among the recent models.
 */
import { set } from '#platform/page/index.ts'
import { modelRejectsImages } from '../../base/image-models.ts'
import { pushRecentModel } from '../../base/stored-lists.ts'
import { isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { FocusComposer, FocusField, PostToHost, ReplaceAttachments, StoreList } from '../model/commands/page.ts'
import { FetchLocalModelState } from '../model/commands/providers.ts'
import { RECENT_MODELS_KEY } from '../model/model-choice.ts'
import type { PageFacts } from '../model/page-facts.ts'

/** The person wants another model to answer. Images that it can't see are dropped. */
export function chooseModel(model: AppModel, id: string): AppStep {
  const recentModels = pushRecentModel(model.recentModels, id)
  // Judged by the new id, since `model` still holds the previous choice.
  const dropsImages = modelRejectsImages(id, model.localModel)
  const next = set(model, { selectedModel: id, recentModels, modelPickerOpen: false, attachmentError: null })
  // The attachments are dropped both in the state and by a request, so the two agree. The composer
  // gets the focus only if the picker was open and no settings cover it.
  return [
    dropsImages ? set(next, { attachments: [], draggingImages: false, attachmentGen: model.attachmentGen + 1 }) : next,
    PostToHost({ method: 'setModel', model: id }),
    StoreList({ key: RECENT_MODELS_KEY, list: recentModels }),
    dropsImages && ReplaceAttachments({ attachments: [] }),
    model.modelPickerOpen && !model.settingsOpen && FocusComposer({ force: true }),
  ]
}

/** It belongs to the composer, which other places hide. Nothing happens while a turn runs: it keeps its model. */
export function openModelPicker(model: AppModel, { desktop }: PageFacts): AppStep {
  if (!isSignedInOrLocal(model.authState) || model.submitting || model.streaming) return [model]
  return [
    set(model, { modelPickerOpen: true, settingsOpen: false, activeView: 'chat' }),
    desktop && !model.localModel && FetchLocalModelState(),
    FocusField({ testId: 'model-picker-search' }),
  ]
}
