import { set } from '#platform/page/index.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { ScheduleAppToastDismiss } from '../model/commands/settings.ts'
import type { AppMsg } from '../model/messages.ts'

/** Tells a person something for a few seconds. With `toastUndo` they can take it back as long. */
export function showToast(model: AppModel, toastNotice: string, toastUndo: AppMsg | null = null): AppStep {
  const toastGen = model.toastGen + 1
  return [
    set(model, { toastNotice, toastUndo, toastGen }),
    ScheduleAppToastDismiss({ gen: toastGen, hasAction: toastUndo !== null }),
  ]
}
