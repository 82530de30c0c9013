// Plain JavaScript, because an older Node reads it, too.
import { spawn } from 'node:child_process'
import { once } from 'node:events'

const flags = [
  ...['--no-audit', '--no-fund', '--no-update-notifier', '--loglevel=error'],
  '--fetch-retry-mintimeout=2000', // else who has no network waits two minutes to be told so
  '--install-strategy=hoisted', // where people's settings say "linked", npm would start itself without end
]

const isWindows = process.platform === 'win32'

/**
 * Runs npm, which tells on standard error what goes wrong. Whoever ends this process ends npm with all that it has started,
 * and at once: by itself it would clean up for a minute, and that would meet the next installation.
 */
export async function runNpm(args, { cwd, env } = {}) {
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP']
  const end = (_, signal) => {
    if (npm.pid && !isWindows) process.kill(-npm.pid, 'SIGKILL')
    else npm.kill('SIGKILL')
    process.exit(128 + signal)
  }
  // Before npm begins to speak, or who hears it may end this process too early. Others may end it without a look at npm.
  for (const signal of signals) process.prependListener(signal, end)
  const words = [...args, ...flags]
  const options = { cwd, env, stdio: ['ignore', 2, 2] }
  // There, npm is a script that only a shell can run, and a shell takes a path with a blank for two words.
  const npm = isWindows
    ? spawn(['npm', ...words.map((word) => `"${word}"`)].join(' '), { ...options, shell: true })
    : spawn('npm', words, { ...options, detached: true }) // a group of its own, which ends as one
  await once(npm, 'close').catch((error) => console.error(error.message))
  for (const signal of signals) process.off(signal, end)
}
