/*
 * Answers two kinds of request about the running program: a snapshot of its state, and an action
 * in its window. Both work on the engine and the UI bridge they are given and keep nothing between
 * calls. Where an action changes the conversation, the engine is told first and then the window,
 * so that both mean the same one.
 */
import type { JsonRecord } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { VantrelEngine } from '../../engine/vantrel-engine.ts'
import type { UiAction } from './operations.ts'
import type { AgentTavikUiBridge } from './ui-bridge.ts'

/**
 * Only three methods of the engine, so callers needn't have a whole one.
 */
type Surface = Pick<VantrelEngine, 'getDiagnostics' | 'getHarnessDiagnostics' | 'setConversation'>

/** How the program is doing. */
export function describeStatus(engine: Surface, ui: AgentTavikUiBridge, sessionCount: number): JsonRecord {
  const diagnostics = engine.getDiagnostics()
  const extra = ui.getExtraStatus()
  // Local only when `localOnlyMode` is set and neither other sign points to the cloud; a missing
  // `localOnlyMode` gives `cloud`.
  const isCloud = extra.mode === 'cloud' || extra.runtimeTrack === 'pro' || !extra.localOnlyMode
  return {
    ok: true,
    pid: process.pid,
    hostMode: 'desktop',
    mode: isCloud ? 'cloud' : 'local',
    activeCwd: ui.getActiveCwd(),
    selectedModel: ui.getSelectedModel(),
    activeConversationId: diagnostics.activeConversationId,
    activeSessionId: diagnostics.activeSessionId,
    turnActive: diagnostics.turnActive,
    sessionCount,
    engineDiagnostics: diagnostics,
    harness: engine.getHarnessDiagnostics(),
    extra,
  }
}

/** Does in the person's window what the person could do there. */
export async function controlUi(engine: Surface, ui: AgentTavikUiBridge, asked: UiAction): Promise<JsonRecord> {
  switch (asked.action) {
    case 'select_model':
      ui.setSelectedModel(AGENT_TAVIK_MODEL_OPTION_ID)
      return { ok: true, selectedModel: ui.getSelectedModel() }
    case 'select_conversation': {
      const activeConversationId = asked.conversationId.trim()
      engine.setConversation(activeConversationId)
      ui.selectConversationInUi(activeConversationId)
      return { ok: true, activeConversationId }
    }
    case 'set_cwd':
      // The directory is read after the attempt, so a refusal comes with the one that holds then.
      return { ok: ui.setActiveCwd(asked.cwd.trim()), activeCwd: ui.getActiveCwd() }
    case 'set_inference_target': {
      const { conversationId, target } = asked
      // A blank target means `local`, here as for execution below.
      return { ok: true, routing: await ui.hosts.setInferenceTarget(target.trim() || 'local', conversationId) }
    }
    case 'set_execution_target': {
      const { conversationId, cwd, target } = asked
      return { ok: true, routing: await ui.hosts.setExecutionTarget(target.trim() || 'local', cwd, conversationId) }
    }
    case 'new_chat':
      engine.setConversation('')
      ui.startNewChatInUi()
      return { ok: true }
    case 'focus_window':
      ui.focusWindow()
      return { ok: true }
  }
}
