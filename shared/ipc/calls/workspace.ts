/*
 * Types alone, with nothing left at run time: the calls by which a page reads and changes the
 * workspace, and the shapes of their answers. A page gets the whole state at once from
 * `ideGetState`, while the calls that change settings answer with just the settings and the local
 * model. Parts of the state that are optional may be missing from an answer, so a page has to do
 * without them.
 */
import type { UpdateState } from '../../contracts/build.ts'
import type { ChatStates } from '../../contracts/chat-state.ts'
import type { GitFileChange, GitStatusSnapshot, GitWorktree } from '../../contracts/git.ts'
import type { LocalModelSnapshot } from '../../contracts/local-model.ts'
import type { DesktopPrefs, PageSettings } from '../../contracts/prefs.ts'
import type { PendingPermission, QuestionRequest } from '../../contracts/questions.ts'
import type { ExternalApp } from './files.ts'
import type { ProviderStates } from './providers.ts'

/** All that a page shows of the workspace when it opens. Features add shares of their own. */
export interface WorkspaceState extends Partial<ProviderStates> {
  platform: 'desktop'
  cwd: string
  recentCwds: readonly string[]
  prefs: Readonly<DesktopPrefs>
  externalApps?: readonly ExternalApp[]
  localModel?: LocalModelSnapshot
  /**
   * `isGitRepo` and `files` are there in every answer, even without a repository; the rest of the
   * snapshot has to be checked before use.
   */
  git: Partial<GitStatusSnapshot> & { isGitRepo: boolean; files: readonly GitFileChange[] }
  branches: readonly string[]
  worktrees: readonly GitWorktree[]
  chatStates?: ChatStates
  pendingPermissions: readonly PendingPermission[]
  pendingQuestions: readonly QuestionRequest[]
  /**
   * Has to be narrowed by whoever reads it, as the type promises nothing about its shape.
   */
  diagnostics: unknown
  updater: UpdateState
  version: string
  channel: string
  commit: string
  isDevBuild: boolean
  appVersionLabel: string
  os: string
  versions: Readonly<Record<string, string | undefined>>
  windowCount: number
}

export interface LogEntry {
  /** ISO 8601, in UTC. */
  readonly at: string
  readonly level: string
  readonly scope: string
  readonly message: string
}

interface PrefsAnswer {
  prefs: Readonly<DesktopPrefs>
  localModel: LocalModelSnapshot
}

/** The state of the workspace, settings, windows and logs. */
export interface WorkspaceCalls {
  ideGetState(): WorkspaceState
  ideSetPrefs(patch: Partial<PageSettings>): PrefsAnswer
  ideSetPreferences(patch: Partial<PageSettings>): PrefsAnswer
  idePreviewTheme(said: { colorTheme?: string }): void
  ideNewWindow(): { windowCount: number }
  ideCheckUpdate(): void
  /**
   * Both fields are optional, so a caller checks `canceled` and `path` before using either.
   */
  ideExportDiagnostics(): { path?: string; canceled?: boolean }
  ideLogs(): { logPath: string; entries: readonly LogEntry[] }
}
