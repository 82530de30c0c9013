/*
 * Keeps what is known about the agent's program in a few fields, and changes them by probing,
 * installing, signing in and listening to runs. A probe finds the program first, then asks for the
 * latest release, then reads the quota; `describe` starts nothing and just puts the fields and the
 * current settings together. Settings are read anew at each step, so they may change between
 * calls. Starting a run or a sign-in finds the program again and builds its environment from the
 * same settings and profile folder. What is known about access belongs to one combination of
 * sign-in settings and lapses with it.
 */
import path from 'node:path'
import type { AntigravityDelegateStatus, AntigravityQuotaBucket } from '#shared/contracts/antigravity-status.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { type Environment, resolveLoginShellEnv } from '../../../base/processes/login-shell-env.ts'
import type { SecretSlot } from '../../../base/settings/secret-slot.ts'
import type { AcpAgentRunnerEvent, AntigravityTier, ParsedAcpModel } from '../runner-events.ts'
import type { AntigravityDelegateSettings } from '../settings.ts'
import { type AntigravityBinaryResolution, glanceAtProgram, resolveAntigravityBinary } from './find-program.ts'
import { type AntigravityInstallProgress, installAntigravityCli } from './install.ts'
import { type AntigravityLaunchEnv, buildAntigravityLaunchEnv } from './launch-environment.ts'
import { findExhaustedBucket, probeAntigravityQuota } from './quota.ts'
import { fetchAntigravityManifest, type ReleaseSource, releaseSource } from './release.ts'
import { Runtimes } from './runtimes.ts'
import { type AntigravityLoginHandle, startAntigravityLogin } from './sign-in.ts'
import { tellsUsage } from './version.ts'

export interface AntigravityProgramOptions {
  readonly getSettings: () => AntigravityDelegateSettings
  readonly apiKey: SecretSlot
  /** `.vantrel` in the person's home. */
  readonly dataFolder: string
  readonly openUrl: (url: string) => void
  /** Something has changed by itself. */
  readonly onChange: () => void
  /** Default: that of the person's login shell. */
  readonly resolveEnv?: () => Promise<Environment>
  /** Default: the maker's. */
  readonly releases?: ReleaseSource
}

/**
 * A quota read at 12:00 is used until 12:05, unless one of its buckets resets earlier or a refresh
 * is forced.
 */
const quotaFreshMs = 5 * 60_000
const preparedKeys = ['GEMINI_API_KEY', 'GOOGLE_GEMINI_BASE_URL']
/**
 * Both the answer before an agent has told its modes and the filter for what it tells later: a
 * mode that isn't listed here is dropped in `hear`.
 */
const knownModes = ['default', 'accept-edits', 'auto', 'plan']

/** The agent's program on this computer: whether it's there, up to date and signed in, and how it is started. */
export class AntigravityProgram {
  readonly runtimes: Runtimes
  readonly #options: AntigravityProgramOptions
  /**
   * Undefined until the first look. `describe` then falls back to null and false, which reads as
   * not installed.
   */
  #found: AntigravityBinaryResolution | undefined
  /**
   * Once it is filled, later probes don't ask for it again; while it is null, each probe of an
   * enabled agent does.
   */
  #latestVersion: string | null = null
  #tier: AntigravityTier | null = null
  #models: readonly ParsedAcpModel[] = []
  #modes: readonly string[] = knownModes
  /**
   * An `at` of 0 is older than any freshness limit, so the next probe asks again.
   */
  #quota: { readonly buckets: readonly AntigravityQuotaBucket[]; readonly at: number } = { buckets: [], at: 0 }
  /** What the maker's service has said to a sign-in. */
  #access: { readonly signIn: string; readonly isDenied: boolean } | undefined
  /**
   * Also tells whether a sign-in is still the current one: code that has waited compares its own
   * handle with this one.
   */
  #signIn: AntigravityLoginHandle | undefined
  #isInstalling = false
  #installPercent: number | undefined
  /**
   * From the last installation or sign-in. It hides the error of the found program in `describe`
   * until another attempt clears it.
   */
  #error: string | null = null
  #checkedAtMs = 0

  constructor(options: AntigravityProgramOptions) {
    this.#options = options
    this.runtimes = new Runtimes(path.join(options.dataFolder, 'runtimes', 'antigravity'))
  }

