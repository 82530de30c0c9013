import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { Events } from '../emitter.ts'
import { findBrowser } from './find.ts'
import { commonFlags, type FirstWindow, firstWindowFlags, profileFolder, type Switches } from './flags.ts'
import { Pipe, type Session, TargetGone } from './pipe.ts'

interface BrowserOptions {
  env: NodeJS.ProcessEnv
  userData(): string
  switches: Switches
  /** Sends what every run of the browser has to know first. The browser is ready when all of it is answered. */
  prepare(pipe: Pipe): Promise<unknown>
}

const answerLimit = 15_000
const closeLimit = 3000
const retryDelay = 500
const retries = 5

/** No installed browser could be used. The message tells people what to do. */
export class BrowserMissing extends Error {
  constructor(problem: string, options?: ErrorOptions) {
    super(
      `${problem} Vantrel shows its windows with Chromium, Google Chrome or Microsoft Edge. Install one of them, or set VX_BROWSER_PATH to its program.`,
      options,
    )
  }
}

/** The installed browser as a child process. It can be started again after it has ended. */
export class Browser extends Events<{ ended: [how: 'quit' | 'crashed'] }> {
  readonly #options: BrowserOptions
  readonly #openers = new Set<ChildProcess>()
  #program = ''
  #profile = ''
  #child: ChildProcess | null = null
  #pipe: Pipe | null = null
  #starting: Promise<void> | null = null
  /** Of the browser; empty before it has been started. */
  version = ''

  constructor(options: BrowserOptions) {
    super()
    this.#options = options
  }

  get isHeadless(): boolean {
    return this.#options.switches.has('headless')
  }

  get isRunning(): boolean {
    return this.#starting !== null
  }

  /** The conversation with the browser as a whole. */
  get root(): Session {
    if (!this.#pipe) throw new TargetGone('The browser is not running.')
    return this.#pipe.browser
  }

  /** Resolves when the browser is ready; does nothing more when it already is. */
  start(first?: FirstWindow): Promise<void> {
    this.#starting ??= this.#start(first).catch((error) => {
      this.#starting = null
      throw error
    })
    return this.#starting
  }

  async #start(first?: FirstWindow): Promise<void> {
    const program = findBrowser(this.#options.env)
    if (!program) throw new BrowserMissing('No browser was found.')
    this.#program = program
    this.#profile = profileFolder(program, this.#options.userData())
    mkdirSync(this.#profile, { recursive: true, mode: 0o700 })

    for (let attempt = 0; attempt <= retries; attempt++) {
      if (await this.#launch(first)) return
      // An older browser was still closing on the same profile, took the request and ended.
      await sleep(retryDelay)
    }
    throw new BrowserMissing(`${program} ends as soon as it is started.`)
  }

  /** Asks the running browser for one more window. It appears as a new page with that address. */
  openWindow(url: string): void {
    const opener = this.#spawn([`--app=${url}`])
    this.#openers.add(opener)
    const limit = setTimeout(() => opener.kill('SIGKILL'), answerLimit)
    opener.on('close', () => {
      clearTimeout(limit)
      this.#openers.delete(opener)
    })
  }

  async close(): Promise<void> {
    const child = this.#child
    if (!child) return
    this.#child = null // so that nobody takes it for a crash
    const ended = once(child, 'exit')
    this.root.tell('Browser.close')
    const limit = setTimeout(() => child.kill('SIGKILL'), closeLimit)
    await ended
    clearTimeout(limit)
  }

  async #launch(first: FirstWindow | undefined): Promise<boolean> {
    const child = this.#spawn(['--remote-debugging-pipe', ...firstWindowFlags(first)], ['pipe', 'pipe'])
    const ended = new Promise<'ended'>((resolve) => child.on('close', () => resolve('ended')))
    const [, , , out, input] = child.stdio
    const pipe = new Pipe(out as Writable, input as Readable)
    const limit = new AbortController()
    const outcome = await Promise.race([
      this.#options.prepare(pipe).then(() => 'ready', endedOr),
      ended,
      sleep(answerLimit, 'silent', { signal: limit.signal }),
    ]).finally(() => limit.abort())

    if (outcome === 'silent') {
      child.kill('SIGKILL')
      throw new BrowserMissing(`${this.#program} does not answer.`)
    }
    if (outcome === 'ended') return false
    this.#child = child
    this.#pipe = pipe
    this.version = (await pipe.browser.send('Browser.getVersion')).product.replace(/^.*\//, '')
    child.on('exit', (code) => this.#ended(child, code === 0 ? 'quit' : 'crashed'))
    return true
  }

  /** In a process group of its own, so that Ctrl+C in a terminal reaches only the main process. */
  #spawn(flags: string[], pipes: 'pipe'[] = []): ChildProcess {
    const child = spawn(this.#program, [...commonFlags(this.#profile, this.#options.switches), ...flags], {
      stdio: ['ignore', 'ignore', 'ignore', ...pipes],
      env: this.#options.env,
      detached: process.platform !== 'win32',
    })
    child.on('error', (error) => console.error(`${this.#program} could not be started. ${error.message}`))
    return child
  }

  #ended(child: ChildProcess, how: 'quit' | 'crashed'): void {
    for (const opener of this.#openers) opener.kill('SIGKILL') // left alone, it would become a browser of its own
    if (this.#child !== child) return
    this.#child = null
    this.#pipe = null
    this.#starting = null
    this.emit('ended', how)
  }
}

function endedOr(error: unknown): 'ended' {
  if (error instanceof TargetGone) return 'ended'
  throw error
}
