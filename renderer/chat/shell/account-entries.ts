import { AppMsg } from '../../app/model/messages.ts'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { type MenuEntry, shownEntries } from './menu-entry.ts'

export interface AccountEntry extends Omit<MenuEntry, 'detail'> {
  readonly icon: IconName
  /** A short text at its end. */
  readonly detail?: (known: AccountFigures) => string | undefined
}

export interface AccountFigures {
  /** What is left to spend. */
  readonly creditsBadge?: string
  readonly updateAvailable?: boolean
}

/** What the account's menu offers, in this order. The way into or out of the account follows by itself. */
export const accountMenu: readonly AccountEntry[] = [
  { value: 'settings', label: 'Open Settings in chat', icon: 'sliders', message: AppMsg.RequestedOpenSettings() },
  {
    value: 'billing',
    label: 'Account & Billing',
    icon: 'credit-card',
    detail: ({ creditsBadge }) => creditsBadge,
    message: AppMsg.RequestedOpenCredits(),
  },
  {
    value: 'privacy',
    label: 'Recovery Key / Privacy',
    icon: 'shield',
    message: AppMsg.OpenedRecoveryModal(),
    isShown: ({ authState }) => authState === 'signed_in',
  },
  {
    value: 'worldwright',
    label: 'Worldwright',
    icon: 'globe',
    message: AppMsg.RequestedWorldwright(),
    isShown: (_, desktop) => desktop,
  },
  {
    value: 'version',
    label: 'Version / Update',
    icon: 'refresh',
    detail: ({ updateAvailable }) => (updateAvailable ? 'Update' : undefined),
    message: AppMsg.RequestedNewestVersion(),
  },
]

export const accountEntries = shownEntries(accountMenu)
