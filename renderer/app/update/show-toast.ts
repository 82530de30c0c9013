import { set } from '#platform/page/index.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { ScheduleAppToastDismiss } from '../model/commands/settings.ts'

/** Tells a person something for a few seconds. */
export function showToast(model: AppModel, toastNotice: string): AppStep {
  const toastGen = model.toastGen + 1
  return [set(model, { toastNotice, toastGen }), ScheduleAppToastDismiss({ gen: toastGen })]
}
