import type { AppModel } from '../../app/model/app-model.ts'
import { onlyTalks } from '../../app/model/local-model.ts'
import { localModelNotice } from './local-model-notice.ts'
import { providerNotice } from './provider-notice.ts'
import type { StatusNotice } from './status-banner.tsx'

/** Why the chosen model can't answer yet, or what it can't do. `setupShown`: the setup card tells of its file. */
export function modelNotice(model: AppModel, desktop: boolean, setupShown: boolean): StatusNotice | null {
  const ofProvider = providerNotice(model, desktop)
  const lacking = ofProvider === undefined ? localModelNotice(model, setupShown) : ofProvider
  return lacking ?? (onlyTalks(model) ? talksOnlyNotice : null)
}

const talksOnlyNotice: StatusNotice = {
  testId: 'app-local-talks-only',
  ring: { state: 'idle' },
  title: 'This model only talks',
  detail: "It can't change files or run commands",
}
