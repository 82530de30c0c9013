import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { CannotStart } from '../cannot-start.ts'
import { Events } from '../emitter.ts'
import { goToScreen, isOnWayland, readScreenAddress, type ScreenAddress } from '../screen-address.ts'
import { blackStart } from './black-start.ts'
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

/** A busy computer may need most of it. Whoever waits longer than that for a window waits in vain. */
export const answerLimit = 60_000
const closeLimit = 3000
const retryDelay = 500
const retries = 5
/** How a browser writes of what goes wrong. That it has no message bus keeps none from starting. */
const faultLine = /:(?:ERROR|FATAL):(?!dbus)\S+\] (.+)/
/** How a browser ends that found another one on its profile, which took the request or was just closing. */
const profileInUse = [0, 21]

/** No installed browser can be used. */
class BrowserMissing extends CannotStart {
  constructor(problem: string) {
    super(
      `${problem} Windows are shown with Chromium, Google Chrome or Microsoft Edge. Install one of them, or name its program in VX_BROWSER_PATH.`,
    )
  }
}

/** The installed browser as a child process. It can be started again after it has ended. */
export class Browser extends Events<{ ended: [how: 'quit' | 'crashed'] }> {
  /** Of the program; empty until it has answered. */
  version = ''
  readonly #options: BrowserOptions
  readonly #openers = new Set<ChildProcess>()
  #program = ''
  #profile = ''
  #looks: NodeJS.ProcessEnv = {}
  /** Where the last one could show its windows. */
  #screen: ScreenAddress = {}
  /** What the last one wrote before it was ready. */
  #complaints = ''
  #starting: Promise<void> | null = null
  #running: { child: ChildProcess; pipe: Pipe } | null = null
  #closed = Promise.resolve()

  constructor(options: BrowserOptions) {
    super()
    this.#options = options
  }

  get isHeadless(): boolean {
    return this.#options.switches.has('headless')
  }

  /** Whether its windows stand on a Wayland desktop. The person may have named a platform. */
  get isOnWayland(): boolean {
    const { env, switches } = this.#options
    const named = switches.get('ozone-platform') ?? switches.get('ozone-platform-hint') ?? 'auto'
    return !this.isHeadless && (named === 'auto' ? isOnWayland(env) : named === 'wayland')
  }

  /** True from the moment it is started. */
  get isRunning(): boolean {
    return this.#starting !== null
  }

