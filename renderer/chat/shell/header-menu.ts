import { AppMsg } from '../../app/model/messages.ts'
import { type MenuEntry, shownEntries } from './menu-entry.ts'
import { openPlace } from './places.ts'
import { shortcutLabel } from './shortcut-label.ts'

/** What the header's menu offers, in this order. */
const headerMenu: readonly MenuEntry[] = [
  {
    value: 'back',
    label: 'Back',
    icon: 'arrow-left',
    testId: 'app-settings-back',
    message: AppMsg.ClosedSettings(),
    isShown: (model) => openPlace(model) !== undefined,
  },
  {
    value: 'focus',
    label: 'Focus',
    icon: 'maximize-2',
    detail: shortcutLabel('.'),
    testId: 'app-header-focus-btn',
    message: AppMsg.ToggledFocusMode(),
  },
  {
    value: 'approvals',
    label: 'Approvals',
    icon: 'shield',
    testId: 'app-header-approvals-btn',
    message: AppMsg.ToggledApprovalsDrawer(),
    isShown: ({ authState }) => authState === 'signed_in',
  },
]

export const headerEntries = shownEntries(headerMenu)
