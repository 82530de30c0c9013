import { lstat } from 'node:fs/promises'
import path from 'node:path'
import type { ToolCallEvent } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { scrubPlantedGitArtifacts, snapshotBareGitState } from '../../exec/sandbox/planted-git-files.ts'
import { diffShellWriteTargets, snapshotShellWriteTargets } from '../../exec/sandbox/shell-write-targets.ts'
import { fingerprintEditedFiles } from '../compaction/mem-trace.ts'
import { noteCheck } from '../core/checking-commands.ts'
import { isShellTool, isWritingShellCommand } from '../core/tool-calls.ts'
import { recordTrackedFile } from '../core/tracked-files.ts'
import { noteGit } from '../core/turn-receipts.ts'
import { commandEndOf, type EndedCall, type Outcome } from './call-outcome.ts'
import { type CallScene, helping } from './call-scene.ts'

const keptCommands = 24
const keptOfCommand = 200

/** Notes what a command finds, so that its end can tell what it has changed. */
export async function rememberFiles(
  { container, facts, harness, sessionId, state }: CallScene,
  event: ToolCallEvent,
): Promise<void> {
  if (container || !isShellTool(event.tool)) return
  const { cwd } = state
  const command = textOf(event.input.command) ?? ''
  facts.gitBefore = await helping('snapshotBareGitState', () => snapshotBareGitState(cwd))
  if (!isWritingShellCommand(command)) return
  await harness.initialDirtyPaths(sessionId)
  const trackedRelPaths = [...state.trackedFiles.values()].map(({ relPath }) => relPath)
  facts.filesBefore = await helping('snapshotShellWriteTargets', () =>
    snapshotShellWriteTargets({ cwd, command, trackedRelPaths }),
  )
}

/** Takes away what a command has planted for git to run. */
export async function scrubPlantedFiles({ facts, harness }: CallScene): Promise<readonly string[]> {
  const { gitBefore } = facts
  const scrub = gitBefore && (await helping('scrub', () => scrubPlantedGitArtifacts(gitBefore)))
  if (!scrub?.scrubbed) return []
  harness.diag.bareGitEscapesScrubbed += 1
  return [`[Security: Bare-Git Escape Guard] Scrubbed planted git execution trap (${scrub.details.join(', ')}).`]
}

/** Files that an ended command has changed, from the session's folder. */
export async function changedFiles(scene: CallScene, command: string, outcome: Outcome): Promise<readonly string[]> {
  const { facts, harness, sessionId, state } = scene
  const { filesBefore: before } = facts
  if (!before || outcome !== 'passed') return []
  const { cwd } = state
  const initialDirtyPaths = await harness.initialDirtyPaths(sessionId)
  const changed = await helping('diffShellWriteTargets', () =>
    diffShellWriteTargets({ cwd, command, before, initialDirtyPaths }),
  )
  for (const file of changed ?? []) {
    // Nobody was asked about the place to which a new link leads.
    const isLink = await lstat(path.resolve(cwd, file)).then(
      (stats) => stats.isSymbolicLink(),
      () => false, // gone meanwhile
    )
    if (!isLink) await recordTrackedFile(state, file, true)
  }
  return changed ?? []
}

/** What the turn may say of an ended command. */
export async function noteCommand(
  { harness, state }: CallScene,
  event: EndedCall,
  command: string,
  hasPassed: boolean,
) {
  const { editEpoch } = state
  const repoHash = await fingerprintEditedFiles(state.trackedFiles.values())
  const tracked = { command: command.slice(0, keptOfCommand), exitOk: hasPassed, editEpoch, repoHash }
  state.trackedCmds = [...state.trackedCmds, tracked].slice(-keptCommands)
  const end = commandEndOf(event)
  noteCheck(state, command, end)
  if (noteGit(state.receipts, command, end)) state.committedSeq = state.seq
  if (harness.cfg.pmCoder) state.failStreak = hasPassed ? 0 : state.failStreak + 1
}
