import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { ownProcess } from './own-process.ts'
import type { Shell, ShellWindow } from './types.ts'

export { type Display, startDisplay } from './testing/display.ts'
export { type Driver, driver } from './testing/driver.ts'

export interface LaunchOptions {
  /** The program's main script. */
  script: string
  args?: string[]
  env?: NodeJS.ProcessEnv
  /** False needs a display; `startDisplay` makes one. */
  headless?: boolean
}

export interface LaunchedApp extends Shell {
  /** The new folder in which the program keeps its data, as its home. */
  readonly home: string
  firstWindow(): Promise<ShellWindow>
  /** Quits the program and removes its folder. Gives the exit code. */
  close(): Promise<number>
}

/** Runs the real program in the test's own process, with a home of its own. One at a time. */
export async function launchApp({ script, args = [], env = {}, headless = true }: LaunchOptions): Promise<LaunchedApp> {
  const before = { env: { ...process.env }, argv: process.argv, ...ownProcess }
  const home = await mkdtemp(join(tmpdir(), 'vantrel-'))
  const ended = Promise.withResolvers<number>()
  const created = Promise.withResolvers<Shell>()
  Object.assign(process.env, { HOME: home, XDG_CONFIG_HOME: join(home, '.config') }, env)
  process.argv = [process.execPath, script, ...args, ...(headless ? ['--headless'] : [])]
  ownProcess.exit = ended.resolve
  ownProcess.created = created.resolve

  const running = import(/* @vite-ignore */ `${pathToFileURL(script).href}?${home}`)
  const shell = await Promise.race([created.promise, running.then(() => created.promise)])

  return {
    ...shell,
    home,
    async firstWindow() {
      const [window] = shell.windows.all()
      return window ?? new Promise<ShellWindow>((resolve) => shell.windows.on('created', resolve))
    },
    async close() {
      shell.app.quit()
      const code = await ended.promise
      for (const name of Object.keys(process.env)) delete process.env[name]
      Object.assign(process.env, before.env)
      Object.assign(ownProcess, { exit: before.exit, created: before.created })
      process.argv = before.argv
      await rm(home, { recursive: true, force: true, maxRetries: 5 })
      return code
    },
  }
}
