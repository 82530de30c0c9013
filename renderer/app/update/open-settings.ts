import { set } from '#platform/page/index.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { FetchAppCredits } from '../model/commands/account.ts'
import { RevealElement } from '../model/commands/page.ts'
import { FetchLocalModelState } from '../model/commands/providers.ts'
import type { PageFacts } from '../model/page-facts.ts'

/** Shows the settings in place of the conversation, with their forms folded, and reads anew what they show. */
export function openSettings(model: AppModel, page: PageFacts): AppStep {
  const sidebarOpen = model.sidebarOpen && !page.narrow()
  const settingsAdvancedOpen = model.settingsOpen ? model.settingsAdvancedOpen : []
  return [
    set(model, { settingsOpen: true, activeView: 'chat', modelPickerOpen: false, sidebarOpen, settingsAdvancedOpen }),
    model.authState === 'signed_in' && FetchAppCredits({ teamId: model.tp.activeTeamId }),
    page.desktop && FetchLocalModelState(),
  ]
}

/** Shows one section of them, unfolded if it can be folded. */
export function openSettingsSection(
  model: AppModel,
  page: PageFacts,
  { id, testId }: { id?: string; testId: string },
): AppStep {
  const [next, ...requests] = openSettings(model, page)
  return [id ? unfoldSection(next, id, true) : next, ...requests, RevealElement({ testId })]
}

export function unfoldSection(model: AppModel, id: string, open: boolean): AppModel {
  const others = model.settingsAdvancedOpen.filter((section) => section !== id)
  return set(model, { settingsAdvancedOpen: open ? [...others, id] : others })
}
