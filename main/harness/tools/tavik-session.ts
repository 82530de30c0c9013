import type { HarnessPluginContext } from '../context.ts'
import type { TavikCore, TavikLedger, TavikRuntime, TavikSession, TavikWork } from '../tavik-neighbours.ts'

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
    trackedCmds,
    seq,
  }
}

export const saveTavikLedger = (
  harness: HarnessPluginContext,
  tavik: TavikCore,
  runtime: TavikRuntime,
  sessionID: string,
): Promise<TavikLedger> => tavik.updateSymbolicLedgerAfterStep(runtime, tavikSession(harness, sessionID))
