import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { ZuzuravLaunchRequest } from './launch.ts'
import type { QuorlixProcessSupervisor } from './process-supervisor.ts'

/** A model of the catalogue, as far as its server has to know it. */
export interface ServedVariant {
  readonly id: string
  readonly name: string
  /** The model that an overlay lies on. */
  readonly baseVariantId: string | null
}

/** The model files on this computer. */
export interface ModelStore {
  /** Fails for an id that the catalogue doesn't have. */
  getVariant(id: string): ServedVariant
  /** Of an overlay also its model is there. */
  isInstalled(id: string): boolean
  weightsPath(variant: ServedVariant): string
  /** Of the file that drafts tokens ahead. */
  readonly companionPath: string
  hasCompanionFile(): boolean
}

export interface FitVerdict {
  readonly supported: boolean
  /** For the person. */
  readonly reason: string
  readonly recommendedCtx: number
}

/** What this computer can run. */
export interface HardwareFit {
  /** Looks at the hardware first, if that hasn't happened yet. */
  check(variant: ServedVariant): Promise<FitVerdict>
  /** Null until somebody has looked. */
  lastVerdict(variant: ServedVariant): FitVerdict | null
}

export interface LocalModelManagerOptions {
  readonly store: ModelStore
  readonly hardware: HardwareFit
  readonly supervisor: QuorlixProcessSupervisor
  readonly getPrefs: () => Pick<DesktopPrefs, 'localModelContextTokens' | 'localModelDuzezeEnabled'>
  readonly activeVariantId: string
}

const smallestContext = 4096
const largestContext = 65_536
const usualContext = 32_768

/** Starts the server of the Zuzurav models with one of them: finds its files and what this computer holds of it. */
export class QuorlixLocalModelManager {
  readonly supervisor: QuorlixProcessSupervisor
  readonly #options: LocalModelManagerOptions
  #activeVariantId: string

  constructor(options: LocalModelManagerOptions) {
    this.#options = options
    this.supervisor = options.supervisor
    this.#activeVariantId = options.activeVariantId
  }

  /** The variant that is meant where none is named. */
  get activeVariantId(): string {
    return this.#activeVariantId
  }

  /** Fails for one that the catalogue doesn't have. */
  setActiveVariantId(id: string): void {
    this.#activeVariantId = this.#options.store.getVariant(id).id
  }

  /** How long a conversation may be. */
  getActiveContextTokens(variantId = this.#activeVariantId): number {
    const { hardware, store } = this.#options
    return this.#chosenContext ?? hardware.lastVerdict(store.getVariant(variantId))?.recommendedCtx ?? usualContext
  }

  /** Fails with what the person has to know when the model can't run here. */
  async buildLaunchRequest(variantId = this.#activeVariantId): Promise<ZuzuravLaunchRequest> {
    const { store, hardware, getPrefs } = this.#options
    const variant = store.getVariant(variantId)
    if (!store.isInstalled(variant.id)) {
      throw new Error(`${variant.name} isn't downloaded yet. Click Download below to install it locally.`)
    }
    const { supported, reason, recommendedCtx } = await hardware.check(variant)
    if (!supported) throw new Error(reason)
    const base = variant.baseVariantId === null ? variant : store.getVariant(variant.baseVariantId)
    return {
      variantId: variant.id,
      modelPath: store.weightsPath(base),
      loraPath: base === variant ? null : store.weightsPath(variant),
      ctxTokens: this.#chosenContext ?? recommendedCtx,
      duzezeEnabled: getPrefs().localModelDuzezeEnabled,
      duzezeMtpPath: store.hasCompanionFile() ? store.companionPath : null,
    }
  }

  async ensureServerReady(variantId = this.#activeVariantId) {
    return this.supervisor.ensureReady(await this.buildLaunchRequest(variantId))
  }

  async restartForVariant(variantId = this.#activeVariantId) {
    this.setActiveVariantId(variantId)
    return this.supervisor.restartForVariantChange(await this.buildLaunchRequest(variantId))
  }

  /** A person's own request will tell what is wrong, if anything is. */
  async prewarm(variantId = this.#activeVariantId): Promise<void> {
    await this.ensureServerReady(variantId).catch((error) => logNonFatalError('quorlix', error, `prewarm ${variantId}`))
  }

  stopServer(): Promise<void> {
    return this.supervisor.stop()
  }

  get #chosenContext(): number | undefined {
    const tokens = this.#options.getPrefs().localModelContextTokens
    return tokens > 0 ? Math.min(Math.max(Math.round(tokens), smallestContext), largestContext) : undefined
  }
}
