import { spawnSync } from 'node:child_process'
import { harmlessEnv, harmlessGit, settingsQuestion } from './harmless-git.ts'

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
  const asked = ask(settingsQuestion)
  // Without an answer git could run what they name.
  const harmless = asked.status === 0 ? harmlessGit(args, asked.stdout) : undefined
  const { status, stdout } = harmless ? ask(harmless) : { status: null, stdout: '' }
  return status === 0 ? stdout : undefined
}
