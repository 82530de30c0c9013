import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type FileHandle, mkdir, open } from 'node:fs/promises'
import path from 'node:path'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { findFreeLocalPort } from './free-port.ts'
import { isProgramRunning, stopLeftover } from './leftover-process.ts'
import { followLog, readLogTail } from './log-lines.ts'
import { stopChild } from './process.ts'
import { SidecarEarlyExitError, SidecarHealthTimeoutError, SidecarSpawnError } from './sidecar-errors.ts'

/** However much a program has to say. */
const longestBootMs = 600_000

export interface HttpSidecarSupervisorOptions<Health> {
  /** The program's name. Its command line holds it, and its log is called after it. */
  readonly name: string
  /** What the program says at `/health` once it's ready; null until then. */
  readonly parseHealth: (answer: unknown) => Health | null
  /** `.vantrel` in the person's home. */
  readonly dataFolder: string
  /**
   * Name of the files in `run` that hold the program's process id and port, so that the next run of this program finds
   * one that is left over. Without it none is written.
   */
  readonly runName?: string
  /** Of this program. It stands behind the saved port, so that the next version knows an older one's program. */
  readonly version?: string
  readonly defaultPort?: number
  readonly portRange?: readonly [number, number]
  readonly healthPollMs?: number
  /** What a program wants to see before it says how it is. */
  readonly healthHeaders?: Readonly<Record<string, string>>
  /** How long a start may go on without a word from the program. */
  readonly bootTimeoutMs?: number
  readonly stopTimeoutMs?: number
}

export interface SidecarSpawnRequest {
  readonly command: string
  readonly args: readonly string[]
  /** The one that the arguments tell the program. */
  readonly port: number
  readonly env?: NodeJS.ProcessEnv
  /** Hears what the program writes until it's ready. */
  readonly onLogLine?: (line: string) => void
  /** The program was ready and has ended without being asked. */
  readonly onExit?: (code: number | null, signal: NodeJS.Signals | null) => void
}

interface Boot<Ready> {
  readonly key: string
  /** Aborts when the program is stopped from outside. */
  readonly signal: AbortSignal
  readonly outcome: Promise<Ready>
  /** Settles when nothing of it goes on any more. */
  readonly end: Promise<unknown>
  next?: Boot<Ready>
}

/** How long a program that runs may take to say so. */
const healthTimeoutMs = 1500

/**
 * Runs one program that serves HTTP on this computer: starts it, waits until it's ready, and stops it. `Ready` is what
 * the callers of a start get.
 */
export class HttpSidecarSupervisor<Health, Ready> {
  readonly name: string
  readonly logFile: string
  readonly #options: HttpSidecarSupervisorOptions<Health>
  readonly #runFiles: { readonly pid: string; readonly port: string } | undefined
  #child: ChildProcess | null = null
  /** Of the program that runs now. */
  #onExit: SidecarSpawnRequest['onExit']
  #boot: Boot<Ready> | undefined
  /** Those who are booting at this moment listen to it. */
  #stop = new AbortController()
  #stopping: Promise<void> | undefined
  #isClosed = false

  constructor(options: HttpSidecarSupervisorOptions<Health>) {
    const { name, dataFolder, runName } = options
    this.name = name
    this.#options = options
    this.logFile = path.join(dataFolder, 'logs', `${name}.log`)
    const runFile = runName && path.join(dataFolder, 'run', runName)
    this.#runFiles = runFile ? { pid: `${runFile}.pid`, port: `${runFile}.port` } : undefined
  }

  /** This run of the program has started it, and it hasn't ended. */
  get isRunning(): boolean {
    return this.#child !== null && isAlive(this.#child)
  }

  /** Also of a program that an earlier run has left. */
  get savedPid(): number | null {
    return this.#child?.pid ?? (Number.parseInt(readFile(this.#runFiles?.pid) ?? '', 10) || null)
  }

