import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { applyThemeToAllWindows, windowThemeFor } from '../host/windows/window-theme.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'

/** Saves some settings, tells everyone who depends on them, and gives all of them. */
export function applyPrefs(runtime: DesktopRuntime, patch: Partial<DesktopPrefs>): Readonly<DesktopPrefs> {
  const before = runtime.prefs
  const prefs = runtime.store.savePrefs(patch)
  runtime.engine.setModel(prefs.selectedModel)
  if (prefs.colorTheme !== before.colorTheme) applyThemeToAllWindows(windowThemeFor(prefs.colorTheme))
  runtime.windowBus.pushIdeEventToWeb({ kind: 'prefs', prefs })
  runtime.features.tell('onPrefsChange', prefs, before)
  return prefs
}

/** A blank id chooses Agent Tavik. */
export function selectModel(runtime: DesktopRuntime, id: string): Readonly<DesktopPrefs> {
  return applyPrefs(runtime, { selectedModel: id.trim() || AGENT_TAVIK_MODEL_OPTION_ID })
}