  /** The conversation with the browser as a whole. */
  get root(): Session {
    if (!this.#running) throw new TargetGone('The browser is not running.')
    return this.#running.pipe.browser
  }

  /** Resolves when the browser is ready; does nothing more when it already is. */
  start(first?: FirstWindow): Promise<void> {
    this.#starting ??= this.#start(first).catch((error) => {
      this.#starting = null
      throw error
    })
    return this.#starting
  }

  /** Asks the running browser for one more window. It appears as a new page with that address. */
  openWindow(url: string): void {
    // Should the browser end right now, this process would become one itself. It ends with its pipe, like any other.
    const opener = this.#spawn([`--app=${url}`])
    this.#openers.add(opener)
    const limit = setTimeout(() => opener.kill('SIGKILL'), answerLimit)
    const forget = () => {
      clearTimeout(limit)
      this.#openers.delete(opener)
    }
    opener.on('exit', forget)
    opener.on('error', (error) => {
      forget()
      console.error(`The browser can't be asked for a window. ${error.message}`)
    })
    for (const stream of opener.stdio) stream?.on('error', () => {})
  }

  /** Waits also for an end that has already begun. */
  close(): Promise<void> {
    if (this.#running) this.#closed = this.#end(this.#running)
    return this.#closed
  }

  async #end({ child, pipe }: { child: ChildProcess; pipe: Pipe }): Promise<void> {
    this.#running = null // so that nobody takes it for a crash
    this.#starting = null
    const ended = once(child, 'exit')
    pipe.browser.tell('Browser.close')
    const limit = setTimeout(() => child.kill('SIGKILL'), closeLimit)
    await ended
    clearTimeout(limit)
  }

  async #start(first?: FirstWindow): Promise<void> {
    const { env } = this.#options
    const screen = readScreenAddress(env)
    try {
      await this.#startHere(first)
      this.#screen = screen
    } catch (error) {
      // Meanwhile somebody has called the windows to another screen.
      if (!isDeepStrictEqual(readScreenAddress(env), screen)) return this.#start(first)
      // Who has called the windows may sit in an old terminal, whose screen is gone or doesn't answer.
      if (!goToScreen(this.#screen, env)) throw error
      await this.#startHere(first)
    }
  }

  async #startHere(first?: FirstWindow): Promise<void> {
    const program = findBrowser(this.#options.env)
    if (!program) throw new BrowserMissing('No browser was found.')
    this.#program = program
    this.#profile = profileFolder(program, this.#options.userData())
    mkdirSync(this.#profile, { recursive: true, mode: 0o700 })
    unlockAfterRenaming(this.#profile)
    forgetServiceWorkers(this.#profile)
    this.#looks = blackStart(this.#profile, this.#options.env)
    keepNoPasswords(this.#profile)

    for (let attempt = 0; attempt <= retries; attempt++) {
      const exitCode = await this.#launch(first)
      if (exitCode === 'running') return
      await sleep(retryDelay) // its last words are still on their way
      if (!profileInUse.includes(exitCode)) break
    }
    const [, fault] = faultLine.exec(this.#complaints) ?? []
    if (fault) throw new CannotStart(`${program} ends as soon as it is started. It says: ${fault}`)
    throw new BrowserMissing(`${program} ends as soon as it is started.`)
  }

  async #launch(first: FirstWindow | undefined): Promise<'running' | number> {
    const child = this.#spawn(firstWindowFlags(first), 'pipe')
    const ended = new Promise<number>((resolve) => {
      child.on('exit', (code) => resolve(code ?? -1))
      child.on('error', () => resolve(-1))
    })
    this.#complaints = ''
    child.stderr?.setEncoding('utf8').on('data', (text) => {
      if (!this.#running) this.#complaints += text
    })
    const pipe = new Pipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
    const prepared = Promise.all([this.#options.prepare(pipe), this.#readVersion(pipe.browser)])
    const silence = Promise.withResolvers<'silent'>()
    const limit = setTimeout(() => silence.resolve('silent'), answerLimit)
    const outcome = await Promise.race([
      prepared.then(
        () => 'running' as const,
        (error) => {
          if (error instanceof TargetGone) return ended
          child.kill('SIGKILL')
          throw new BrowserMissing(`${this.#program} seems to be too old: update it (${error.message}).`)
        },
      ),
      ended,
      silence.promise,
    ]).finally(() => clearTimeout(limit))

    if (outcome === 'silent') {
      child.kill('SIGKILL')
      throw new BrowserMissing(
        `${this.#program} runs but does not answer: this computer may be too busy, or a policy keeps programs from using it.`,
      )
    }
    if (outcome === 'running') {
      this.#running = { child, pipe }
      void ended.then((code) => this.#ended(child, code === 0 ? 'quit' : 'crashed'))
    }
    return outcome
  }

  async #readVersion(browser: Session): Promise<void> {
    const { product } = await browser.send('Browser.getVersion')
    this.version = product.replace(/^.*\//, '')
  }

  /** In a process group of its own, so that Ctrl+C in a terminal reaches only the main process. */
  #spawn(flags: string[], errors: 'ignore' | 'pipe' = 'ignore'): ChildProcess {
    const { switches } = this.#options
    // By itself it may look for an X server alone.
    const platform = this.isOnWayland && !switches.has('ozone-platform') ? ['--ozone-platform=wayland'] : []
    return spawn(this.#program, [...commonFlags(this.#profile, switches), ...platform, ...flags], {
      stdio: ['ignore', 'ignore', errors, 'pipe', 'pipe'],
      env: { ...this.#options.env, ...this.#looks },
      detached: process.platform !== 'win32',
    })
  }

  #ended(child: ChildProcess, how: 'quit' | 'crashed'): void {
    for (const opener of this.#openers) opener.kill('SIGKILL')
    if (this.#running?.child !== child) return
    this.#running = null
    this.#starting = null
    this.emit('ended', how)
  }
}

/**
 * A killed browser leaves its lock behind, with the name of the computer. When that name has changed since, the browser
 * believes that another computer uses the profile and refuses to start.
 */
function unlockAfterRenaming(profile: string): void {
  const lock = join(profile, 'SingletonLock')
  let owner: string
  try {
    owner = readlinkSync(lock)
  } catch {
    return // there is none
  }
  if (!owner.startsWith(`${hostname()}-`)) rmSync(lock)
}

/** What is typed here are tokens and keys. "Save password?" would cover the page, and keep them in the browser's store. */
function keepNoPasswords(profile: string): void {
  const file = join(profile, 'Default', 'Preferences')
  let settings: Record<string, unknown> = {}
  try {
    settings = { ...JSON.parse(readFileSync(file, 'utf8')) }
  } catch {
    // It is new, or damaged: then the browser begins anew as well.
  }
  if (settings.credentials_enable_service === false) return
  try {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    writeFileSync(`${file}.new`, JSON.stringify({ ...settings, credentials_enable_service: false }), { mode: 0o600 })
    renameSync(`${file}.new`, file)
  } catch (error) {
    console.error(`The browser may offer to save passwords. ${(error as Error).message}`)
  }
}

/**
 * A service worker whose script came from the shell works until the browser ends. The next browser can't start it from
 * its store, and the pages that it serves would wait for it for ever. Pages register theirs again.
 */
function forgetServiceWorkers(profile: string): void {
  for (const store of ['Database', 'ScriptCache']) {
    rmSync(join(profile, 'Default', 'Service Worker', store), { recursive: true, force: true })
  }
}