  /** Another version of this program has left it. */
  get isOutdated(): boolean {
    const [, version] = readFile(this.#runFiles?.port)?.trim().split(' ') ?? []
    return !this.isRunning && version !== this.#options.version
  }

  /** Where the program listens, also one that an earlier run has left. Null when it doesn't run any more. */
  async findSavedPort(): Promise<number | null> {
    const pid = this.savedPid
    const isThere = this.isRunning || (pid !== null && (await isProgramRunning(pid, this.name)))
    return isThere ? parsePortValue(readFile(this.#runFiles?.port)) : null
  }

  probeHealth(port: number): Promise<Health | null> {
    return probeSidecarHealth(localRoot(port), this.#options.parseHealth)
  }

  findFreePort(preferredPort = this.#options.defaultPort): Promise<number> {
    return findFreeLocalPort({ preferredPort, range: this.#options.portRange, label: this.name })
  }

  /**
   * Boots one after the other. Who asks for what is being booted shares its outcome. A boot that is stopped from outside
   * starts nothing any more, and when another one follows, its callers get that one's outcome.
   */
  runSingleFlight(key: string, start: (signal: AbortSignal) => Promise<Ready>): Promise<Ready> {
    const before = this.#boot
    if (before?.key === key && !before.signal.aborted) return before.outcome

    const { signal } = this.#stop
    const started = (async () => {
      await before?.end
      await this.#stopping
      signal.throwIfAborted()
      const ready = await start(signal)
      signal.throwIfAborted()
      return ready
    })()
    const outcome = started
      .catch(async (error) => {
        if (!signal.aborted) throw error
        // Whoever has stopped it may start it again.
        await this.#stopping
        if (boot.next) return boot.next.outcome
        throw signal.reason
      })
      .finally(() => {
        if (this.#boot === boot) this.#boot = undefined
      })
    const boot: Boot<Ready> = { key, signal, outcome, end: started.catch(() => {}) }
    if (before) before.next = boot
    this.#boot = boot
    return outcome
  }

  /** For starts within `runSingleFlight`, whose signal they hand on. */
  async spawnAndWaitForHealth(launch: SidecarSpawnRequest, signal: AbortSignal): Promise<Health> {
    const log = await this.#openLog()
    const logStart = (await log.stat()).size
    const child = await this.#spawn(launch, log, signal).finally(() => log.close())

    const { bootTimeoutMs = 60_000, healthHeaders, healthPollMs = 200, parseHealth } = this.#options
    const root = localRoot(launch.port)
    const readLog = followLog(this.logFile, logStart)
    const said = new Set<string>()
    const begunAt = performance.now()
    let lastWord = begunAt
    while (performance.now() - lastWord < bootTimeoutMs && performance.now() - begunAt < longestBootMs) {
      signal.throwIfAborted()
      const health = await probeSidecarHealth(
        root,
        parseHealth,
        Math.min(healthTimeoutMs, 5 * healthPollMs),
        healthHeaders,
      )
      const lines = await readLog()
      // One that says the same again and again isn't getting on.
      const news = lines.filter((line) => !said.has(line))
      for (const line of news) said.add(line)
      if (news.length > 0) lastWord = performance.now()
      for (const line of lines) launch.onLogLine?.(line)
      // Asked last: another program may have answered at its port.
      if (!isAlive(child)) throw await this.#earlyExit(child, logStart)
      if (health) {
        this.#onExit = launch.onExit
        return health
      }
      const pause = AbortSignal.any([signal, AbortSignal.timeout(healthPollMs)])
      await once(child, 'exit', { signal: pause }).catch(() => {})
    }
    await this.stopProcess()
    throw new SidecarHealthTimeoutError({
      sidecarName: this.name,
      timeoutMs: bootTimeoutMs,
      ...(await this.#withLogTail(`${this.name} did not become healthy within ${bootTimeoutMs} ms.`, logStart)),
    })
  }

  /** Stops the program, also one that is just being started. */
  stop(): Promise<void> {
    this.#stop.abort(new Error(`${this.name} startup cancelled by dispose().`))
    if (!this.#isClosed) this.#stop = new AbortController()
    const stopping = Promise.all([this.#stopping, this.stopProcess()]).then(() => {
      if (this.#stopping === stopping) this.#stopping = undefined
    })
    this.#stopping = stopping
    return stopping
  }

  /** Stops it for good: a start that is asked for from now on is cancelled as well. */
  close(): Promise<void> {
    this.#isClosed = true
    return this.stop()
  }

  /** For starts within `runSingleFlight` that need the place of what still runs. */
  async stopProcess(): Promise<void> {
    const { stopTimeoutMs = 3000 } = this.#options
    const child = this.#child
    const leftover = child ? null : this.savedPid
    this.#child = null
    if (child) await stopChild(child, stopTimeoutMs)
    else if (leftover) await stopLeftover(leftover, this.name, stopTimeoutMs)
    this.#removeRunFiles()
  }

  async #openLog(): Promise<FileHandle> {
    try {
      await mkdir(path.dirname(this.logFile), { recursive: true })
      return await open(this.logFile, 'a')
    } catch (cause) {
      throw this.#spawnError('Failed to open log file for', this.logFile, cause)
    }
  }

  /** The program writes into its log by itself, so that it lives on when this one crashes. */
  async #spawn({ command, args, port, env }: SidecarSpawnRequest, log: FileHandle, signal: AbortSignal) {
    signal.throwIfAborted()
    try {
      const child = spawn(command, args, { stdio: ['ignore', log.fd, log.fd], env, windowsHide: true })
      this.#child = child
      this.#onExit = undefined
      this.#writeRunFiles(child.pid, port)
      child.on('error', (error) => logNonFatalError('sidecar', error, this.name))
      child.once('exit', (code, exitSignal) => {
        // One that was stopped isn't ours any more.
        if (this.#child !== child) return
        this.#child = null
        this.#removeRunFiles()
        this.#onExit?.(code, exitSignal)
      })
      await once(child, 'spawn')
      return child
    } catch (cause) {
      this.#child = null
      throw this.#spawnError('Failed to spawn', command, cause)
    }
  }

  #spawnError(failure: string, command: string, cause: unknown) {
    return new SidecarSpawnError({
      sidecarName: this.name,
      command,
      cause,
      message: `${failure} ${this.name}: ${messageOf(cause)}`,
    })
  }

  async #earlyExit({ exitCode, signalCode }: ChildProcess, logStart: number) {
    const reason = `exited with code=${exitCode}, signal=${signalCode ?? 'none'}`
    return new SidecarEarlyExitError({
      sidecarName: this.name,
      exitCode,
      exitSignal: signalCode,
      ...(await this.#withLogTail(`${this.name} failed during startup (${reason}).`, logStart)),
    })
  }

  async #withLogTail(message: string, logStart: number) {
    const logTail = await readLogTail(this.logFile, 5, logStart)
    return { logTail, message: logTail.length > 0 ? [message, 'Last log lines:', ...logTail].join('\n') : message }
  }

  #writeRunFiles(pid: number | undefined, port: number) {
    if (!this.#runFiles || !pid) return
    try {
      mkdirSync(path.dirname(this.#runFiles.pid), { recursive: true })
      writeFileSync(this.#runFiles.pid, `${pid}\n`)
      writeFileSync(this.#runFiles.port, `${[port, this.#options.version].filter(Boolean).join(' ')}\n`)
    } catch (error) {
      logNonFatalError('sidecar', error, `${this.name} run files`)
    }
  }

  #removeRunFiles() {
    if (!this.#runFiles) return
    try {
      for (const file of Object.values(this.#runFiles)) rmSync(file, { force: true })
    } catch (error) {
      logNonFatalError('sidecar', error, `${this.name} run files`)
    }
  }
}

export const localRoot = (port: number) => `http://127.0.0.1:${port}`

/** The address of a server without the `/v1` that model requests go to. */
export const serverRoot = (baseUrl: string) => baseUrl.replace(/\/+$/, '').replace(/\/v1$/, '')

/** What a server that is ready says of itself, and null from any other. */
export async function probeSidecarHealth<Health>(
  root: string,
  parseHealth: (answer: unknown) => Health | null,
  timeoutMs = healthTimeoutMs,
  headers: Readonly<Record<string, string>> = {},
): Promise<Health | null> {
  try {
    const response = await fetch(`${root}/health`, { headers, signal: AbortSignal.timeout(timeoutMs) })
    const answer: unknown = await response.json()
    return response.ok ? parseHealth(answer) : null
  } catch {
    return null
  }
}

export function parsePortValue(text: string | undefined): number | null {
  const port = Number.parseInt(text?.trim() ?? '', 10)
  return port > 0 && port <= 65_535 ? port : null
}

const isAlive = ({ exitCode, signalCode }: ChildProcess) => exitCode === null && signalCode === null

function readFile(file: string | undefined): string | undefined {
  try {
    return file && readFileSync(file, 'utf8')
  } catch {
    // It isn't there.
  }
}
