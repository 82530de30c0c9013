import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { type LaunchOptions, launchApp } from '#platform/shell/testing.ts'

const root = path.dirname(import.meta.dirname)

/** The program as `npm start` runs it. From its source it takes three times as long to start. */
export const builtProgram = path.join(root, 'dist/main/main.js')

/** The program in the test's own process. A test file can do so once. */
export const launchProgram = (options: Omit<LaunchOptions, 'script'> = {}) =>
  launchApp({ script: builtProgram, ...options })

export type RunningProgram = Awaited<ReturnType<typeof startProgram>>

/** The program in a process of its own, for tests that start it more than once. `home` is where it keeps its data. */
export async function startProgram(home: string, env: NodeJS.ProcessEnv = {}) {
  const child = spawn(
    process.execPath,
    ['--import', path.join(root, 'test/program-remote.ts'), builtProgram, '--headless'],
    {
      env: { ...process.env, HOME: home, XDG_CONFIG_HOME: path.join(home, '.config'), ...env },
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    },
  )
  const ended = once(child, 'exit').then(([code]) => code as number | null)
  let lastId = 0
  const waiting = new Map<number, (answer: { result: unknown; error?: string }) => void>()
  child.on('message', (answer: { id: number; result: unknown }) => waiting.get(answer.id)?.(answer))
  return {
    pid: child.pid!,
    /** Runs a script in the page of the first window and gives its result. */
    async run<Result>(script: string): Promise<Result> {
      const id = ++lastId
      const answer = Promise.withResolvers<{ result: unknown; error?: string }>()
      waiting.set(id, answer.resolve)
      child.send({ id, script })
      const { result, error } = await answer.promise
      if (error) throw new Error(error)
      return result as Result
    },
    /** Gives the exit code. */
    quit() {
      if (child.connected) child.disconnect()
      return ended
    },
    async kill() {
      child.kill('SIGKILL')
      await ended
    },
  }
}
