/*
 * Asks the desktop host what has changed in the working folder and turns its loosely typed reply
 * into a `WorkspaceDiff`. The status call comes first and gives the list of files; then a patch is
 * fetched for each file, with a bounded number of calls open. Only a failed status call fails the
 * whole: a patch that can't be read becomes an empty one.
 */
import { Effect } from 'effect'
import type { GitFileChange } from '#shared/contracts/git.ts'
import { booleanOf, recordOf, textOf } from '#shared/json/fields.ts'
import { list, number, oneOf, recordReader, text } from '#shared/json/readers.ts'
import { type DesktopBridgeError, invokeDesktopIde } from '../host-bridge/desktop-calls.ts'
import type { DiffFile, WorkspaceDiff } from './workspace.ts'

/** Each diff costs the host a process or two. */
const DIFFS_AT_ONCE = 6

/** Which files of the working folder have changed since its last commit. */
export const fetchIdeGitStatus = Effect.fnUntraced(function* (how: { fresh?: boolean } = {}) {
  const { files, ...status } = readStatus((yield* invokeDesktopIde('ideGitStatus', how)).git)
  return { ...status, files: files.filter(isFile) }
})

/** The same with the patch of each file. */
export const fetchIdeGitChanges: Effect.Effect<WorkspaceDiff, DesktopBridgeError> = Effect.gen(function* () {
  const { cwd, branch, isGitRepo, files: changed } = yield* fetchIdeGitStatus()
  const files = yield* Effect.forEach(changed, withPatch, { concurrency: DIFFS_AT_ONCE })
  // `Effect.forEach` keeps the order of the list whichever patch arrives first, so `rawDiff` runs
  // in the same order as `files`.
  const rawDiff = files.map(({ patch }) => patch).join('\n')
  return { cwd, branch, isGitRepo, clean: files.length === 0, files, rawDiff, diffSource: 'uncommitted' }
})

type Change = Omit<DiffFile, 'patch'> & Pick<GitFileChange, 'isDirectory'>

/**
 * `isDirectory` only served to filter the list and is no field of a `DiffFile`, so it is taken off
 * here.
 */
const withPatch = ({ isDirectory: _, ...file }: Change): Effect.Effect<DiffFile> =>
  Effect.map(fetchIdeGitPatch(file.path), (patch) => ({ ...file, patch }))

/** Empty when it can't be read. */
export const fetchIdeGitPatch = (path: string): Effect.Effect<string> =>
  Effect.match(invokeDesktopIde('ideGitDiff', { path }), {
    onSuccess: ({ patch }) => textOf(patch) ?? '',
    onFailure: () => '',
  })

/**
 * The path is trimmed for the test only and is passed on as the host gave it.
 */
const isFile = ({ path, isDirectory }: Change) => path.trim() !== '' && !path.trim().endsWith('/') && !isDirectory

const readChange = recordReader<Change>({
  path: text(),
  status: oneOf(['modified', 'added', 'deleted', 'renamed', 'untracked'], 'modified'),
  additions: number(),
  deletions: number(),
  // Only a literal `true` marks a directory; for anything else the field is undefined.
  isDirectory: (value) => value === true || undefined,
})

const readStatus = recordReader({
  cwd: text(),
  branch: text(),
  isGitRepo: (value) => booleanOf(value) ?? false,
  refusal: text(),
  files: list((file) => recordOf(file) && readChange(file)),
})