  /** As far as it is known without another look. */
  describe(activeRuns: number): AntigravityDelegateStatus {
    const { authMode, enabled, gcpProject, profileMode } = this.#options.getSettings()
    const { binaryPath = null, error = null, isSupported = false, source = null, version = null } = this.#found ?? {}
    const hasApiKey = Boolean(this.#apiKey)
    // A key is needed for `api_key` and a project for `vertex_adc`; other modes count as
    // configured at once. So `vertex_adc` with an empty project gives false even when a key is
    // stored.
    const configured = authMode === 'api_key' ? hasApiKey : authMode !== 'vertex_adc' || gcpProject !== ''
    const installed = binaryPath !== null
    return {
      enabled,
      installed,
      configured,
      authMode,
      profileMode,
      hasApiKey,
      activeRuns,
      access: this.#accessNow,
      ready: installed && isSupported && configured && !this.#isInstalling,
      binaryPath,
      binarySource: source,
      detectedVersion: version,
      latestAvailableVersion: this.#latestVersion,
      minVersionMet: isSupported,
      tierName: this.#tier?.name ?? null,
      tierId: this.#tier?.id ?? null,
      tierUpgradeUri: this.#tier?.upgradeUri ?? null,
      quotaBuckets: this.#quota.buckets,
      availableModels: this.#models.map(({ id, label }) => ({ id, label })),
      availableModes: this.#modes,
      installInProgress: this.#isInstalling,
      installPercent: this.#installPercent,
      loginInProgress: this.#signIn !== undefined,
      awaitingAuthCodePaste: this.#signIn?.awaitsCode ?? false,
      error: this.#error ?? error,
      checkedAtMs: this.#checkedAtMs,
    }
  }

  /** Looks how it stands. One that is switched off is neither started nor asked for anywhere. */
  async probe(forceQuotaRefresh = false): Promise<void> {
    // Comes before the settings are read, so a change made while the shell was answering still
    // counts.
    const env = await this.#resolveEnv()
    const { binaryPath, enabled } = this.#options.getSettings()
    this.#checkedAtMs = Date.now()
    // A glance only looks at files, so `detectedVersion` becomes null here. The quota and the
    // latest version stay as they were.
    if (!enabled) {
      this.#found = await glanceAtProgram(binaryPath, this.runtimes, env)
      return
    }
    const { binaryPath: found, isSupported, version } = await this.find(env)
    const releases = this.#options.releases ?? releaseSource
    // A failed request becomes null and doesn't end the probe, because the quota can be read
    // without it.
    if (releases) this.#latestVersion ??= (await fetchAntigravityManifest(releases).catch(() => null))?.version ?? null
    if (found && isSupported) await this.#readQuota(found, version, forceQuotaRefresh)
  }

  async find(env: Environment): Promise<AntigravityBinaryResolution> {
    // Remembered even when the result is a failure, since `describe` takes its path, version and
    // error from here.
    this.#found = await resolveAntigravityBinary(this.#options.getSettings().binaryPath, this.runtimes, env)
    return this.#found
  }

  /** An environment that somebody else has prepared is all that the agent gets. */
  async prepare(given?: Environment): Promise<AntigravityLaunchEnv & { readonly binaryPath: string }> {
    const base = given ?? (await this.#resolveEnv())
    // Looked up again for every run, because the program may have been replaced or removed since
    // the last probe.
    const { binaryPath, error, isSupported } = await this.find(base)
    // A path alone isn't enough: a program of the wrong version has one too, and then `error` says
    // what is wrong.
    if (!binaryPath || !isSupported) {
      throw new Error(
        error ?? 'Google Antigravity CLI is not installed. Install it in Settings → Coding agents → Antigravity.',
      )
    }
    // A home in the given environment takes the place of the profile folder that belongs to the
    // sign-in mode.
    const launch = await this.#launch(base, given?.GEMINI_HOME)
    // A key that was prepared for this agent counts more than that of the settings.
    const prepared = Object.entries(given ?? {}).filter(([name]) => preparedKeys.includes(name))
    // Spread last, so that the prepared values replace those of the same name. Without `given` the
    // list is empty and the launch environment stays as built.
    return { ...launch, binaryPath, env: { ...launch.env, ...Object.fromEntries(prepared) } }
  }

  exhaustedBucket(model: string | undefined): AntigravityQuotaBucket | undefined {
    return findExhaustedBucket(this.#quota.buckets, model)
  }

  /** Agents tell more of themselves while they work. */
  hear(event: AcpAgentRunnerEvent): void {
    if (event.kind === 'tier') this.#tier = event.tier
    if (event.kind !== 'config_synced') return
    const { models, modes } = event.config
    // From `plan` and an unknown mode only `plan` is kept. If nothing is left, the modes known so
    // far stay, so the choice never becomes empty.
    const known = modes.filter((mode) => knownModes.includes(mode))
    if (models.length > 0) this.#models = models
    if (known.length > 0) this.#modes = known
  }

  /** Whether the maker's service knows the person, as a run has shown. */
  setAccess(isDenied: boolean): void {
    // The mark is stored along with the answer, so that the answer stops counting when the
    // settings lead to another sign-in.
    this.#access = { signIn: this.#signInMark, isDenied }
    if (isDenied) this.#quota = { buckets: [], at: 0 }
  }

  async install(): Promise<void> {
    const releases = this.#options.releases ?? releaseSource
    if (!releases) {
      throw new Error(
        'Antigravity cannot be installed from here yet. Install its CLI (`agy`) by hand, or choose its path.',
      )
    }
    // Nothing is awaited between this check and the next line, so two calls in this process can't
    // both pass. Other processes are kept out by the installer's lock file.
    if (this.#isInstalling) throw new Error('Another Antigravity CLI installation is already in progress.')
    this.#isInstalling = true
    this.#error = null
    try {
      await installAntigravityCli(this.runtimes, releases, (progress) => this.#noteInstall(progress))
    } catch (error) {
      // Kept for `describe` as well as thrown, since the status is also read by those who didn't
      // start the installation.
      this.#error = messageOf(error)
      throw error
    } finally {
      // Has to happen after a failure too, as `ready` stays false while this is set.
      this.#isInstalling = false
      this.#installPercent = undefined
    }
  }

  #noteInstall({ downloadedBytes, phase, totalBytes }: AntigravityInstallProgress): void {
    // Rounded down: 1999 of 4000 bytes give 49. Without a known total there is no percentage.
    const percent = phase === 'downloading' && totalBytes ? Math.floor((100 * downloadedBytes) / totalBytes) : undefined
    // Chunks come far more often than whole percents change, so listeners are told only when the
    // number differs.
    if (percent === undefined || percent === this.#installPercent) return
    this.#installPercent = percent
    this.#options.onChange()
  }

  /** Gives where the person signs in, if the program says it. `onSignedIn` comes later. */
  async startLogin(onSignedIn: () => void): Promise<string | undefined> {
    const env = await this.#resolveEnv()
    const { binaryPath, error } = await this.find(env)
    if (!binaryPath) throw new Error(error ?? 'Google Antigravity CLI is not installed yet.')
    const launch = await this.#launch(env)
    // A loop, because another call may start its own sign-in while this one waits for the
    // cancelling. After the last check nothing is awaited until the new handle is stored, so there
    // is one at most.
    while (this.#signIn) await this.cancelLogin()
    const signIn = startAntigravityLogin(binaryPath, launch)
    this.#signIn = signIn
    void signIn.end.then(({ error }) => {
      if (this.#signIn !== signIn) return // cancelled
      this.#signIn = undefined
      this.#error = error ?? null
      if (!error) {
        // Comes before the callback, so that whoever is called already sees the access as granted.
        this.setAccess(false)
        onSignedIn()
      }
      this.#options.onChange()
    })
    const authorizeUrl = await signIn.authorizeUrl
    // Cancelled or replaced while waiting for the address, so no page is opened for it.
    if (this.#signIn !== signIn) return undefined
    if (authorizeUrl) this.#options.openUrl(authorizeUrl)
    return authorizeUrl
  }

  /** False when nobody is signing in. */
  submitLoginCode(code: string): boolean {
    this.#signIn?.submit(code)
    return this.#signIn !== undefined
  }

  async cancelLogin(): Promise<void> {
    const signIn = this.#signIn
    // Cleared before waiting, so that the end of this sign-in is taken for a cancelled one and
    // leaves the error and access alone.
    this.#signIn = undefined
    await signIn?.cancel()
  }

  async #readQuota(binaryPath: string, version: string | null, force: boolean): Promise<void> {
    const { authMode } = this.#options.getSettings()
    // Buckets from an earlier mode or version would be misleading here, so they are dropped.
    if (!authMode.startsWith('oauth') || !tellsUsage(version)) {
      this.#quota = { buckets: [], at: 0 }
      return
    }
    const { at, buckets } = this.#quota
    // A bucket that was read at 12:00 and resets at 12:03 makes the reading stale at 12:03.
    // Buckets without a reset time don't count.
    const hasReset = buckets.some(({ resetsAtMs }) => resetsAtMs !== null && resetsAtMs <= Date.now())
    const isFresh = Date.now() - at < quotaFreshMs && !hasReset
    // Somebody may have signed in by hand.
    if (!force && (isFresh || this.#accessNow === 'refused')) return
    const quota = await probeAntigravityQuota(binaryPath, await this.#launch(await this.#resolveEnv()))
    // Has to be told apart before `length` is looked at, because a string has one too.
    if (quota === 'denied') this.setAccess(true)
    // No answer says nothing, and is asked for again.
    else if (quota.length > 0) {
      this.setAccess(false)
      this.#quota = { buckets: quota, at: Date.now() }
    }
  }

  #launch(base: Environment, home?: string): Promise<AntigravityLaunchEnv> {
    const settings = { ...this.#options.getSettings(), apiKey: this.#apiKey }
    // One folder for each mode, so that changing the mode leaves the files of another sign-in
    // where they are.
    const profile = path.join(this.#options.dataFolder, 'profiles', 'antigravity', settings.authMode)
    return buildAntigravityLaunchEnv(base, settings, home ?? profile)
  }

  #resolveEnv(): Promise<Environment> {
    return (this.#options.resolveEnv ?? resolveLoginShellEnv)()
  }

  get #apiKey(): string {
    // A key of nothing but spaces counts as none.
    return this.#options.apiKey.load()?.trim() ?? ''
  }

  get #accessNow(): AntigravityDelegateStatus['access'] {
    // Null stands for unknown: no answer has come yet, or the settings have changed since.
    if (this.#access?.signIn !== this.#signInMark) return null
    return this.#access.isDenied ? 'refused' : 'granted'
  }

  /** Differs from another sign-in. */
  get #signInMark(): string {
    const { authMode, gcpProject, profileMode } = this.#options.getSettings()
    // Of the key only its presence goes in, so the secret itself isn't copied into the mark.
    return [authMode, profileMode, gcpProject, Boolean(this.#apiKey)].join(':')
  }
}
