/*
 * Browses, reads, writes and commits the files of one cloud conversation over HTTP, and keeps the
 * last known git state beside the session id. Failed checks and bad answers become results with ok
 * false and a text; searchFiles instead falls back to filtering a listing of the tree. Git changes
 * pass through changeGit, which posts the action and then lets refreshGit read the diff and the
 * status again, merged by toSnapshot. The session id may change while a request is under way, so
 * refreshGit compares it before storing what came back.
 */
import type { GitWorktree } from '#shared/contracts/git.ts'
import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { cloudErrorMessage, isGood, type RequestJson, toldBy } from './cloud-call.ts'

/**
 * One state of the repository, merged from two answers. The changes are listed as unstaged
 * throughout, as there is no staging step here: a commit is a single action sent to the cloud.
 */
export interface CloudGitSnapshot {
  readonly isGitRepo: boolean
  readonly branch: string
  readonly totalAdditions: number
  readonly totalDeletions: number
  readonly files: readonly {
    readonly path: string
    readonly status: string
    readonly staged: false
    readonly unstaged: true
    readonly additions: number
    readonly deletions: number
  }[]
  /** By path. */
  readonly patches: Readonly<Record<string, string>>
}

/**
 * Shared by all workspaces and handed out as it is, so it must not be altered; a new state
 * replaces the whole object.
 */
const noGit: CloudGitSnapshot = {
  isGitRepo: false,
  branch: '',
  totalAdditions: 0,
  totalDeletions: 0,
  files: [],
  patches: {},
}

const SELECT_FIRST = 'Select a Cloud conversation first.'
const MOST_FOUND = 100
const USUALLY_FOUND = 30

/** The files and the repository of a conversation in the cloud. */
export class CloudWorkspace {
  readonly #request: RequestJson
  /** Empty when there is none. */
  sessionId: string
  /**
   * Stands until an answer or an event names another folder. A blank one in an answer leaves it as
   * it was.
   */
  cwd = '/workspace'
  git = noGit
  branches: readonly string[] = []
  worktrees: readonly GitWorktree[] = []

  constructor(request: RequestJson, sessionId: string) {
    this.#request = request
    this.sessionId = sessionId
  }

  /** Goes to another conversation. */
  enter(sessionId: string): void {
    // The old git state, branches and worktrees go at once, so that nothing of the former
    // conversation is shown under the new id while refreshGit is still waiting.
    this.sessionId = sessionId
    this.git = noGit
    this.branches = []
    this.worktrees = []
  }

  async listDir(relDir: string): Promise<IdeInvokeResult> {
    if (!this.sessionId) return failed('Start or select a Cloud conversation to browse workspace files.')
    // The tree is asked with paths relative to the root: '/src' becomes 'src', and '/' becomes '',
    // which stands for the root itself.
    const dir = withoutRoot(relDir)
    const answer = await this.#tree(dir)
    if (!isGood(answer)) return failed(cloudErrorMessage(answer, 'Unable to read Cloud workspace'))
    this.cwd = trimmedTextOf(answer.json?.cwd) ?? this.cwd
    // Folders come first, then names in local order. For a folder a and a file b the first
    // difference is 0 - 1 = -1, which puts a ahead; two of a kind give 0 and leave it to the
    // names.
    const entries = listOf(answer.json?.entries, recordOf)
      .map((entry) => ({
        name: textOf(entry.name) ?? '',
        relPath: textOf(entry.path) ?? textOf(entry.relPath) ?? '',
        isDir: entry.kind === 'dir' || entry.isDir === true,
        size: numberOf(entry.size) ?? 0,
      }))
      .sort((a, b) => Number(b.isDir) - Number(a.isDir) || a.name.localeCompare(b.name))
    return { ok: true, relDir: textOf(answer.json?.dir) ?? dir, entries }
  }

