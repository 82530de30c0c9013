import { setTimeout as wait } from 'node:timers/promises'
import type { ShellUpdater } from '#platform/shell/types.ts'
import type { BuildInfo, UpdateState } from '#shared/contracts/build.ts'
import { apiHttpClientFacade } from '#shared/http/api-http-client.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { withKeyEnv } from '../../base/env/key-env.ts'
import type { DesktopLogger } from '../../base/logger.ts'
import { classifyUpdateError } from './update-failure.ts'
import { evaluateUpdateManifest } from './update-manifest.ts'

const firstCheckDelay = 15_000
const manifestInterval = 600_000
const manifestTimeLimit = 25_000
const restInterval = 1000

export interface UpdaterOptions {
  readonly build: BuildInfo
  /** Only an installed program can replace itself. */
  readonly isPackaged: boolean
  readonly cloudOrigin: string
  readonly shellUpdater: ShellUpdater
  readonly logger: DesktopLogger
  readonly onState: (state: UpdateState) => void
  /** A restart would stop an agent. */
  readonly isAgentAtWork: () => boolean
  /** Asks whether the program may restart now. */
  readonly confirmRestart: (version: string) => Promise<boolean>
}

/**
 * Looks for newer versions and installs them. An installed program loads them by itself and takes them when it quits;
 * development builds also hear of newer commits.
 */
export class Updater {
  readonly #options: UpdaterOptions
  #state: UpdateState
  /** A person waits for the answer of the check that runs. */
  #isManual = false
  /** The version that is ready; "" before. */
  #downloaded = ''
  /** The person is asked, or will be once no agent works. */
  #isOffering = false
  #quitScope: 'quit' | 'restart' = 'quit'

