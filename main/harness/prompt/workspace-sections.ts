/*
 * Gathers what a prompt tells of the working folder: the state of its git repository, or the
 * repositories directly inside it. The snapshot runs three git commands side by side and drops new
 * folders that hold nothing of worth from the status. The list of repositories looks for ".git" in
 * each subfolder. Failures of git or the disk mostly shorten the text instead of reaching the
 * caller.
 */
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { runGit } from '../../base/git/git.ts'
import { gitSnapshotTitle } from './workspace-lines.ts'

const gitLimits = { timeoutMs: 1200, maxOutputBytes: 65_536 }
/**
 * Otherwise `git status` may take the lock of the index to refresh it, and get in the way of a git
 * command that the user runs at the same time.
 */
const lookOnly = ['--no-optional-locks']
const longestStatus = 1024

/** What builds leave behind. */
const builtFolders: readonly string[] = [
  ...['.git', 'node_modules', '.build', 'build', 'target', 'dist', 'out', '.next', '.turbo', 'coverage', '.venv'],
  ...['venv', '.cache', 'DerivedData', '__pycache__'],
]
/**
 * Names that begin with a dot are missing here because repositoriesIn leaves them out by that dot.
 */
const neverRepositories: readonly string[] = ['node_modules', 'build', 'target', 'dist', 'DerivedData', '__pycache__']

/**
 * The folder asked about has depth 0, so its contents are followed down to depth 5. Whatever lies
 * deeper counts as content.
 */
const deepest = 5
const mostEntries = 32

/** Branch, changed files and last commits; "" outside a repository. */
export async function captureGitSnapshotSection(folder: string): Promise<string> {
  if (!folder) return ''
  const [branch, status, commits] = await Promise.all([
    git(folder, 'rev-parse', '--abbrev-ref', 'HEAD'),
    runGit(folder, [...lookOnly, 'status', '--short'], gitLimits),
    git(folder, 'log', '--oneline', '-n', '5'),
  ])
  // The branch decides whether there is a section at all; a failed status or log only leaves its
  // own part out or unknown.
  if (!branch.trim()) return ''
  // Of a large repository git says only a part in time. The last line may be cut.
  const told = status.ok ? status.stdout : status.stdout.slice(0, status.stdout.lastIndexOf('\n') + 1)
  // Filtering comes before the cut to 1024 characters, so that dropped folders don't use up the
  // space.
  const changes = await withoutEmptyFolders(folder, told)
  const shown = changes.length > longestStatus ? `${changes.slice(0, longestStatus)}\n... (truncated)` : changes
  // "clean" also stands for a status whose every line was an empty new folder. When git failed and
  // told nothing, the word is "unknown".
  return [
    `${gitSnapshotTitle} (captured at session start)`,
    `Branch: ${branch.trim()}`,
    ...(shown ? ['Status:', shown] : [`Status: (${status.ok ? 'clean' : 'unknown'})`]),
    ...(commits.trim() ? ['Recent commits:', commits.trim()] : []),
  ].join('\n')
}

/**
 * Drops the output of a failed command. The status calls runGit itself because it can use a part.
 */
async function git(folder: string, ...args: readonly string[]): Promise<string> {
  const { ok, stdout } = await runGit(folder, [...lookOnly, ...args], gitLimits)
  return ok ? stdout : ''
}

async function withoutEmptyFolders(folder: string, status: string): Promise<string> {
  const lines = status.split('\n').filter((line) => line.trim())
  const kept = await Promise.all(
    lines.map(async (line) => {
      // Only folders end with a "/". Looking at each of thousands of new files would hold up the windows.
      const [, name] = /^\?\? "?(.+)\/"?$/.exec(line) ?? []
      // "?? docs/" gives the name "docs". Lines of changed or single new files don't match and
      // stay without a look at the disk.
      return !name || !(await isEffectivelyEmptyDirectory(path.join(folder, name)))
    }),
  )
  return lines.filter((_, index) => kept[index]).join('\n')
}

/** Whether a folder holds nothing but what builds leave behind. */
export async function isEffectivelyEmptyDirectory(place: string, depth = 0): Promise<boolean> {
  if (depth > deepest) return false
  // Goes by the name alone, so a large node_modules is never read.
  if (builtFolders.includes(path.basename(place))) return true
  try {
    const stats = await lstat(place)
    // Files and links are content. Since lstat doesn't follow a link, a circle of links can't trap
    // the walk.
    if (!stats.isDirectory()) return !stats.isFile() && !stats.isSymbolicLink()
    const entries = (await readdir(place)).filter((name) => name !== '.DS_Store')
    if (entries.length > mostEntries) return false
    // One after another, to stop at the first real content.
    for (const name of entries)
      if (!(await isEffectivelyEmptyDirectory(path.join(place, name), depth + 1))) return false
    return true
  } catch {
    return false // nobody can tell
  }
}

/** The repositories that lie side by side in a folder which is none itself; "" without any. */
export async function buildWorkspaceRepositoriesSection(folder: string): Promise<string> {
  const names = await repositoriesIn(folder).catch(() => [])
  if (names.length === 0) return ''
  return [
    '# Workspace Repositories',
    'The workspace contains these checked-out git repositories directly under the working directory:',
    ...names.map((name) => `- ${name}/`),
    'Never leave out a sibling repository, and never take the workspace for a single one because glob or grep output was cut: look into every repository listed here when you answer questions on the workspace or its repositories.',
  ].join('\n')
}

async function repositoriesIn(folder: string): Promise<string[]> {
  if (!folder || (await isRepository(folder))) return []
  const entries = await readdir(folder, { withFileTypes: true })
  const names = entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.') && !neverRepositories.includes(entry.name))
    .map(({ name }) => name)
  const found = await Promise.all(names.map((name) => isRepository(path.join(folder, name))))
  // Filtered before sorting, since `found` follows the order of `names`.
  return names.filter((_, index) => found[index]).sort()
}

/**
 * Any kind of entry will do: in worktrees and submodules ".git" is a file.
 */
const isRepository = (folder: string) =>
  lstat(path.join(folder, '.git')).then(
    () => true,
    () => false,
  )