  async searchFiles(asked: string, wanted: number): Promise<IdeInvokeResult> {
    if (!this.sessionId) return { ok: true, files: [] }
    const query = asked.trim()
    // Zero or NaN means no wish and gives 30. Other numbers are held between 1 and 100: 500
    // becomes 100, and -5 becomes 1.
    const limit = Math.min(MOST_FOUND, Math.max(1, wanted || USUALLY_FOUND))
    // Spreading an empty string adds no keys, so q is left out of the address when the query is
    // blank.
    const search = new URLSearchParams({ ...(query && { q: query }), limit: String(limit) })
    const found = toldBy(await this.#request('GET', `${this.sessionPath('mentions/files')}?${search}`))
    if (found)
      return { ok: true, files: listOf(found.files, (file) => textOf(file) || textOf(recordOf(file)?.path) || null) }
    // Without a usable search answer, the listing of the root folder is filtered here instead. It
    // covers what that one answer holds, and folders are left out.
    const listed = toldBy(await this.#tree(''))
    const files = listOf(listed?.entries, (value) => {
      const entry = recordOf(value)
      const path = entry?.kind === 'dir' ? undefined : textOf(entry?.path)
      // Upper and lower case are the same here. An empty query is part of any path, so it keeps
      // all the files listed.
      return path?.toLowerCase().includes(query.toLowerCase()) ? path : null
    })
    // Blank paths go before the cut, so that they don't use up places in the limit.
    return { ok: true, files: files.filter(Boolean).slice(0, limit) }
  }

  async readFile(relPath: string): Promise<IdeInvokeResult> {
    const path = withoutRoot(relPath)
    if (!this.sessionId) return failed(SELECT_FIRST)
    if (!path) return failed('File path is required.')
    const search = new URLSearchParams({ sessionId: this.sessionId, path })
    const answer = await this.#request('GET', `/api/workspace/file?${search}`)
    if (!isGood(answer)) return failed(cloudErrorMessage(answer, 'Unable to read file'))
    // A file without content in the answer is shown as empty, with 0 lines. If no byte count is
    // told, the length of the string stands in for the size.
    const content = textOf(answer.json?.content) ?? ''
    return {
      ok: true,
      relPath: textOf(answer.json?.path) ?? path,
      content,
      truncated: answer.json?.truncated === true,
      binary: false,
      lineCount: linesIn(content),
      size: numberOf(answer.json?.bytes) ?? content.length,
    }
  }

  async writeFile(relPath: string, content: string): Promise<IdeInvokeResult> {
    const path = withoutRoot(relPath)
    if (!this.sessionId) return failed(SELECT_FIRST)
    const answer = await this.#request('PUT', '/api/workspace/file', { sessionId: this.sessionId, path, content })
    if (!isGood(answer)) return failed(cloudErrorMessage(answer, 'Failed to save file'))
    const size = numberOf(answer.json?.bytes) ?? content.length
    return { ok: true, relPath: path, lineCount: linesIn(content), size }
  }

  /** Lets the cloud do something with the repository, and reads how it is then. */
  async changeGit(action: JsonRecord, fallback: string): Promise<IdeInvokeResult> {
    // The action is spread last, so a sessionId inside it would win over the current one. The
    // callers in this class pass none, and they check the session before they come here.
    const answer = await this.#request('POST', '/api/workspace/git/action', { sessionId: this.sessionId, ...action })
    if (!isGood(answer)) return failed(cloudErrorMessage(answer, fallback))
    // Read after the action has been answered, since a commit or a branch switch changes what the
    // diff and the status say.
    return { ok: true, git: await this.refreshGit() }
  }

  async commit(message: string): Promise<IdeInvokeResult> {
    if (!this.sessionId) return failed(SELECT_FIRST)
    if (!message.trim()) return failed('Commit message is required.')
    return this.changeGit({ action: 'commit', commitMessage: message.trim() }, 'Commit failed')
  }

  async changeBranch(branch: string, change: JsonRecord, fallback: string): Promise<IdeInvokeResult> {
    if (!this.sessionId || !branch.trim()) return failed('Session and branch name are required.')
    // The trimmed name comes after the change, so it wins over a branch in there.
    return this.changeGit({ ...change, branch: branch.trim() }, fallback)
  }

  /** Without a path, the changes of all files. */
  async diff(path: string): Promise<IdeInvokeResult> {
    // A patch already held for this path is used without a request. An unknown path, or none,
    // costs a refresh; a path that still has no patch afterwards gives an empty text.
    const { patches } = path && this.git.patches[path] ? this.git : await this.refreshGit()
    return { ok: true, patch: path ? (patches[path] ?? '') : Object.values(patches).join('\n') }
  }

  async refreshGit(): Promise<CloudGitSnapshot> {
    // Taken before the wait, so that it can be compared with the field once the answers are in.
    const { sessionId } = this
    if (!sessionId) {
      this.git = noGit
      return noGit
    }
    const search = new URLSearchParams({ sessionId })
    // Both questions go out at the same time. Either result may be undefined, and toSnapshot then
    // works with the other.
    const [diff, status] = await Promise.all(
      ['diff', 'git/status'].map(async (part) =>
        toldBy(await this.#request('GET', `/api/workspace/${part}?${search}`)),
      ),
    )
    const snapshot = toSnapshot(diff, status)
    // The person may be in another conversation by now.
    if (sessionId !== this.sessionId) return this.git
    // Fields are written only from here on, after the check on the session, so a late answer can't
    // overwrite the folder or branches of the conversation entered meanwhile.
    this.cwd = trimmedTextOf(diff?.cwd) ?? trimmedTextOf(status?.cwd) ?? this.cwd
    // If the status carries no list, the known branches stay; an empty list does clear them.
    if (Array.isArray(status?.branches)) this.#takeBranches(listOf(status.branches, recordOf))
    this.git = snapshot
    return snapshot
  }

  /**
   * Entries without a name are dropped. Remote ones are kept out of the branches, but any named
   * entry with a worktreePath becomes a worktree: a local 'main' without such a path ends up in
   * branches alone.
   */
  #takeBranches(told: readonly JsonRecord[]) {
    const named = told.filter(({ name }) => textOf(name))
    this.branches = named.filter(({ isRemote }) => isRemote !== true).map(({ name }) => String(name))
    this.worktrees = named.flatMap(({ current, name, worktreePath }) => {
      const path = textOf(worktreePath)
      return path ? [{ path, branch: String(name), head: '', isCurrent: current === true }] : []
    })
  }

  /**
   * The id is encoded so that a slash in it can't add a path segment: 'a/b' becomes 'a%2Fb'.
   * Another session may be named, as the approval of a permission does.
   */
  sessionPath(part: string, sessionId: string = this.sessionId): string {
    return `/api/sessions/${encodeURIComponent(sessionId)}/${part}`
  }

  #tree(dir: string) {
    return this.#request('GET', `/api/workspace/tree?${new URLSearchParams({ sessionId: this.sessionId, dir })}`)
  }
}

export const failed = (error: string): IdeInvokeResult => ({ ok: false, error })

const withoutRoot = (path: string) => path.replace(/^\/+/, '')
/**
 * Counts pieces between line breaks, so 'a\nb' has 2 lines, and 'a\n' has 2 as well because of the
 * empty piece at the end. Empty content has 0.
 */
const linesIn = (content: string) => (content ? content.split('\n').length : 0)

/**
 * Merges the two answers. Files, patches and totals come from the diff alone, while the branch and
 * the repository flag may also come from the status. The totals are summed from the files:
 * additions of 3 and 4 give 7.
 */
function toSnapshot(diff: JsonRecord | undefined, status: JsonRecord | undefined): CloudGitSnapshot {
  const told = listOf(diff?.files, recordOf)
  const files = told.map((file) => ({
    path: textOf(file.path) ?? '',
    status: textOf(file.status) ?? 'modified',
    staged: false as const,
    unstaged: true as const,
    additions: numberOf(file.additions) ?? 0,
    deletions: numberOf(file.deletions) ?? 0,
  }))
  // A file without a path or patch gets no entry here, though it stays in the list of files. If a
  // path comes twice, the later patch is kept.
  const patches = told.flatMap(({ patch, path }) => (textOf(path) && textOf(patch) ? [[path, patch]] : []))
  return {
    isGitRepo: diff?.isGitRepo === true || status?.isGitRepo === true,
    branch: textOf(diff?.branch) ?? textOf(status?.branch) ?? '',
    totalAdditions: files.reduce((sum, { additions }) => sum + additions, 0),
    totalDeletions: files.reduce((sum, { deletions }) => sum + deletions, 0),
    files,
    patches: Object.fromEntries(patches),
  }
}
