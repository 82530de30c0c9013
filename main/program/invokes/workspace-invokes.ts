/*
 * Answers pages about the program around the chats: its state, settings, windows, updates and
 * logs. State and diagnostics come from functions of their own, while the short calls go straight
 * to services of the runtime. Both calls for settings share `setPrefs`, which filters, applies and
 * then returns the prefs that hold.
 */
import { type DesktopPrefs, pageSettings } from '#shared/contracts/prefs.ts'
import type { WorkspaceCalls } from '#shared/ipc/calls/workspace.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { createDesktopWindow } from '../../host/windows/desktop-window.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { exportDiagnostics } from './diagnostics.ts'
import { readWorkspaceState } from './workspace-state.ts'

/** The state of the workspace, settings, windows and logs. */
export const workspaceInvokes = invokeFamily<WorkspaceCalls, DesktopRuntime>({
  ideGetState: readWorkspaceState,
  ideSetPrefs: setPrefs,
  ideSetPreferences: setPrefs,
  // There is one theme, and every window has it.
  idePreviewTheme: () => ({ ok: true }),
  ideNewWindow({ logger, windowBus }) {
    windowBus.attachWindowListeners(createDesktopWindow({ kind: 'additional' }))
    const windowCount = windowBus.windowCount()
    logger.info('window', `Opened additional window (total: ${windowCount})`)
    return { ok: true, windowCount }
  },
  ideCheckUpdate({ updater }) {
    // `ok` means that a check was requested, not that there is an update.
    updater.requestUpdateCheck()
    return { ok: true }
  },
  ideExportDiagnostics: exportDiagnostics,
  ideLogs: ({ logger }) => ({ ok: true, logPath: logger.getLogFilePath(), entries: logger.getRecentEntries() }),
})

async function setPrefs(runtime: DesktopRuntime, params: JsonRecord) {
  // Names outside `pageSettings` are dropped. Those that weren't sent stay out of the patch, while
  // one sent as `false` is kept.
  const patch = Object.fromEntries(pageSettings.filter((name) => name in params).map((name) => [name, params[name]]))
  // Whatever model is named, this one is stored.
  if (typeof params.selectedModel === 'string') patch.selectedModel = AGENT_TAVIK_MODEL_OPTION_ID
  // Whoever stores them checks each value.
  const prefs = runtime.applyPrefs(patch as Partial<DesktopPrefs>)
  // Looked at after applying, so the call fails although the new values already hold.
  if (!runtime.store.arePrefsKept)
    throw new Error('This setting could not be stored. It holds until Vantrel is closed.')
  return { ok: true, prefs, localModel: await runtime.localModels.getSnapshotAsync() }
}
