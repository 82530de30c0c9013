import type { Browser } from './browser/process.ts'
import type { Dock } from './desktop/dock.ts'
import { type Launch, registerLinks } from './desktop/links.ts'
import { Events } from './emitter.ts'
import { claimInstance, type InstanceClaim, type StartArguments } from './instance.ts'
import { ownProcess } from './own-process.ts'
import { defaultUserDataPath, describeProgram, systemLocale } from './program.ts'
import { goToScreen, readScreenAddress } from './screen-address.ts'
import type { ShellApp } from './types.ts'
import type { FirstWindowPlace, Windows } from './windows/windows.ts'

interface AppOptions {
  name: string
  entry: string
  env: NodeJS.ProcessEnv
  commandLine: ShellApp['commandLine']
  browser: Browser
  windows: Windows
  dock(): Dock
  complain: ShellApp['complain']
}

type AppEvents = {
  'second-instance': [argv: string[], cwd: string]
  'open-url': [url: string]
  activate: []
  'all-windows-closed': []
  'before-quit': [event: { preventDefault(): void }]
  'will-quit': []
}

const crashLoop = 60_000
const goodbyeLimit = 1000

/** The life of the program, from the lock to the last window. */
export class App extends Events<AppEvents> implements ShellApp {
  name: string
  userDataPath: string
  readonly version: string
  readonly isPackaged: boolean
  readonly appPath: string
  readonly resourcesPath: string
  readonly commandLine: ShellApp['commandLine']
  readonly #options: AppOptions
  #locale: string | undefined
  #claim: InstanceClaim | null = null
  #isQuitting = false
  #lastCrash = Number.NEGATIVE_INFINITY

  constructor(options: AppOptions) {
    super()
    const { name, entry, env, commandLine, browser, windows } = options
    const program = describeProgram(entry)
    this.#options = options
    this.name = name
    this.version = program.version
    this.isPackaged = program.isPackaged
    this.appPath = program.appPath
    this.resourcesPath = program.resourcesPath
    this.commandLine = commandLine
    this.userDataPath = defaultUserDataPath(name, env)
    windows.on('all-closed', () => {
      if (this.#isQuitting) return
      // The browser ends with its last window, and would take along what opens just then. So that gets a new one.
      void windows.reopen(() => browser.close())
      this.emit('all-windows-closed')
    })
    browser.on('ended', (how) => (how === 'quit' ? windows.closeAll() : this.#recover()))
  }

  get locale(): string {
    this.#locale ??= systemLocale()
    return this.#locale
  }

  get versions(): ShellApp['versions'] {
    return { shell: this.version, runtime: process.versions.node, engine: this.#options.browser.version }
  }

  async requestSingleInstance(): Promise<boolean> {
    const { browser, env } = this.#options
    const screen = browser.isHeadless ? {} : readScreenAddress(env)
    const own = { argv: process.argv, cwd: process.cwd(), screen }
    this.#claim = await claimInstance(this.userDataPath, own, (other) => this.#hearSecondStart(other))
    return this.#claim !== null
  }

  async start(firstWindow?: FirstWindowPlace): Promise<void> {
    this.#quitOnSignals()
    const started = this.#options.windows.start(firstWindow)
    void this.locale // takes a while the first time; the browser takes longer
    await started
  }

  registerLinks(scheme: string, launch = this.#ownLaunch()): void {
    void registerLinks(scheme, launch, this.#options.env)
  }

  setBadge(count: number): void {
    this.#options.dock().setBadge(count)
  }

  requestAttention(): void {
    this.#options.dock().requestAttention()
  }

  userDefault(name: string): string {
    return this.#options.dock().userDefault(name)
  }

  complain(problem: string): void {
    this.#options.complain(problem)
  }

  quit(): void {
    if (this.#isQuitting) return
    this.#claim?.stopListening()
    let isHeld = false
    const preventDefault = () => {
      isHeld = true
    }
    this.emit('before-quit', { preventDefault })
    if (!isHeld) void this.#leave()
  }

  exit(code: number): void {
    // The process may outlive this, and nobody could start the program.
    this.#claim?.release()
    this.#claim = null
    ownProcess.exit(code)
  }

  /** An installed program is started by its launcher: the version that runs now goes with one of the next. */
  #ownLaunch(): Launch {
    const { entry, env } = this.#options
    const launcher = this.isPackaged ? env.VX_LAUNCHER : undefined
    if (!launcher) return { program: process.execPath, args: [entry] }
    return { program: launcher, args: [], icon: `${launcher}.svg` }
  }

  async #leave(): Promise<void> {
    this.#isQuitting = true
    const { browser, windows } = this.#options
    await windows.sayGoodbye(goodbyeLimit)
    this.emit('will-quit')
    await browser.close()
    this.exit(0)
  }

  /** Whoever starts the program again may sit at another screen by now. Its windows come there. */
  #hearSecondStart({ argv, cwd, screen = {} }: StartArguments): void {
    const { browser, env, windows } = this.#options
    if (!browser.isHeadless && goToScreen(screen, env)) void windows.reopen(() => browser.close())
    this.emit('second-instance', argv, cwd)
  }

  /** The browser has crashed, but the program hasn't: its windows come back where they were. */
  #recover(): void {
    if (this.#isQuitting) return
    const isLoop = Date.now() - this.#lastCrash < crashLoop
    this.#lastCrash = Date.now()
    if (!isLoop) return void this.#options.windows.reopen()
    const problem = `The browser that shows the windows of ${this.name} has crashed twice. Start ${this.name} again; if that doesn't help, update the browser or name another one in VX_BROWSER_PATH.`
    console.error(problem)
    this.complain(problem)
    this.quit()
  }

  #quitOnSignals(): void {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.once(signal, () => {
        process.once(signal, () => this.exit(1)) // whoever asks twice doesn't want to wait
        this.quit()
      })
    }
  }
}
