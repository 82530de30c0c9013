/*
 * Answers the requests that pages make about the repository of the active folder. Parameters come
 * as untyped JSON, so the handlers turn them into text or a known choice before they pass them on.
 * Requests that alter files, index or commits mostly go through `change`, which runs one operation
 * and then reads the status anew. Switching a branch and making a worktree also list branches and
 * worktrees afterwards, so that the answer shows where things stand now.
 */
import type { GitCalls } from '#shared/ipc/calls/git.ts'
import { type JsonRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { checkGitBusyState } from './checkpoint-git.ts'
import {
  commitGitChanges,
  discardGitFileChange,
  type GitOutcome,
  initGitRepository,
  stageAllGitFiles,
  stageGitFile,
  switchGitBranch,
  unstageAllGitFiles,
  unstageGitFile,
} from './git-changes.ts'
import { deleteGitCheckpoint, listGitCheckpoints, restoreGitCheckpoint, saveGitCheckpoint } from './git-checkpoints.ts'
import { readGitFileDiff } from './git-file-diff.ts'
import { createGitWorktree, listGitBranchesAndWorktrees } from './git-worktrees.ts'
import type { WorkspaceHost } from './workspace-host.ts'

/**
 * `ok` is required beside whatever else an operation reports, so a refusal comes back as an answer
 * with `ok: false`.
 */
type Handler = (host: WorkspaceHost, said: JsonRecord) => Promise<{ ok: boolean } & JsonRecord>

/** What pages do with the repository of the active folder. */
export const gitInvokes = invokeFamily<GitCalls, WorkspaceHost>({
  async ideGitStatus({ windowBus }, { fresh }) {
    // Only a literal `true` counts; a text such as "true" asks for no fresh status.
    return { ok: true, git: await windowBus.refreshGitStatusAndPush({ fresh: fresh === true }) }
  },
  async ideGitDiff({ activeCwd, windowBus }, { path, mode }) {
    const { cwd, files = [] } = windowBus.lastGitSnapshot ?? {}
    // Paths are relative to the folder they were read in, so a snapshot of another folder says
    // nothing about this one. Without a snapshot this is false, and `readGitFileDiff` finds out
    // from git whether the file is new.
    const isUntracked = cwd === activeCwd && files.some((file) => file.path === path && file.status === 'untracked')
    const shown = mode === 'staged' ? 'staged' : 'working'
    return { ...(await readGitFileDiff(activeCwd, textOf(path) ?? '', shown, isUntracked)) }
  },

  ideGitStage: change((folder, { path }) => stageGitFile(folder, textOf(path) ?? '')),
  ideGitUnstage: change((folder, { path }) => unstageGitFile(folder, textOf(path) ?? '')),
  ideGitStageAll: change(stageAllGitFiles),
  ideGitUnstageAll: change(unstageAllGitFiles),
  ideGitDiscard: change((folder, { path, status }) => discardGitFileChange(folder, textOf(path) ?? '', textOf(status))),
  ideGitCommit: change((folder, { message }) => commitGitChanges(folder, textOf(message) ?? '')),
  ideGitInit: change(initGitRepository),

  ideGitWorktrees: async ({ activeCwd }) => ({ ok: true, ...(await listGitBranchesAndWorktrees(activeCwd)) }),
  async ideGitSwitchBranch(context, params) {
    const switched = await switchBranch(context, params)
    // Listed after the switch and also when it failed, so `currentBranch` is the one that is
    // really checked out.
    return { ...switched, ...(await listGitBranchesAndWorktrees(context.activeCwd)) }
  },
  async ideGitCreateWorktree(context, { branch }) {
    const created = await createGitWorktree(context.activeCwd, textOf(branch) ?? '')
    // This changes the active folder, which is why `context` isn't taken apart here: the next line
    // has to read `activeCwd` again to list from the new worktree.
    if (created.path) context.applyWorkingDirectory(created.path)
    return { ...created, ...(await listGitBranchesAndWorktrees(context.activeCwd)) }
  },

  async ideGitBusyCheck({ activeCwd }) {
    const state = await checkGitBusyState(activeCwd)
    return state.busy ? { ok: false, error: state.reason, ...state } : { ok: true, ...state }
  },
  ideGitCheckpointSave: ({ activeCwd }, { checkpointId, message }) =>
    saveGitCheckpoint(activeCwd, textOf(checkpointId) ?? `cp-${Date.now()}`, trimmedTextOf(message)),
  async ideGitCheckpointRestore({ activeCwd, windowBus }, { checkpointId }) {
    const restored = await restoreGitCheckpoint(activeCwd, textOf(checkpointId) ?? '')
    // The status is read again even when restoring failed.
    return { ...restored, git: await windowBus.refreshGitStatusAndPush({ fresh: true }) }
  },
  ideGitCheckpointList: async ({ activeCwd }) => ({ checkpoints: await listGitCheckpoints(activeCwd) }),
  async ideGitCheckpointDelete({ activeCwd }, { checkpointId }) {
    const id = textOf(checkpointId) ?? ''
    const ok = await deleteGitCheckpoint(activeCwd, id)
    // Spreading `false` adds nothing, so `error` is there only on failure.
    return { ok, checkpointId: id, ...(!ok && { error: `Checkpoint not found: ${id}` }) }
  },
})

/** Answers with the state after the change, which all pages get too. */
function change(make: (folder: string, params: JsonRecord) => Promise<GitOutcome>): Handler {
  return async ({ activeCwd, windowBus }, params) => {
    const outcome = await make(activeCwd, params)
    // Runs after a failed change too, and must wait for `make`, or the status could be the one
    // from before.
    return { ...outcome, git: await windowBus.refreshGitStatusAndPush({ fresh: true }) }
  }
}

/**
 * Stands below the table that uses it, which works because `ideGitSwitchBranch` reads it only when
 * called. `change` is called while the table is being built, so it has to remain a hoisted
 * function declaration.
 */
const switchBranch = change((folder, { branch }) => switchGitBranch(folder, textOf(branch) ?? ''))
