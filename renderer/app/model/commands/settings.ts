import { hostCommand } from '#platform/page/index.ts'
import type { AppMsg } from '../messages.ts'

/** The folder, updates and toasts. What the host makes of the first four comes back as worker events. */

export const PickAppCwd = hostCommand('vantrel/PickAppCwd')
export const SetAppCwd = hostCommand<{ path: string }>('vantrel/SetAppCwd', { mode: 'queue' })
export const CheckAppUpdate = hostCommand('vantrel/CheckAppUpdate')
export const ApplyAppUpdate = hostCommand('vantrel/ApplyAppUpdate')

export const ScheduleAppToastDismiss = hostCommand<{ gen: number; hasAction: boolean }, AppMsg<'DismissedToast'>>(
  'vantrel/ScheduleAppToastDismiss',
  { mode: 'switch' },
)
