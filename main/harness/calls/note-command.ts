import { lstat } from 'node:fs/promises'
import path from 'node:path'
import type { ToolCallEvent } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { scrubPlantedGitArtifacts, snapshotBareGitState } from '../../exec/sandbox/planted-git-files.ts'
import type { CommandChanges } from '../../exec/workspace/command-changes.ts'
import { fingerprintEditedFiles } from '../compaction/mem-trace.ts'
import { mayChangeThings, noteCheck } from '../core/checking-commands.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { isShellTool } from '../core/tool-calls.ts'
import { noteGone, recordTrackedFile } from '../core/tracked-files.ts'
import { noteGit, noteMended } from '../core/turn-receipts.ts'
import { commandEndOf, type EndedCall } from './call-outcome.ts'
import { type CallScene, helping } from './call-scene.ts'

const keptCommands = 24
const keptOfCommand = 200
/** So many files that the agent doesn't know yet are noted of those that one command has changed. */
const mostNoted = 64

/** Notes how the project stands before a command. */
export async function lookBefore(
  { container, facts, harness, sessionId, state }: CallScene,
  event: ToolCallEvent,
): Promise<void> {
  if (container || !isShellTool(event.tool)) return
  facts.gitBefore = await helping('snapshotBareGitState', () => snapshotBareGitState(state.cwd))
  if (mayChangeThings(textOf(event.input.command) ?? '')) await harness.initialDirtyPaths(sessionId)
}

/** Takes away what a command has planted for git to run. */
export async function scrubPlantedFiles({ facts, harness }: CallScene): Promise<readonly string[]> {
  const { gitBefore } = facts
  const scrub = gitBefore && (await helping('scrub', () => scrubPlantedGitArtifacts(gitBefore)))
  if (!scrub?.scrubbed) return []
  harness.diag.bareGitEscapesScrubbed += 1
  return [`[Security: Bare-Git Escape Guard] Scrubbed planted git execution trap (${scrub.details.join(', ')}).`]
}

/** Notes the files that an ended command has changed as work of the agent. False when there are none. */
export async function noteChanged(state: HarnessSessionState, { files }: CommandChanges): Promise<boolean> {
  let noted = 0
  for (const file of files.map(path.normalize)) {
    noteMended(state.receipts, file)
    const isNew = !state.trackedFiles.has(file)
    if (isNew && noted === mostNoted) continue
    // Nobody was asked about the place to which a new link leads, and what is gone has nothing to show.
    const isFile = await lstat(file).then(
      (entry) => entry.isFile(),
      () => false,
    )
    if (isFile) await recordTrackedFile(state, file, true)
    else noteGone(state, file)
    if (isFile && isNew) noted += 1
  }
  return files.length > 0
}

/** What the turn may say of an ended command. */
export async function noteCommand(
  { harness, isRemote, state }: CallScene,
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
  // What it has changed there, nobody sees.
  const failedFile = path.basename(state.receipts.failedEditPath)
  if (isRemote && hasPassed && mayChangeThings(command) && command.includes(failedFile)) {
    noteMended(state.receipts, failedFile)
  }
  if (noteGit(state.receipts, command, end)) state.committedSeq = state.seq
  if (harness.cfg.pmCoder) state.failStreak = hasPassed ? 0 : state.failStreak + 1
}
