/*
 * Lets outside programs hand tasks to the other coding agents and ask which are available. A task
 * is tied to a conversation, whose session gives the taint, the folder and the ledger that go
 * along with it. When the orchestrator answers, a note for the conversation is queued and the
 * ledger is read once more for the reply.
 */
import path from 'node:path'
import type { VantrelEngine } from '../../engine/vantrel-engine.ts'
import type { ConversationTaint } from '../core/taint.ts'
import type { DelegationOutcome, TavikSovereignDelegateOrchestrator } from './delegation.ts'
import type { DelegateTarget, OutsideAgents } from './delegation-turn.ts'
import type { DelegationRequest, Delegations } from './operations.ts'
import { newConversationId } from './session-book.ts'

export interface DelegationSurroundings {
  readonly engine: Pick<
    VantrelEngine,
    'getActiveConversationId' | 'getAgentTavikSymbolicLedger' | 'queueConversationContextNote'
  >
  readonly agents: OutsideAgents
  readonly orchestrator: () => Promise<Pick<TavikSovereignDelegateOrchestrator, 'delegate'>>
  readonly taintOf: (sessionId: string) => Promise<ConversationTaint>
  /** Of a session; without one, the open folder. */
  readonly folderOf: (sessionId: string | null) => string
}

/** Those that are switched on, always in the same order. */
export const listEnabledDelegateTargets = (agents: OutsideAgents): readonly DelegateTarget[] =>
  (['antigravity', 'claude'] as const).filter((target) => agents[target]?.getConfig().enabled)

/** Other coding agents, for programs that drive this one. What comes of a task, its conversation learns as well. */
export const delegationsFor = (current: () => DelegationSurroundings): Delegations => ({
  enabledTargets: () => listEnabledDelegateTargets(current().agents),

  async getStatus() {
    // Fetched anew on each call, so a change of agents or engine shows without building this
    // object again.
    const { agents } = current()
    const [status, claude = null, warmPool] = await Promise.all([
      agents.antigravity?.status.refresh(),
      agents.claude?.status.refresh(),
      agents.antigravity?.getWarmPoolStats?.(),
    ])
    const antigravity = status ? { ...status, warmPool } : null
    return { ok: true, enabledTargets: listEnabledDelegateTargets(agents), antigravity, claude }
  },

  async delegate(request) {
    const { engine, folderOf, orchestrator, taintOf } = current()
    // A blank id counts as none: then the active conversation is taken, and failing that a new id.
    const conversationId = request.conversationId?.trim() || engine.getActiveConversationId() || newConversationId()
    const { ledger, sessionId } = await engine.getAgentTavikSymbolicLedger(conversationId)
    // Without a session there is nothing to look up, and the task counts as clean.
    const { sessionTainted } = sessionId ? await taintOf(sessionId) : { sessionTainted: false }
    const agents = await orchestrator()
    // The fields below come after the request's own and win over them, so a caller can't set its
    // own taint or parent session.
    const outcome = await agents.delegate({
      ...taskOf(request),
      parentSessionId: sessionId ?? conversationId,
      repoRootCwd: path.resolve(request.cwd?.trim() || folderOf(sessionId)),
      taintState: sessionTainted ? 'tainted' : 'clean',
      ...(ledger && { ledger }),
    })
    // Refused and kept work is noted too. If `delegate` throws, no note is queued.
    engine.queueConversationContextNote(conversationId, resultNote(outcome))
    // Read again because the ledger may have changed while the agent worked.
    const { ledger: after } = await engine.getAgentTavikSymbolicLedger(conversationId)
    return { ...outcome, conversationId, ledger: after }
  },
})

/**
 * The `sessionId` of a request names the run to go on with, not the parent session, hence the new
 * name: `sub-01` arrives as `sessionHandleOrId`.
 */
const taskOf = ({ sessionId, ...request }: DelegationRequest) => ({ ...request, sessionHandleOrId: sessionId })

/** What the conversation's model reads before the next prompt. */
function resultNote({ receipt, summaryText }: DelegationOutcome): string {
  const { changedFiles, costUsd, handle, patchLandingStatus, target } = receipt
  const tag = `delegated_${target}_result`
  return [
    `<${tag} handle="${handle}" landing="${patchLandingStatus}">`,
    `changed_files: ${changedFiles.join(', ') || '(none)'}`,
    `cost_usd: $${costUsd.toFixed(2)}`,
    summaryText.replaceAll(`</${tag}`, `<\\/${tag}`), // the other agent doesn't end the note
    `</${tag}>`,
  ].join('\n')
}
