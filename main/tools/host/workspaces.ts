/*
 * Lists, makes, archives and compares the folders in which agents work. Git and the disk are read
 * anew on each listing; the only state kept here is a map from folder to target branch and archive
 * mark, which the listings merge in. Making a workspace goes from the person's consent through the
 * checkout and the setup script to an optional first session, and each step needs the folder or
 * the permission that came before it. Folders are resolved to absolute paths before they serve as
 * ids, since marks and duplicates are matched by the exact string.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { runGit } from '../../base/git/git.ts'
import { readGitFileDiff } from '../../exec/workspace/git-file-diff.ts'
import { readGitStatus } from '../../exec/workspace/git-status.ts'
import { createGitWorktree, listGitBranchesAndWorktrees } from '../../exec/workspace/git-worktrees.ts'
import type { ConfirmCommand } from './confirm-command.ts'
import { runCommand } from './run-command.ts'
import type { Harness, SessionOperations } from './sessions.ts'

/** Folders in which agents work: those that the person has open, and worktrees of their repositories. */
export interface WorkspaceOperations {
  listRepositories(): Promise<readonly HostRepository[]>
  listWorkspaces(options?: { readonly includeArchived?: boolean }): Promise<readonly HostWorkspace[]>
  /** By folder or name; also archived ones. */
  getWorkspaces(idsOrNames: readonly string[]): Promise<readonly HostWorkspace[]>
  /** Makes a worktree on a new branch. A folder without git is taken as it is. */
  createWorkspace(request: NewWorkspace): Promise<CreatedWorkspace>
  /** They are no longer listed. Nothing on the disk changes. */
  archiveWorkspaces(ids: readonly string[]): Promise<{ readonly archivedIds: readonly string[] }>
  getWorkspaceDiff(request: {
    readonly workspacePath?: string
    readonly statOnly: boolean
    readonly filePath?: string
  }): Promise<{ readonly targetBranch: string; readonly stat: string; readonly diff: string }>
  setTargetBranch(request: {
    readonly workspacePath?: string
    readonly targetBranch: string
  }): Promise<{ readonly ok: true; readonly targetBranch: string }>
}

export interface HostRepository {
  readonly path: string
  readonly displayName: string
  readonly defaultBranch: string
}

export interface HostWorkspace {
  /** The same as the path. */
  readonly id: string
  readonly name: string
  readonly path: string
  readonly repoRoot: string
  readonly branch: string
  /** With which the workspace is to be compared. */
  readonly targetBranch: string
  readonly archived: boolean
}

export interface NewWorkspace {
  readonly repoRoot: string
  readonly name: string
  readonly branch?: string
  /** A shell command line that runs in the new folder, when the person allows it. */
  readonly setupScript?: string
  /** Begins a session there. */
  readonly initialPrompt?: string
  /**
   * Matters only together with a prompt that isn't blank; createWorkspace has a default for it.
   */
  readonly harness?: Harness
}

export interface CreatedWorkspace {
  readonly workspace: HostWorkspace
  /** What the setup script printed before it failed. */
  readonly setupError?: string
  /**
   * Present only when an initial prompt began a session.
   */
  readonly sessionId?: string
}

export interface WorkspaceNeighbours {
  /**
   * A function, because the active folder can change while the operations live on; it is asked
   * again whenever a path is resolved.
   */
  readonly activeFolder: () => string
  /** Newest first. */
  readonly recentFolders: () => readonly string[]
  readonly confirmCommand: ConfirmCommand
  readonly createSession: SessionOperations['createSession']
}

/**
 * The script gets 30 seconds and 4 × 1024 × 1024 = 4,194,304 bytes of output.
 */
const setupLimits = { timeoutMs: 30_000, maxOutputBytes: 4 * 1024 * 1024 }

