import { spawnSync } from 'node:child_process'
import { foreignFilters, harmlessEnv, harmlessGit, hasTreeSettings, ownFiltersQuestion } from './harmless-git.ts'

const patienceMs = 60_000

/** As `runGit`, for code that works in a thread of its own: what git prints, or nothing when it fails. */
export function runGitSync(folder: string, args: readonly string[], maxBuffer: number): string | undefined {
  const ask = (words: readonly string[]) =>
    spawnSync('git', ['-C', folder, ...words], {
      env: { ...process.env, ...harmlessEnv },
      timeout: patienceMs,
      killSignal: 'SIGKILL',
      maxBuffer,
      encoding: 'utf8',
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
  const ofRepository = ask(ownFiltersQuestion('--local'))
  const ofTree = hasTreeSettings(ofRepository.stdout ?? '') ? ask(ownFiltersQuestion('--worktree')) : undefined
  // Without an answer git could run them.
  if (ofRepository.status === null || ofTree?.status === null) return
  const harmless = harmlessGit(args, foreignFilters(ofRepository.stdout + (ofTree?.stdout ?? '')))
  const { status, stdout } = harmless ? ask(harmless) : { status: null, stdout: '' }
  return status === 0 ? stdout : undefined
}
