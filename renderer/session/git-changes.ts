import { Effect } from 'effect'
import type { GitFileChange } from '#shared/contracts/git.ts'
import { booleanOf, recordOf, textOf } from '#shared/json/fields.ts'
import { list, number, oneOf, recordReader, text } from '#shared/json/readers.ts'
import { type DesktopBridgeError, invokeDesktopIde } from '../host-bridge/desktop-calls.ts'
import type { DiffFile, WorkspaceDiff } from './workspace.ts'

/** Each diff costs the host a process or two. */
const DIFFS_AT_ONCE = 6

/** What has changed in the working folder since its last commit, with the patch of each file. */
export const fetchIdeGitChanges: Effect.Effect<WorkspaceDiff, DesktopBridgeError> = Effect.gen(function* () {
  const { cwd, branch, isGitRepo, files: changed } = readStatus((yield* invokeDesktopIde('ideGitStatus')).git)
  const files = yield* Effect.forEach(changed.filter(isFile), withPatch, { concurrency: DIFFS_AT_ONCE })
  const rawDiff = files.map(({ patch }) => patch).join('\n')
  return { cwd, branch, isGitRepo, clean: files.length === 0, files, rawDiff, diffSource: 'uncommitted' }
})

type Change = Omit<DiffFile, 'patch'> & Pick<GitFileChange, 'isDirectory'>

/** A file whose diff can't be read is listed without one. */
const withPatch = ({ isDirectory: _, ...file }: Change): Effect.Effect<DiffFile> =>
  invokeDesktopIde('ideGitDiff', { path: file.path }).pipe(
    Effect.map(({ patch }) => textOf(patch) ?? ''),
    Effect.catch(() => Effect.succeed('')),
    Effect.map((patch) => ({ ...file, patch })),
  )

const isFile = ({ path, isDirectory }: Change) => path.trim() !== '' && !path.trim().endsWith('/') && !isDirectory

const readChange = recordReader<Change>({
  path: text(),
  status: oneOf(['modified', 'added', 'deleted', 'renamed', 'untracked'], 'modified'),
  additions: number(),
  deletions: number(),
  isDirectory: (value) => value === true || undefined,
})

const readStatus = recordReader({
  cwd: text(),
  branch: text(),
  isGitRepo: (value) => booleanOf(value) ?? false,
  files: list((file) => recordOf(file) && readChange(file)),
})
