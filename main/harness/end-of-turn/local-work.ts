import { runGit } from '../../base/git/git.ts'

/** Work that a repository has only on this computer. */
export interface LocalWork {
  /** Commits that no remote has, the newest first, each with its title. */
  readonly commits: readonly string[]
  /** Of the files that were asked for, those with changes that aren't committed. */
  readonly files: readonly string[]
}

const limits = { timeoutMs: 1200, maxOutputBytes: 64 * 1024 }
/** More aren't named. */
const mostCommits = 6

/** Undefined outside a repository. `files` are seen from the folder. */
export async function findLocalWork(folder: string, files: readonly string[]): Promise<LocalWork | undefined> {
  const inside = files.filter((file) => !/^(?:\.\.(?:\/|$)|\/|[a-z]:)/i.test(file))
  const question = ['--no-optional-locks', 'status', '--porcelain', '-z', '--untracked-files=all', '--no-renames', '--']
  const [log, status] = await Promise.all([
    runGit(folder, ['log', `--max-count=${mostCommits}`, '--format=%h %s', 'HEAD', '--not', '--remotes'], limits),
    inside.length > 0 ? runGit(folder, [...question, ...inside], limits) : undefined,
  ])
  if (!log.ok && !status?.ok) return
  return {
    commits: log.ok ? log.stdout.split('\n').filter(Boolean) : [],
    files: status?.ok ? status.stdout.split('\0').flatMap((entry) => entry.slice(3) || []) : [],
  }
}
