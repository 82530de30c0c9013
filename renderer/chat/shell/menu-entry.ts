import { derive, perItem } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { AppMsg } from '../../app/model/messages.ts'
import type { MenuItemSpec } from '../../ui/controls/dropdown-menu.tsx'

/** What a feature adds to a menu of the shell. */
export interface MenuEntry extends MenuItemSpec {
  /** What picking it tells the program. */
  readonly message: AppMsg
  /** Without it the entry is always there. */
  readonly isShown?: (model: AppModel, desktop: boolean) => boolean
  /** For what can be switched on and off. */
  readonly isOn?: (model: AppModel) => boolean
}

/** Finds the entries to show. While they are the same it gives the same list, so that what draws it can rest. */
export function shownEntries<Entry extends Pick<MenuEntry, 'isShown' | 'isOn'>>(entries: readonly Entry[]) {
  const checkedAs = perItem((entry: Entry) => ({ on: { ...entry, checked: true }, off: { ...entry, checked: false } }))
  return derive((model: AppModel, desktop: boolean): readonly Entry[] =>
    entries
      .filter(({ isShown }) => !isShown || isShown(model, desktop))
      .map((entry) => (entry.isOn ? checkedAs(entry)[entry.isOn(model) ? 'on' : 'off'] : entry)),
  )
}
