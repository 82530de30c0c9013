/*
 * Passes folder and update requests to the desktop host without waiting for a result, and times
 * how long a toast stays. Only the timer yields a message, which carries the toast's gen back.
 */
import { Effect, Layer } from 'effect'
import type { SilentMethod } from '#shared/ipc/events.ts'
import { postDesktopMessage } from '../../host-bridge/channel.ts'
import {
  ApplyAppUpdate,
  CheckAppUpdate,
  PickAppCwd,
  ScheduleAppToastDismiss,
  SetAppCwd,
} from '../model/commands/settings.ts'
import { AppMsg } from '../model/messages.ts'

const TOAST_MS = 4500
/** To read it, think again and reach the button. */
const TOAST_WITH_ACTION_MS = 10_000

/** The folder, updates and toasts. */
export const settingsCommands = Layer.mergeAll(
  PickAppCwd.layer(() => post('pickCwd')),
  SetAppCwd.layer((folder) => post('setCwd', folder)),
  CheckAppUpdate.layer(() => post('checkForUpdate')),
  ApplyAppUpdate.layer(() => post('applyUpdate')),
  ScheduleAppToastDismiss.layer(({ gen, hasAction }) =>
    Effect.as(Effect.sleep(hasAction ? TOAST_WITH_ACTION_MS : TOAST_MS), AppMsg.DismissedToast({ gen })),
  ),
)

/**
 * The parameters lie flat beside the method, so none of them may be called "method".
 */
const post = (method: SilentMethod, params: object = {}) =>
  Effect.sync(() => void postDesktopMessage({ method, ...params }))
