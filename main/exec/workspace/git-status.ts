import { lstat } from 'node:fs/promises'
import path from 'node:path'
import type { GitFileChange, GitFileStatus, GitStatusSnapshot } from '#shared/contracts/git.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { type GitResult, runGit } from '../../base/git/git.ts'
import { linesOf, readSmallText } from './workspace-file.ts'

const listedFiles = 250
/** The first look at a huge repository on a slow disk. Cut off, it would seem that nothing has changed. */
const patience = 60_000
/** In bytes, of the names in one. */
const largestNewFolder = 64 * 1024
/** Git doesn't count the lines of files that it doesn't know. */
const countedUntrackedFiles = 50

/** What has changed in a folder's repository since the last commit. Paths are seen from the folder. */
export async function readGitStatus(cwd: string): Promise<GitStatusSnapshot> {
  const git = (...args: string[]) => runGit(cwd, ['--no-optional-locks', ...args], { timeoutMs: patience })
  const place = await git('rev-parse', '--is-inside-work-tree', '--show-prefix')
  const [isInside, prefix = ''] = place.stdout.split('\n')
  const nothing = { isGitRepo: false, cwd, branch: '', totalAdditions: 0, totalDeletions: 0, files: [] }
  const refused = ({ stderr }: GitResult) => ({ ...nothing, refusal: stderr.split('\n')[0] })
  if (!place.ok || isInside !== 'true') return place.stderr.includes('safe.directory') ? refused(place) : nothing
  const [head, status, ...counts] = await Promise.all([
    git('rev-parse', '--abbrev-ref', 'HEAD'),
    git('status', '--porcelain=v1', '-z', '-unormal'),
    git('diff', '--numstat', '-z'),
    git('diff', '--cached', '--numstat', '-z'),
  ])
  // Else it would seem that nothing has changed. Of too many changes the first are there.
  if (!status.ok && !status.stdout) return refused(status)
  const lines = parseLineCounts(counts.filter(({ ok }) => ok).map(({ stdout }) => stdout))
  const entries = (await withNewFiles(cwd, parseStatus(status.stdout))).map(({ file, ...change }): GitFileChange => {
    return { path: seenFrom(prefix, file), ...change, additions: 0, deletions: 0, ...lines.get(file) }
  })
  const files = await countUntrackedLines(cwd, await markFolders(cwd, entries))
  return {
    isGitRepo: true,
    cwd,
    branch: head.ok ? head.stdout.trim() : '',
    totalAdditions: sum(files.map(({ additions }) => additions)),
    totalDeletions: sum(files.map(({ deletions }) => deletions)),
    files,
  }
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)

/** Puts the files of new folders in their places. A large one stays a folder. */
async function withNewFiles(cwd: string, entries: readonly StatusEntry[]): Promise<readonly StatusEntry[]> {
  const lists = entries.map(async (entry) => {
    if (!entry.file.endsWith('/')) return [entry]
    const question = [
      'ls-files',
      '--others',
      '--exclude-standard',
      '--full-name',
      '-z',
      '--',
      `:(top,literal)${entry.file}`,
    ]
    const { ok, stdout } = await runGit(cwd, question, { timeoutMs: patience, maxOutputBytes: largestNewFolder })
    const names = ok ? stdout.split('\0').filter(Boolean) : []
    return names.length > 0 ? names.map((file) => ({ ...entry, file })) : [entry]
  })
  return (await Promise.all(lists)).flat().slice(0, listedFiles)
}

/** Git names files from the repository's root. A folder keeps the "/" at its end. */
function seenFrom(prefix: string, file: string): string {
  if (!prefix) return file
  const relative = path.posix.relative(prefix, file)
  return file.endsWith('/') ? `${relative || '.'}/` : relative
}

type StatusEntry = Pick<GitFileChange, 'status' | 'staged' | 'unstaged'> & { readonly file: string }

/** Each entry is a letter for the index, one for the working tree, a blank and the path. */
function parseStatus(output: string): StatusEntry[] {
  const entries = output.split('\0')
  const changes: StatusEntry[] = []
  for (let index = 0; index < entries.length && changes.length < listedFiles; index++) {
    const entry = entries[index]!
    if (entry.length < 3) continue
    const letters = entry.slice(0, 2)
    // After a renamed or copied file comes the path that it had.
    if (/[RC]/.test(letters)) index++
    changes.push({
      file: entry.slice(3),
      status: statusOf(letters),
      staged: !/^[ ?]/.test(letters),
      unstaged: !letters.endsWith(' '),
    })
  }
  return changes
}

function statusOf(letters: string): GitFileStatus {
  if (letters === '??') return 'untracked'
  if (letters.includes('R')) return 'renamed'
  if (letters.includes('A')) return 'added'
  return letters.includes('D') ? 'deleted' : 'modified'
}

type LineCounts = Pick<GitFileChange, 'additions' | 'deletions'>

/**
 * Adds up what `--numstat -z` prints for each file: both numbers and the path, with tabs between. For a renamed file the
 * path is empty, and the old and the new one follow.
 */
function parseLineCounts(outputs: readonly string[]): Map<string, LineCounts> {
  const counts = new Map<string, LineCounts>()
  for (const output of outputs) {
    const fields = output.split('\0')
    for (let index = 0; index < fields.length; index++) {
      const [additions = '', deletions, ...names] = fields[index]!.split('\t')
      if (deletions === undefined) continue
      if (!names.join()) index += 2
      const file = names.join('\t') || (fields[index] ?? '')
      const before = counts.get(file) ?? { additions: 0, deletions: 0 }
      counts.set(file, {
        additions: before.additions + numberIn(additions),
        deletions: before.deletions + numberIn(deletions),
      })
    }
  }
  return counts
}

/** Binary files have a "-". */
const numberIn = (text: string) => Number.parseInt(text, 10) || 0

/** A repository within the repository looks like a file. */
function markFolders(cwd: string, files: readonly GitFileChange[]): Promise<GitFileChange[]> {
  return Promise.all(
    files.map(async (file) => {
      const isFolder =
        file.path.endsWith('/') || (file.status !== 'deleted' && (await isDirectory(path.join(cwd, file.path))))
      return isFolder ? { ...file, isDirectory: true } : file
    }),
  )
}

const isDirectory = (file: string) =>
  lstat(file).then(
    (stats) => stats.isDirectory(),
    () => false,
  )

function countUntrackedLines(cwd: string, files: readonly GitFileChange[]): Promise<GitFileChange[]> {
  const counted = new Set(
    files.filter((file) => file.status === 'untracked' && !file.isDirectory).slice(0, countedUntrackedFiles),
  )
  return Promise.all(
    files.map(async (file) => {
      if (!counted.has(file)) return file
      const text = await readSmallText(path.join(cwd, file.path)).catch((error) => {
        logNonFatalError('desktop/git', error, 'read-untracked-file')
      })
      return { ...file, additions: linesOf(text ?? '').length }
    }),
  )
}
