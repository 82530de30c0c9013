import { appendFile, readFile, rm, stat, truncate } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect, Stream } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { killProcessTree } from '../../base/processes/process.ts'
import type { HarnessPluginContext, ShellOutputWatchdog } from '../context.ts'

const scope = 'agent/shell-watchdog'
const smallestCap = 4096
const lookEveryMs = 150

interface Output {
  readonly pid?: number
  /** The command is over; its file is looked at once more. */
  hasEnded: boolean
}

/** Watches the output of every command from its start to its end. */
export const startShellOutputWatchdog = Effect.fnUntraced(function* (harness: HarnessPluginContext) {
  const { cfg, diag, engine } = harness
  const watchdog = new OutputWatchdog(cfg.maxShellOutputBytes, () => {
    diag.shellOutputWatchdogKills += 1
  })
  harness.watchdog = watchdog
  yield* Effect.addFinalizer(() => Effect.sync(() => watchdog.close()))
  const following = Stream.runForEach(engine.events.subscribe(), ({ type, data }) =>
    Effect.sync(() => {
      if (type === 'shell.created') watchdog.registerOutputFile(data.info.file, data.info.pid)
      if (type === 'shell.exited') watchdog.endOutputFile(data.info.file)
    }),
  )
  yield* Effect.forkScoped(following, { startImmediately: true })
})

/** Cuts outputs back that have grown beyond a limit, and kills whoever writes them. Looks only while commands run. */
export class OutputWatchdog implements ShellOutputWatchdog {
  readonly #cap: number
  readonly #onCapExceeded: () => void
  readonly #outputs = new Map<string, Output>()
  readonly #pidFiles = new Set<string>()
  #isLooking = false

  constructor(maxOutputBytes: number, onCapExceeded: () => void = () => {}) {
    this.#cap = Math.max(smallestCap, maxOutputBytes)
    this.#onCapExceeded = onCapExceeded
  }

  /** Of a command in a sandbox, which writes it there. */
  registerPidFile(file: string): void {
    this.#pidFiles.add(file)
  }

  registerOutputFile(file: string, pid?: number): void {
    this.#outputs.set(path.resolve(file), { pid, hasEnded: false })
    if (!this.#isLooking) void this.#look()
  }

  endOutputFile(file: string): void {
    const output = this.#outputs.get(path.resolve(file))
    if (output) output.hasEnded = true
  }

  close(): void {
    this.#outputs.clear()
    this.#pidFiles.clear()
  }

  async #look(): Promise<void> {
    this.#isLooking = true
    while (this.#outputs.size > 0) {
      for (const [file, output] of this.#outputs) {
        const { hasEnded } = output
        const size = await stat(file).then(
          (stats) => stats.size,
          () => 0, // gone meanwhile
        )
        const isTooLong = size > this.#cap
        if (isTooLong) await this.#end(file, output)
        if (isTooLong || hasEnded) this.#outputs.delete(file)
      }
      await sleep(lookEveryMs, undefined, { ref: false })
    }
    this.#isLooking = false
  }

  /** Kills first: nothing may be written after the note. */
  async #end(file: string, { pid }: Output): Promise<void> {
    const isKilled = pid !== undefined && (await killProcessTree(pid))
    if (!isKilled) await this.#killSandboxes()
    const note = `\n[ShellOutputWatchdog: output capped at ${this.#cap} bytes and runaway process terminated.]\n`
    // A full disk doesn't even take the note.
    await truncate(file, this.#cap - note.length)
      .then(() => appendFile(file, note))
      .catch((error) => logNonFatalError(scope, error, 'truncate-output-file'))
    this.#onCapExceeded()
  }

  /** Nobody knows which of them it is. */
  async #killSandboxes(): Promise<void> {
    for (const file of this.#pidFiles) {
      const pid = Number.parseInt(await readFile(file, 'utf8').catch(() => ''), 10)
      await killProcessTree(pid)
      this.#pidFiles.delete(file)
      await rm(file, { force: true }).catch((error) => logNonFatalError(scope, error, 'rm-pid-file'))
    }
  }
}
