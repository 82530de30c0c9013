import path from 'node:path'
import type { TavikSubgoal } from '../../tavik/core/ledger.ts'
import { ranCommands } from '../calls/tavik-checks.ts'
import { exitCodeOfCommand } from '../calls/verify-command.ts'
import type { HarnessPluginContext } from '../context.ts'
import { agentTavikProvider } from '../prompt/model-label.ts'

const verifyLimitMs = 5000

/**
 * Runs the checks of reached subgoals whose files the turn has edited, and tells which fail. Only at its end: in the middle of
 * a change to several files they fail as a matter of course.
 */
export async function findBrokenSubgoals(
  harness: HarnessPluginContext,
  sessionID: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { diag, host, neighbours, providerAndContext } = harness
  const runtime = neighbours.tavik?.runtimes.peek(sessionID)
  if (!runtime || providerAndContext(sessionID).providerID !== agentTavikProvider) return
  // They would run here, and without the sandbox that the person wants for commands.
  if (host.getSessionContainer(sessionID) || harness.cfg.hostShellSandbox) return

  const { cwd, editEpoch, receipts, seq, trackedCmds, trackedFiles } = harness.sessionState(sessionID)
  const edited = [...trackedFiles.values()].filter(({ editedSeq }) => editedSeq > receipts.seq)
  const targets = edited.map(({ relPath }) => relPath)
  const known = ranCommands.of(sessionID)
  const isConcerned = ({ id, status, verifyCommand }: TavikSubgoal) =>
    status === 'verified_locked' &&
    known.has(verifyCommand.trim()) &&
    !trackedCmds.some((ran) => ran.editEpoch === editEpoch && ran.command === verifyCommand.trim()) &&
    (runtime.subgoalAffectedPaths.get(id) ?? []).some((file) => targets.some((target) => isSameFile(target, file)))

  const notes: string[] = []
  for (const { id, title, verifyCommand } of runtime.landmarkGuard.exportSubgoals().filter(isConcerned)) {
    const exit = await exitCodeOfCommand(verifyCommand, cwd, { withinMs: verifyLimitMs, signal })
    if (exit === undefined) continue
    const { regressedLockedSubgoal } = runtime.landmarkGuard.recordStepCheck(id, exit, seq)
    if (!regressedLockedSubgoal) continue
    diag.tavikLandmarkRegressions += 1
    notes.push(
      `[Tavik Landmark Regression: editing ${targets.join(', ')} broke locked subgoal '${title}' (\`${verifyCommand}\` exit=${exit}). Restore invariant immediately.]`,
    )
  }
  return notes.join('\n') || undefined
}

const isSameFile = (target: string, file: string) =>
  target === file || target.endsWith(`/${file}`) || path.basename(target) === path.basename(file)
