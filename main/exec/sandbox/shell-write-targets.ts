import path from 'node:path'
import { listGitDirtyPaths } from '../../base/git/git.ts'
import { fingerprintFile } from '../../harness/core/tracked-files.ts'
import { isInside } from '../workspace/paths.ts'

/** The files that a command may change, as they were before it. All paths are seen from the folder, with "/". */
export interface ShellWriteTargets {
  readonly dirtyPaths: readonly string[]
  /** Differs as soon as a file does; "" for one that isn't there. */
  readonly fileStates: ReadonlyMap<string, string>
}

interface Command {
  readonly cwd: string
  readonly command: string
}

/** More than are looked at: when some are clean again, others take their places. */
const knownDirty = 1000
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
  const dirtyPaths = await listGitDirtyPaths(cwd, knownDirty)
  const tracked = trackedRelPaths
    .slice(0, lookedAtTracked)
    .map((file) => file.replaceAll('\\', '/').replace(/^\.\//, ''))
  const candidates = [...dirtyPaths.slice(0, lookedAtDirty), ...tracked, ...extractShellCommandWritePaths(command, cwd)]
  return { dirtyPaths, fileStates: await statesOf(cwd, candidates) }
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
  const dirtyNow = await listGitDirtyPaths(cwd, lookedAtDirty)
  const candidates = [...before.fileStates.keys(), ...dirtyNow, ...extractShellCommandWritePaths(command, cwd)]
  const wasDirty = (file: string) => before.dirtyPaths.includes(file) || initialDirtyPaths.has(file)
  const states = [...(await statesOf(cwd, candidates))]
  return states
    .filter(
      ([file, state]) =>
        state && (before.fileStates.has(file) ? before.fileStates.get(file) !== state : !wasDirty(file)),
    )
    .map(([file]) => file)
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
  const fromFolder = path.relative(cwd, file).replaceAll(path.sep, '/')
  return skippedFolders.includes(fromFolder.split('/')[0]!) ? undefined : fromFolder
}
