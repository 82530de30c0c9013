/*
 * Gathers, from the session's state and the configuration, what a summary has to carry besides the
 * messages, which the return type leaves to the caller. The newest words of the person are pinned
 * as the goal; the original goal stands in while those are empty.
 */
import type { CompactionSummaryInput } from '../compaction/compaction-summary.ts'
import type { HarnessPluginContext } from '../context.ts'

/** What a summary of a session tells besides its messages. */
export async function summaryInput(
  { cfg, initialDirtyPaths, sessionState }: HarnessPluginContext,
  sessionID: string,
  contextWindowTokens: number,
): Promise<Omit<CompactionSummaryInput, 'messages'>> {
  const dirtyPaths = await initialDirtyPaths(sessionID)
  const state = sessionState(sessionID)
  return {
    cwd: state.cwd,
    trackedFiles: [...state.trackedFiles.values()],
    trackedCmds: state.trackedCmds,
    editEpoch: state.editEpoch,
    initialDirtyPaths: dirtyPaths,
    contextWindowTokens,
    includeMemTrace: cfg.memTrace,
    includeWorkingSet: cfg.postCompactRestore,
    pinnedUserGoal: state.latestUserTurnText || state.originalUserGoal,
    pinnedUserConstraints: state.userSecurityConstraints,
    isForkChild: state.isForkChild,
  }
}
