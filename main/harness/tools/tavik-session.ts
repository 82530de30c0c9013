import type { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import type { TavikSymbolicStateLedger } from '../../tavik/core/ledger.ts'
import type { SymbolicLedgerRuntime, TavikSession } from '../../tavik/core/runtimes.ts'
import type { TavikWork } from '../../tavik/core/update-ledger.ts'
import type { HarnessPluginContext } from '../context.ts'
import { checkOf } from '../core/checking-commands.ts'

/** What Agent Tavik's ledger of a session is made of, and kept up to date with. */
export function tavikSession(harness: HarnessPluginContext, sessionID: string): TavikSession & TavikWork {
  const state = harness.sessionState(sessionID)
  const { cwd, originalUserGoal, latestUserTurnText, userSecurityConstraints, trackedFiles, trackedCmds, seq } = state
  return {
    sessionsRoot: harness.folders.sessionsRoot,
    initialPromptText: originalUserGoal || latestUserTurnText,
    trackedFiles: [...trackedFiles.values()],
    sessionID,
    cwd,
    originalUserGoal,
    latestUserTurnText,
    userSecurityConstraints,
    // Others prove nothing of the work.
    trackedCmds: trackedCmds.filter(({ command }) => checkOf(command, { exit: 0 }) === 'passed'),
    seq,
  }
}

export const saveTavikLedger = (
  harness: HarnessPluginContext,
  tavik: AgentTavik,
  runtime: SymbolicLedgerRuntime,
  sessionID: string,
): Promise<TavikSymbolicStateLedger> => tavik.updateSymbolicLedgerAfterStep(runtime, tavikSession(harness, sessionID))