  constructor(options: UpdaterOptions) {
    this.#options = options
    const { channel, version, build, commit } = options.build
    this.#state = {
      status: 'idle',
      channel,
      currentVersion: version,
      currentBuild: build,
      currentCommit: commit,
      latestVersion: version,
      latestBuild: build,
      latestCommit: commit,
      summary: '',
      canAutoApply: false,
      autoApplyMode: 'download',
      detail: '',
    }
  }

  currentUpdateState(): UpdateState {
    return this.#state
  }

  /** Keeps an installed program up to date from now on. */
  start(): void {
    if (!this.#options.isPackaged) return
    this.#followDownloads()
    setTimeout(() => {
      void this.#checkManifest({ explicit: false })
      setInterval(() => void this.#checkManifest({ explicit: false }), manifestInterval).unref()
      this.#checkReleases()
    }, firstCheckDelay).unref()
  }

  /** A person asked. The state tells what comes of it. */
  requestUpdateCheck(): void {
    const { isPackaged, onState } = this.#options
    if (this.#downloaded) {
      onState(this.#state) // a check that fails would take the way to install it
      return
    }
    if (!isPackaged && !this.#followsCommits) {
      this.#set({ status: 'up_to_date', detail: 'Local dev build' })
      return
    }
    this.#isManual = isPackaged
    this.#set({ status: 'checking', detail: '' })
    void this.#checkManifest({ explicit: true })
    if (isPackaged) this.#checkReleases()
  }

  /** A person wants the newer version. While an agent works it is only loaded: the question comes after the work. */
  applyPendingUpdate(): void {
    if (!this.#options.isPackaged) return
    if (!this.#downloaded) this.requestUpdateCheck()
    else if (this.#options.isAgentAtWork()) void this.#offerRestart()
    else this.#restart()
  }

  /** For what outlives the program: whether it will be back at once. */
  resolveQuitScope(): 'quit' | 'restart' {
    return process.env.VX_QUIT_SCOPE === 'restart' ? 'restart' : this.#quitScope
  }

  get #followsCommits(): boolean {
    return this.#options.build.channel === 'dev' && this.#options.build.commit !== ''
  }

  #set(change: Partial<UpdateState>) {
    this.#state = { ...this.#state, ...change }
    this.#options.onState(this.#state)
  }

  #followDownloads() {
    const { shellUpdater } = this.#options
    shellUpdater.on('available', (version) => {
      this.#isManual = false
      this.#offer({ status: 'updating', latestVersion: version, summary: `Downloading Vantrel ${version}…` })
    })
    shellUpdater.on('not-available', (version) => {
      this.#isManual = false
      const latestVersion = version || this.#options.build.version
      this.#set({ status: 'up_to_date', latestVersion, canAutoApply: false, detail: '' })
    })
    shellUpdater.on('error', (error) => this.#handleUpdaterError(error))
    shellUpdater.on('downloaded', (version) => {
      this.#isManual = false
      this.#downloaded = version
      this.#offer({ status: 'ready', latestVersion: version, summary: `Vantrel ${version} is ready to restart.` })
      void this.#offerRestart()
    })
  }

  #offer(change: Partial<UpdateState>) {
    this.#set({ canAutoApply: this.#options.isPackaged, autoApplyMode: 'download', detail: '', ...change })
  }

  /** Once no agent works, and again if one does when the person says yes. */
  async #offerRestart() {
    if (this.#isOffering) return
    this.#isOffering = true
    const { confirmRestart, isAgentAtWork } = this.#options
    try {
      do {
        while (isAgentAtWork()) await wait(restInterval, undefined, { ref: false })
        if (!(await confirmRestart(this.#downloaded))) return
      } while (isAgentAtWork())
      this.#restart()
    } catch (error) {
      logNonFatalError('desktop/updater', error, 'offer-restart')
    } finally {
      this.#isOffering = false
    }
  }

  #restart() {
    this.#quitScope = 'restart'
    this.#options.shellUpdater.quitAndInstall(withKeyEnv(process.env))
  }

  #checkReleases() {
    this.#options.shellUpdater.check().catch((error: unknown) => this.#handleUpdaterError(error))
  }

  #handleUpdaterError(failure: unknown) {
    const { missingFeed, message } = classifyUpdateError(failure)
    this.#options.logger.warn('updater', `check failed: ${message}`)
    const isManual = this.#isManual
    this.#isManual = false
    if (!isManual) return this.#set({ status: 'idle', detail: '', canAutoApply: false })
    const outcome = missingFeed ? { status: 'up_to_date' as const, detail: '' } : failed(message)
    this.#set({ ...outcome, canAutoApply: false })
  }

  /** Asks the cloud for the newest commit. `explicit`: a person waits for the answer. */
  async #checkManifest({ explicit }: { explicit: boolean }) {
    if (!this.#followsCommits) return
    try {
      const { decision, summary, ...latest } = evaluateUpdateManifest(this.#options.build, await this.#fetchManifest())
      if (decision === 'invalid') throw new Error('')
      if (decision === 'available') {
        this.#offer({ status: this.#downloaded ? 'ready' : 'available', summary, ...latest })
      } else if (explicit) {
        this.#set({ status: 'up_to_date', ...latest, canAutoApply: false, detail: '' })
      }
    } catch (error) {
      logNonFatalError('desktop/updater', error, 'dev-manifest-check')
      // An installed program is also told by the check for releases.
      if (explicit && !this.#options.isPackaged) this.#set(failed(classifyUpdateError(error).message))
    }
  }

  async #fetchManifest(): Promise<unknown> {
    const { build, cloudOrigin } = this.#options
    const { channel, platform, arch } = build
    const query = new URLSearchParams({ app: 'desktop-bare', channel, platform, arch })
    const { ok, status, json } = await apiHttpClientFacade.request({
      url: `${cloudOrigin}/api/updates/manifest?${query}`,
      headers: { accept: 'application/json' },
      timeoutMs: manifestTimeLimit,
    })
    if (!ok) throw new Error(`HttpError: ${status}`)
    return json()
  }
}

const failed = (detail: string): Partial<UpdateState> => ({ status: 'error', detail })
