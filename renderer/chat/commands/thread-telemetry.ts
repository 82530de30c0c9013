/*
 * Collects what the cloud can tell about a session and reads single workspace files for the
 * preview. `readThreadTelemetry` works out which requests make sense, sends them together through
 * `readJson`, and shapes the records into one result. Nothing here fails towards the caller: a
 * reading that is skipped, late or broken counts as an empty record, and a file that can't be read
 * gives an answer with `ok` false.
 */
import { Effect } from 'effect'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { fileNameOf } from '../../base/file-names.ts'
import { cloudRequest } from '../../cloud/http-json.ts'
import type { RsiLoop } from '../../rsi/records.ts'
import { loopOfSnapshot } from '../../rsi/reply-reports.ts'
import type { ChatInfoConnector } from '../chat-info/connectors-section.tsx'
import { type ChatInfoOutputItem, fileKindForPath } from '../chat-info/output-item.ts'

/** What the cloud knows of a session besides its transcript. */
export interface ThreadTelemetry {
  readonly connectors: readonly ChatInfoConnector[]
  readonly diffFiles: readonly ChatInfoOutputItem[]
  readonly additions: number
  readonly deletions: number
  /**
   * Can be larger than the length of `diffFiles`, which leaves out files without a path.
   */
  readonly changedFileCount: number
  readonly gitBranch: string | null
  readonly prUrl: string | null
  readonly prNumber: number | null
  /** As the session's messages tell it. */
  readonly rsiLoop: RsiLoop | null
}

/**
 * Decides which requests are sent: the connections need only a sign-in, the project's connectors
 * also a project, and the other three a session that has a workspace and isn't an empty chat.
 */
export interface ThreadToRead {
  readonly sessionId: string
  readonly signedIn: boolean
  readonly isEmptyChat: boolean
  readonly projectId: string | null
}

/** Reads all of it at once. What can't be read is missing until the next time. */
export const readThreadTelemetry = ({ sessionId, signedIn, isEmptyChat, projectId }: ThreadToRead) => {
  // Either the encoded id or `false`. The `false` carries through the `&&` in the paths below, and
  // `readJson` then sends nothing.
  const session = !isEmptyChat && hasWorkspace(sessionId) && encodeURIComponent(sessionId)
  const project = signedIn && projectId && encodeURIComponent(projectId)
  return Effect.all(
    {
      connections: readJson(signedIn && '/api/oauth-connections'),
      ofProject: readJson(project && `/api/projects/${project}/mcp/connectors`),
      diff: readJson(session && `/api/workspace/diff?sessionId=${session}`),
      git: readJson(session && `/api/workspace/git/status?sessionId=${session}`),
      snapshot: readJson(session && `/api/sessions/${session}/snapshot`),
    },
    { concurrency: 'unbounded' },
  ).pipe(
    Effect.map(({ connections, ofProject, diff, git, snapshot }): ThreadTelemetry => {
      return {
        connectors: connectorsOf(connections, ofProject),
        ...changesOf(diff),
        gitBranch: trimmedTextOf(git.branch) ?? null,
        prUrl: trimmedTextOf(git.prUrl) ?? null,
        prNumber: numberOf(git.prNumber) ?? null,
        rsiLoop: loopOfSnapshot(snapshot),
      }
    }),
  )
}

/**
 * Holds for each request by itself. One that takes longer is treated like a failed one, so it
 * can't hold up or spoil the others.
 */
const LOOKED_AT_WITHIN = '10 seconds'

/** `demo` names a session that only shows what one looks like. */
const hasWorkspace = (sessionId: string) => sessionId.trim() !== '' && sessionId !== 'demo'

/** Without a path there is nothing to read. */
const readJson = (path: string | false | null): Effect.Effect<JsonRecord> =>
  path
    ? cloudRequest('GET', path).pipe(
        Effect.timeout(LOOKED_AT_WITHIN),
        Effect.map((answer) => recordOf(answer) ?? {}),
        Effect.catch(() => Effect.succeed({})),
      )
    : Effect.succeed({})

