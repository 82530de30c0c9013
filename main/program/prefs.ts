import { hasAgentModel } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { applyThemeToAllWindows, windowThemeFor } from '../host/windows/window-theme.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'

/** Saves some settings, tells everyone who depends on them, and gives all of them. */
export function applyPrefs(runtime: DesktopRuntime, patch: Partial<DesktopPrefs>): Readonly<DesktopPrefs> {
  const before = runtime.prefs
  const prefs = runtime.store.savePrefs(patch)
  runtime.engine.setModel(prefs.selectedModel)
  if (prefs.colorTheme !== before.colorTheme) applyThemeToAllWindows(windowThemeFor(prefs.colorTheme))
  // First what follows from them: a page that hears of another model looks whether it's there.
  runtime.features.tell('onPrefsChange', prefs, before)
  runtime.windowBus.pushIdeEventToWeb({ kind: 'prefs', prefs })
  return prefs
}

/** A blank id chooses Agent Tavik. */
export function selectModel(runtime: DesktopRuntime, id: string): Readonly<DesktopPrefs> {
  return applyPrefs(runtime, { selectedModel: id.trim() || AGENT_TAVIK_MODEL_OPTION_ID, leftCloudModel: '' })
}

/**
 * Earlier versions chose the cloud's model for whoever signed in, while the one on this computer went on answering. That one
 * is chosen then, once: an update sends nobody's prompts elsewhere.
 */
export async function keepAnsweringModel(runtime: DesktopRuntime): Promise<void> {
  const { localModels, localServers, prefs } = runtime
  if (prefs.modelChoiceCounts) return
  await localServers.qwen4.lookForServer()
  const hasAnswered = runtime.prefs.selectedModel === defaultCloudModelId && hasAgentModel(localModels.buildSnapshot())
  applyPrefs(runtime, {
    modelChoiceCounts: true,
    ...(hasAnswered && { selectedModel: AGENT_TAVIK_MODEL_OPTION_ID }),
  })
}