export function workspaceOperations(neighbours: WorkspaceNeighbours): WorkspaceOperations {
  const { activeFolder, recentFolders, confirmCommand, createSession } = neighbours
  /** What agents have said of a folder; forgotten when the program quits. */
  const marks = new Map<string, { targetBranch: string; archived: boolean }>()
  // Stores the defaults even when they are only read, so the caller always holds the object that
  // is in the map and can change it in place.
  const marksOf = (folder: string) => {
    const known = marks.get(folder) ?? { targetBranch: 'main', archived: false }
    marks.set(folder, known)
    return known
  }
  // A missing path means the active folder, a relative one is taken from there, and an absolute
  // one stands by itself: with /a/b active, '../c' gives /a/c.
  const folderOf = (named?: string) => path.resolve(activeFolder(), named ?? '')
  const workspaceAt = (folder: string, repoRoot: string, branch: string): HostWorkspace => ({
    id: folder,
    name: nameOf(folder),
    path: folder,
    repoRoot,
    branch,
    ...marksOf(folder),
  })

  // Worktrees come before opened folders, and the first entry of an id wins. A folder that is in
  // both therefore keeps the branch git reported instead of the fixed 'main'. A worktree without a
  // branch is shown as 'HEAD'.
  const listAll = async (): Promise<readonly HostWorkspace[]> => {
    const active = activeFolder()
    const { worktrees } = await listGitBranchesAndWorktrees(active)
    const checkedOut = worktrees.map(({ path: folder, branch }) => workspaceAt(folder, active, branch || 'HEAD'))
    const opened = [active, ...recentFolders()].filter((folder) => existsSync(folder))
    const all = [
      ...checkedOut,
      ...opened.map((folder) => workspaceAt(path.resolve(folder), path.resolve(folder), 'main')),
    ]
    const seen = new Set<string>()
    // `add` returns the set, which is truthy, so a first sighting is recorded and kept in one
    // expression.
    return all.filter(({ id }) => !seen.has(id) && seen.add(id))
  }

  return {
    async listRepositories() {
      const folders = new Set([activeFolder(), ...recentFolders()].map((folder) => path.resolve(folder)))
      return [...folders]
        .filter((folder) => existsSync(folder))
        .map((folder) => ({ path: folder, displayName: nameOf(folder), defaultBranch: 'main' }))
    },

    async listWorkspaces({ includeArchived = false } = {}) {
      return (await listAll()).filter(({ archived }) => includeArchived || !archived)
    },

    async getWorkspaces(idsOrNames) {
      const folders = idsOrNames.map((id) => path.resolve(id))
      return (await listAll()).filter(({ id, name }) => folders.includes(id) || idsOrNames.includes(name))
    },

    async createWorkspace({ name: givenName, branch, harness = 'antigravity', initialPrompt, repoRoot, setupScript }) {
      const root = folderOf(repoRoot)
      const name = givenName.trim()
      const command = setupScript?.trim()
      const reason = `Sets up the new workspace “${name}”.`
      // Asked before anything is made, so a refusal leaves no worktree or branch behind. Without a
      // script, or with a blank one, there is no question.
      if (command && !(await confirmCommand({ command, cwd: root, reason }))) {
        throw new Error('The person declined the setup script, so no workspace was made.')
      }
      // Without a branch, the name 'Login' gives 'ws/Login', and a blank name gives 'ws/' with
      // eight random characters. Characters other than word characters, dots, slashes and dashes
      // then become dashes: 'feature/new login' turns into 'feature/new-login'.
      const wanted = branch?.trim() || `ws/${name || randomUUID().slice(0, 8)}`
      const made = await checkOut(root, wanted.replace(/[^\w./-]/g, '-'))
      const setup = command ? await runCommand(command, made.folder, setupLimits) : undefined
      // The folder may have been archived earlier in this run. Its old mark would keep the new
      // workspace out of the listings.
      marksOf(made.folder).archived = false
      // The given name goes into this answer only; it isn't stored, and later listings use the
      // folder's name. A blank one adds nothing, so the folder's name stays.
      const workspace = { ...workspaceAt(made.folder, root, made.branch), ...(name && { name }) }
      // A failed script doesn't undo the workspace: its output is handed back, and a session still
      // begins if there is a prompt. Exit code 0 adds no setupError.
      const created = { workspace, ...(setup?.exitCode && { setupError: setup.output }) }
      if (!initialPrompt?.trim()) return created
      const session = { harness, workspacePath: made.folder, title: givenName, prompt: initialPrompt }
      return { ...created, sessionId: (await createSession(session)).id }
    },

    async archiveWorkspaces(ids) {
      const archivedIds = ids.map((id) => path.resolve(id))
      // Ids aren't checked against the listing, so an unknown folder is marked too and counted in
      // the answer.
      for (const id of archivedIds) marksOf(id).archived = true
      return { archivedIds }
    },

    async getWorkspaceDiff({ workspacePath, statOnly, filePath }) {
      const folder = folderOf(workspacePath)
      const { files } = await readGitStatus(folder)
      const stat = files.map((file) => `${file.status} ${file.path} (+${file.additions}/-${file.deletions})`).join('\n')
      const { targetBranch } = marksOf(folder)
      return { targetBranch, stat, diff: statOnly ? '' : await readDiff(folder, filePath) }
    },

    async setTargetBranch({ workspacePath, targetBranch }) {
      const known = marksOf(folderOf(workspacePath))
      // A blank name goes back to 'main'.
      known.targetBranch = targetBranch.trim() || 'main'
      return { ok: true, targetBranch: known.targetBranch }
    },
  }
}

/**
 * The root folder has an empty base name, so its path is shown instead.
 */
const nameOf = (folder: string) => path.basename(folder) || folder

/**
 * Only where there is no git an agent gets the person's own folder: elsewhere it would work in their checkout unseen. Nobody
 * is asked, so nothing runs that the repository names.
 */
async function checkOut(root: string, branch: string): Promise<{ folder: string; branch: string }> {
  if (!(await listGitBranchesAndWorktrees(root)).isGitRepo) return { folder: root, branch }
  const made = await createGitWorktree(root, branch, { isTrusted: false })
  // Ends the creation before the setup script could run in a folder that doesn't exist.
  if (!made.path) throw new Error(made.error ?? 'The worktree could not be made.')
  return { folder: made.path, branch: made.branch ?? branch }
}

async function readDiff(folder: string, filePath?: string): Promise<string> {
  if (filePath) return (await readGitFileDiff(folder, filePath)).patch
  // Comparing with HEAD takes in staged and unstaged changes, but git leaves untracked files out.
  // When git fails, as in a repository without commits, the diff is empty and the call still
  // succeeds.
  const { ok, stdout } = await runGit(folder, ['diff', '--no-color', 'HEAD'])
  return ok ? stdout : ''
}
