import { existsSync } from 'node:fs'
import { open, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { Effect } from 'effect'
import { EngineToolError } from '../contract/common.ts'
import type { ToolContext } from '../contract/plugin.ts'
import type { EngineParts } from '../parts.ts'
import { refusal } from './refusal.ts'
import { resolveLinks, slashed } from './resolve-links.ts'

export interface FileAccess extends Pick<EngineParts, 'paths'> {
  readonly permission: Pick<EngineParts['permission'], 'assert'>
}

/** What tools that change files need. */
export interface FileChanges extends FileAccess {
  readonly files: Pick<EngineParts['files'], 'around'>
}

type AskingCall = Pick<ToolContext, 'sessionID' | 'location'>

/** Actions that may look at what the engine keeps for a session without asking. */
export const lookingActions: ReadonlySet<string> = new Set(['read', 'glob', 'grep'])

/**
 * Asks for permission to leave the session's folder, if a path does, and then for each action on all the paths. Gives
 * where the paths really lead, behind all symbolic links: the rules are asked about that, and the tool works with it.
 */
export const openPaths = Effect.fnUntraced(function* (
  { permission, paths }: FileAccess,
  { sessionID, location }: AskingCall,
  actions: readonly string[],
  given: readonly string[],
  /** What is to change there, for whoever is asked. */
  diffAt?: (opened: readonly string[]) => Promise<string | undefined>,
) {
  const inHome = given.find((path) => /^~($|[/\\])/.test(path))
  if (inHome) return yield* refusal(`"~" has no meaning in ${inHome}. The home folder is ${homedir()}.`)
  const home = yield* realLocation(location.directory)
  const opened = yield* Effect.forEach(given, (path) => realLocation(resolve(location.directory, path)))
  // Whoever writes a file makes its folders, and so a second project in the place of one that was moved.
  if (opened.some((path) => isInside(home, path)) && !existsSync(home)) {
    return yield* refusal(folderIsGone(location.directory))
  }

  // Tools that change files read them synchronously, which would hold up everybody while a cloud folder fetches one.
  if (diffAt)
    yield* Effect.forEach(opened, (path) => Effect.promise(() => fetchFile(path)), { concurrency: 'unbounded' })
  const diff = diffAt && (async () => diffAt(opened))
  const isLook = actions.every((action) => lookingActions.has(action))
  const free = [home]
  if (isLook) {
    for (const kept of [paths.shells, paths.toolOutput]) free.push(yield* realLocation(join(kept, sessionID)))
  }
  const outside = opened.filter((path) => !free.some((folder) => isInside(folder, path)))
  const folders = new Set(yield* Effect.forEach(outside, folderOf))
  const wholeFolders = [...folders].map((folder) => slashed(join(folder, '*')))
  if (outside.length > 0) {
    const metadata = { changes: !isLook, paths: outside.map(slashed) }
    const asked = { action: 'external_directory', resources: wholeFolders, save: wholeFolders }
    yield* permission.assert({ sessionID, ...asked, metadata, diff })
  }

  const resources = opened.map((path) => slashed(isInside(home, path) ? relative(home, path) || '.' : path))
  const save = [...resources.filter((path) => !isAbsolute(path)), ...wholeFolders]
  for (const action of actions) yield* permission.assert({ sessionID, action, resources, save, diff })
  return opened
})

export const folderIsGone = (folder: string) =>
  `The working folder ${folder} isn't there any more: it was moved or deleted.`

export const openPath = (
  needs: FileAccess,
  context: AskingCall,
  action: string,
  given: string,
  diffAt?: (path: string) => Promise<string | undefined>,
) => Effect.map(openPaths(needs, context, [action], [given], diffAt && (([path]) => diffAt(path!))), ([path]) => path!)

/** Runs what reads or writes the file and turns its errors into what the model can act on. */
export const withFile = <A>(given: string, run: () => A | Promise<A>): Effect.Effect<A, EngineToolError> =>
  Effect.tryPromise({
    try: async () => run(),
    catch: (error) => fileError(given, error),
  })

export function fileError(given: string, error: unknown): EngineToolError {
  return error instanceof EngineToolError ? error : refusal(reason(given, error as NodeJS.ErrnoException))
}

function reason(given: string, { code, message }: NodeJS.ErrnoException): string {
  if (code === 'ENOENT') return `File not found: ${given}`
  if (code === 'EISDIR') return `${given} is a folder.`
  if (code === 'EACCES' || code === 'EPERM') return `The system doesn't allow access to ${given}.`
  return `${given}: ${message}`
}

const realLocation = (path: string): Effect.Effect<string> => Effect.promise(() => resolveLinks(path))

const folderOf = (path: string) =>
  Effect.promise(() =>
    stat(path).then(
      (stats) => (stats.isDirectory() ? path : dirname(path)),
      () => dirname(path),
    ),
  )

const fetching = new Map<string, Promise<void>>()

/** Once for calls side by side: on Windows nobody can replace a file that is open. */
function fetchFile(path: string): Promise<void> {
  const fetched = fetching.get(path) ?? readFirstByte(path).finally(() => fetching.delete(path))
  fetching.set(path, fetched)
  return fetched
}

/** Opening a pipe may never end. */
async function readFirstByte(path: string): Promise<void> {
  try {
    if (!(await stat(path)).isFile()) return
    const file = await open(path)
    await file.read(Buffer.alloc(1), 0, 1, 0).finally(() => file.close())
  } catch {
    // There is none, or the tool will say why it can't be read.
  }
}

function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
