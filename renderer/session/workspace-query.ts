/*
 * Lists one folder of a workspace, from the cloud in a browser and from the host on the desktop.
 * The cloud's answer is checked against the `WorkspaceDirListing` schema, while the host's reply
 * is put into that shape field by field. Both turn their failures into a `WorkspaceQueryError`.
 */
import { Effect } from 'effect'
import { query } from '#platform/page/index.ts'
import { listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { askFor } from '../cloud/client/ask-for.ts'
import { failedAs, WorkspaceQueryError } from '../cloud/client/queries/cloud-query.ts'
import { invokeDesktopIde } from '../host-bridge/desktop-calls.ts'
import { type WorkspaceDirEntry, WorkspaceDirListing } from './workspace.ts'

interface Folder {
  readonly sessionId: string
  /** From the root of the workspace, which has no name. */
  readonly dir: string
  /**
   * Neither way of reading sends it on; it only sets one set of arguments apart from another.
   */
  readonly refresh: number
}

/** What lies in one folder of a session's workspace. */
export const WorkspaceTreeQuery = query<Folder, WorkspaceDirListing, WorkspaceQueryError>(
  'vantrel/WorkspaceTreeQuery',
  {
    staleMs: 5000,
  },
).hosts({
  layerBrowser({ dir, sessionId: given }) {
    const sessionId = given.trim()
    // `dir` is sent even when it is empty, which means the root; a blank `sessionId` is left out
    // altogether.
    const search = new URLSearchParams({ dir, ...(sessionId && { sessionId }) })
    return Effect.mapError(
      askFor(WorkspaceDirListing, 'GET', `/api/workspace/tree?${search}`),
      failedAs(WorkspaceQueryError),
    )
  },
  layerDesktop: ({ dir }) =>
    invokeDesktopIde('ideListDir', { relDir: dir }).pipe(
      Effect.map(({ entries, relDir }) => ({
        cwd: '',
        dir: textOf(relDir) || dir,
        entries: listOf(entries, readEntry),
      })),
      Effect.mapError(({ message }) => new WorkspaceQueryError({ message })),
    ),
})

/**
 * Null for what is not a record. A record with missing fields is still an entry, with empty texts
 * and a size of 0, and it counts as a file unless `isDir` is exactly true.
 */
function readEntry(value: unknown): WorkspaceDirEntry | null {
  const told = recordOf(value)
  if (!told) return null
  return {
    name: textOf(told.name) ?? '',
    path: textOf(told.relPath) ?? '',
    kind: told.isDir === true ? 'dir' : 'file',
    size: numberOf(told.size) ?? 0,
  }
}
