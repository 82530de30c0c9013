/*
 * Blocks its thread while git runs and gives back the decoded output, working through a settings
 * copy, held or newly made from two questions to git, unless the command needs the real settings.
 */
import { spawnSync } from 'node:child_process'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { harmlessEnv, harmlessGit, needsRealSettings } from './harmless-git.ts'
import { copySettings, heldCopy, settingsQuestions } from './settings-copy.ts'

const patienceMs = 60_000
/** In bytes. */
const mostSettings = 8 * 1024 * 1024

/** As `runGit`, for code that works in a thread of its own: what git prints, or nothing when it fails. */
export function runGitSync(folder: string, args: readonly string[], maxBuffer: number): string | undefined {
  const ask = (words: readonly string[], limit: number, env?: NodeJS.ProcessEnv) => {
    // Later entries win, so the copy's `GIT_DIR` replaces an inherited one.
    const { status, stdout } = spawnSync('git', ['-C', folder, ...words], {
      env: { ...process.env, ...harmlessEnv, ...env },
      timeout: patienceMs,
      killSignal: 'SIGKILL',
      maxBuffer: limit,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    // After a timeout or too much output the status is null, so cut-off output is dropped.
    return status === 0 ? stdout : undefined
  }
  if (needsRealSettings(args)) return ask(harmlessGit(args), maxBuffer)?.toString()
  const search = () => {
    // Taken before asking: a source that changes meanwhile then counts as too young, and the copy
    // isn't held.
    const since = Date.now()
    const places = ask(settingsQuestions.places, mostSettings)
    // Even an empty buffer is truthy, so only a failed question stops here.
    const settings = places && ask(settingsQuestions.settings, mostSettings)
    return settings && copySettings(folder, { since, places, settings })
  }
  try {
    const repository = heldCopy(folder) ?? search()
    return repository && ask(harmlessGit(args), maxBuffer, repository.env)?.toString()
  } catch (error) {
    return void logNonFatalError('git', error, 'copy-settings')
  }
}
