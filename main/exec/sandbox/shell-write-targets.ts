import path from 'node:path'
import { slashed } from '#platform/engine/index.ts'
import { fingerprintFile } from '../../harness/core/tracked-files.ts'
import { isInside } from '../workspace/paths.ts'
import { lookForBoth } from '../workspace/shared-looks.ts'
import type { UnsavedFiles } from '../workspace/unsaved-files.ts'

/** The files that a command may change, as they were before it. All paths are seen from the folder, with "/". */
export interface ShellWriteTargets {
  /** Absent without git: there any file could be one. */
  readonly dirtyPaths?: readonly string[]
  /** Differs as soon as a file does; "" for one that isn't there. */
  readonly fileStates: ReadonlyMap<string, string>
}

interface Command {
  readonly cwd: string
  readonly command: string
}

const lookedAtDirty = 64
const lookedAtTracked = 64
const lookedAtNamed = 32
const longestName = 260
/** What is built or fetched counts as nobody's edit. */
const skippedFolders = [
  ...['', '.', '..', '.git', 'node_modules', '.build', 'build', 'target', 'dist', '.venv', '.cache', 'DerivedData'],
  '__pycache__',
]

/** Where a command names files, in words or behind a redirection. Each pattern's first group is the name. */
const namedFiles = [
  /(?<![\d&<>=])>>?\s*['"]?([^\s'"|;&)]+)/g,
  /\btee\s+(?:-a\s+)?['"]?([^\s'"|;&)]+)/g,
  /(?:'|")([\w./-]+\.[a-z\d]{1,10})(?:'|")/gi,
  /(?<=^|[\s=])((?:[\w.-]+\/)*[\w.-]+\.[a-z\d]{1,10})(?=$|[\s;|&)])/gi,
]

export async function snapshotShellWriteTargets({
  cwd,
  command,
  trackedRelPaths,
}: Command & { readonly trackedRelPaths: readonly string[] }): Promise<ShellWriteTargets> {
  const dirtyPaths = dirtyPathsIn(await lookForBoth('before', cwd, command))
  const tracked = trackedRelPaths.slice(0, lookedAtTracked).map((file) => slashed(file).replace(/^\.\//, ''))
  const dirty = dirtyPaths?.slice(0, lookedAtDirty) ?? []
  const candidates = [...dirty, ...tracked, ...extractShellCommandWritePaths(command, cwd)]
  return { ...(dirtyPaths && { dirtyPaths }), fileStates: await statesOf(cwd, candidates) }
}

/** Files that the command has changed or made. Deleted ones don't count. */
export async function diffShellWriteTargets({
  cwd,
  command,
  before,
  initialDirtyPaths,
}: Command & {
  readonly before: ShellWriteTargets
  /** Had changed before the session. */
  readonly initialDirtyPaths: ReadonlySet<string>
}): Promise<readonly string[]> {
  const dirtyNow = before.dirtyPaths ? dirtyPathsIn(await lookForBoth('after', cwd, command)) : undefined
  const candidates = [
    ...before.fileStates.keys(),
    ...(dirtyNow?.slice(0, lookedAtDirty) ?? []),
    ...extractShellCommandWritePaths(command, cwd),
  ]
  const wasDirty = (file: string) => before.dirtyPaths?.includes(file) || initialDirtyPaths.has(file)
  const states = [...(await statesOf(cwd, candidates))]
  return states
    .filter(
      ([file, state]) =>
        state && (before.fileStates.has(file) ? before.fileStates.get(file) !== state : !wasDirty(file)),
    )
    .map(([file]) => file)
}

/** Files that git has in another form, or not at all. */
function dirtyPathsIn({ files, folder, heads }: UnsavedFiles): readonly string[] | undefined {
  if (heads.size === 0) return
  return [...files].flatMap(([file, kind]) => (kind === '!' ? [] : path.posix.relative(folder, file)))
}

async function statesOf(cwd: string, files: readonly string[]): Promise<Map<string, string>> {
  const distinct = [...new Set(files.filter(Boolean))]
  const states = distinct.map(
    async (file) => [file, (await fingerprintFile(path.resolve(cwd, file))).diskHash] as const,
  )
  return new Map(await Promise.all(states))
}

/** The files in the folder that a command seems to write, by its text alone. */
export function extractShellCommandWritePaths(command: string, cwd: string): readonly string[] {
  if (!cwd) return []
  const named = namedFiles.flatMap((pattern) => [...command.matchAll(pattern)].map(([, name = '']) => name))
  const files = named.map((name) => fileNamed(name.replace(/[),;:\]]+$/, ''), cwd)).filter((file) => file !== undefined)
  return [...new Set(files)].slice(0, lookedAtNamed)
}

function fileNamed(name: string, cwd: string): string | undefined {
  if (!name || name.startsWith('-') || name.includes('://') || name.length > longestName) return
  const file = path.resolve(cwd, name)
  if (!isInside(path.resolve(cwd), file)) return
  const fromFolder = slashed(path.relative(cwd, file))
  return skippedFolders.includes(fromFolder.split('/')[0]!) ? undefined : fromFolder
}
