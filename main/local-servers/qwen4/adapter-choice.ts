import { readQwen4EnvConfig } from '../../base/env/env.ts'
import type { DesktopLogger } from '../../base/logger.ts'
import { type LocalModelPrefs, resolveLocalModelConfig } from '../../base/settings/local-model-prefs.ts'
import type { SearchPlaces } from '../../models/search-places.ts'
import { SurgicalAdapters, type SurgicalLoraSpec } from '../../models/surgery/surgical-adapters.ts'
import type { ActiveAdapter } from './adapters.ts'
import { withoutAdapter } from './start-server.ts'

export interface AdapterChoiceOptions {
  readonly places: SearchPlaces
  readonly getPrefs: () => LocalModelPrefs
  readonly logger: Pick<DesktopLogger, 'warn'>
}

export interface ChosenAdapter {
  readonly adapter: ActiveAdapter | null
  /** What it is admitted by. Null for one that needs no admission. */
  readonly spec: SurgicalLoraSpec | null
}

/** Which adapter a server starts with: the one that was chosen while the program ran, else the one of the settings. */
export class AdapterChoice {
  readonly #options: AdapterChoiceOptions
  readonly #surgical: SurgicalAdapters
  #chosen: ChosenAdapter | null = null
  #lastChange: Promise<unknown> = Promise.resolve()
  /** The adapter of the settings that no start works with, and why. It's left out until the program ends or one is chosen. */
  #unusable: { readonly path: string; readonly notice: string } | null = null

  constructor(options: AdapterChoiceOptions) {
    this.#options = options
    this.#surgical = new SurgicalAdapters(options.places.homeDir)
  }

  /** Null when the settings decide. */
  get chosen(): ChosenAdapter | null {
    return this.#chosen
  }

  /** Why a server runs without the adapter of the settings. */
  get notice(): string | null {
    return this.#unusable?.notice ?? null
  }

  /** Lets in an adapter that was made for one certain model. */
  admit(spec: SurgicalLoraSpec, modelPath: string | null) {
    return this.#surgical.admit(spec, modelPath)
  }

  /**
   * Starts take the adapter from now on. When `apply` fails, or tells of an error, they take the one from before again.
   * One change waits for the other, or a failed one could bring back what the other has replaced.
   */
  change<Outcome extends { readonly error: string | null }>(
    chosen: ChosenAdapter,
    apply: () => Promise<Outcome>,
  ): Promise<Outcome> {
    const change = this.#lastChange.then(async () => {
      const before = this.#chosen
      this.#chosen = chosen
      let isApplied = false
      try {
        const outcome = await apply()
        isApplied = outcome.error === null
        if (isApplied) this.#keep(chosen.spec)
        return outcome
      } finally {
        // Unless a stop has left it to the settings meanwhile.
        if (!isApplied && this.#chosen === chosen) this.#chosen = before
      }
    })
    this.#lastChange = change.catch(() => {})
    return change
  }

  /** Every later start checks an admitted adapter again. */
  #keep(spec: SurgicalLoraSpec | null) {
    this.#unusable = null
    if (spec) this.#surgical.save(spec)
    else this.#surgical.forget()
  }

  leaveToSettings(): void {
    this.#chosen = null
  }

  /** What was admitted once may have changed since, and so may the model. */
  async forStart(modelPath: string): Promise<ActiveAdapter | null> {
    const { adapter, spec } = this.#chosen ?? this.#configured()
    if (!adapter || !spec) return adapter
    const admission = await this.#surgical.admit(spec, modelPath)
    if (admission.ok) return { ...adapter, scorecard: admission.scorecardSummary }
    this.leaveOut(adapter.path, withoutAdapter(adapter.path, admission.error))
    return null
  }

  #configured(): ChosenAdapter {
    const { getPrefs, places } = this.#options
    const config = resolveLocalModelConfig(getPrefs(), 'qwen4-35b-a3b')
    const path = config.activeLoraId ?? readQwen4EnvConfig(places.env).loraPath
    if (!path || path === this.#unusable?.path) return { adapter: null, spec: null }
    return { adapter: { path, scorecard: null }, spec: this.#surgical.findSaved(path) }
  }

  /** Later starts do without that adapter of the settings. */
  leaveOut(path: string, notice: string): void {
    this.#unusable = { path, notice }
    this.#options.logger.warn('quorlix', notice)
  }
}