function connectorsOf(connections: JsonRecord, ofProject: JsonRecord): readonly ChatInfoConnector[] {
  // The person's own connections must say 'connected', whereas a project's connector counts unless
  // `enabled` is exactly `false`.
  const own = listOf(connections.connections, recordOf).filter(({ status }) => status === 'connected')
  // The order matters: own connections come first and therefore win over a project's connector
  // with the same key.
  const found = [
    ...own.map(({ provider: told, connectionId, displayName }) => {
      const provider = textOf(told) || 'custom_mcp'
      // A provider without a display name or label shows its own name, so `my_tool` becomes `my
      // tool`.
      const name = trimmedTextOf(displayName) ?? providerLabels[provider] ?? provider.replaceAll('_', ' ')
      return { provider, name, id: textOf(connectionId) }
    }),
    ...listOf(ofProject.connectors, recordOf)
      .filter(({ enabled }) => enabled !== false)
      .flatMap(({ id, name }) =>
        textOf(name) ? [{ provider: 'custom_mcp', name: textOf(name)!, id: textOf(id) }] : [],
      ),
  ]
  const first = new Map<string, ChatInfoConnector>()
  for (const { provider, name, id } of found) {
    // Case doesn't count. An own `custom_mcp` named `Search` and a project's `search` both give
    // `custom_mcp:search`, and the later one is dropped.
    const key = `${provider}:${name}`.toLowerCase()
    // The size is taken before the entry is added, so a third entry from `slack` without an id
    // gets `slack-2`. An empty id is replaced, too.
    if (!first.has(key)) first.set(key, { id: id || `${provider}-${first.size}`, name, provider, connected: true })
  }
  return [...first.values()]
}

const providerLabels: Readonly<Record<string, string>> = {
  google_drive: 'Google Drive',
  google_workspace: 'Google Workspace',
  dropbox: 'Dropbox',
  slack: 'Slack',
  notion: 'Notion',
  github: 'GitHub',
  linear: 'Linear',
  figma: 'Figma',
  jira: 'Jira',
  custom_mcp: 'Custom MCP',
}

function changesOf(diff: JsonRecord) {
  const files = listOf(diff.files, recordOf).map(({ additions, deletions, path, patch }) => ({
    path: textOf(path) ?? '',
    additions: numberOf(additions) ?? 0,
    deletions: numberOf(deletions) ?? 0,
    patch: textOf(patch),
  }))
  // The totals cover every file record, also those without a path. Missing numbers have been set
  // to 0 above, which keeps the sums from becoming NaN.
  return {
    changedFileCount: files.length,
    additions: files.reduce((sum, { additions }) => sum + additions, 0),
    deletions: files.reduce((sum, { deletions }) => sum + deletions, 0),
    diffFiles: files
      .filter(({ path }) => path.trim() !== '')
      .map((file): ChatInfoOutputItem => {
        const { path } = file
        // The spread adds the path, both counts and the patch to the entry.
        return { id: `diff-${path}`, name: fileNameOf(path), kind: fileKindForPath(path), source: 'diff', ...file }
      }),
  }
}

/** A file of a session's workspace, for the preview. */
export const readThreadFile = ({ sessionId, path }: { sessionId: string; path: string }) => {
  // Gives failures the same fields as a success, so the preview can check `ok` alone.
  const failed = (error: string) => ({ path, ok: false, content: null, truncated: false, error })
  if (!hasWorkspace(sessionId)) return Effect.succeed(failed('File preview unavailable.'))
  const query = `sessionId=${encodeURIComponent(sessionId)}&path=${encodeURIComponent(path)}`
  return cloudRequest('GET', `/api/workspace/file?${query}`).pipe(
    Effect.timeout(LOOKED_AT_WITHIN),
    Effect.map((answer) => {
      const { content, truncated } = recordOf(answer) ?? {}
      // An answer without text content is shown as an empty file, not as a failure.
      return { path, ok: true, content: textOf(content) ?? '', truncated: truncated === true, error: null }
    }),
    Effect.catch(() => Effect.succeed(failed("Couldn't load file preview."))),
  )
}
