/*
 * Opens the model picker and puts the focus in its search field, if the person is signed in or
 * works locally; on the desktop it first asks for the local models if none are known yet.
 */
import { set } from '#platform/page/index.ts'
import { isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { FocusField } from '../model/commands/page.ts'
import { FetchLocalModelState } from '../model/commands/providers.ts'
import type { PageFacts } from '../model/page-facts.ts'

/** Nothing happens while a turn runs: it keeps its model. */
export function openModelPicker(model: AppModel, { desktop }: PageFacts): AppStep {
  // A refusal returns the model alone, so the focus stays where it was.
  if (!isSignedInOrLocal(model.authState) || model.submitting || model.streaming) return [model]
  return [
    set(model, { modelPickerOpen: true }),
    desktop && !model.localModel && FetchLocalModelState(),
    FocusField({ testId: 'model-picker-search' }),
  ]
}
