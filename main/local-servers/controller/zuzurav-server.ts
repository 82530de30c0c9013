/*
 * Gives the address of the Zuzurav 2 Mini server and works out anew, at each use, which variant it
 * should run. Start and restart wait for the hardware probe, read the variant from prefs and
 * report, and pass its id to the manager, which does the actual work. The getters don't wait, so
 * before the probe their answer can rest on a report that isn't there yet.
 */
import type { ZuzuravServerView } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { ModelVariant } from '../../models/catalogue/model-variant.ts'
import type { ServerOnDemand } from '../exclusivity.ts'
import type { QuorlixLocalModelManager } from '../zuzurav/local-model-manager.ts'
import { activeZuzuravVariant } from './active-variants.ts'
import type { KnownHardware } from './known-hardware.ts'

export interface ZuzuravServerOptions {
  readonly manager: QuorlixLocalModelManager
  readonly hardware: KnownHardware
  readonly getPrefs: () => Readonly<DesktopPrefs>
}

/** The server of Zuzurav 2 Mini, with the variant that the person has chosen. */
export class ZuzuravServer implements ServerOnDemand {
  readonly manager: QuorlixLocalModelManager
  readonly #options: ZuzuravServerOptions

  constructor(options: ZuzuravServerOptions) {
    this.#options = options
    this.manager = options.manager
  }

  /**
   * Nothing is cached, so a changed preference shows here at once, though the running server may
   * still hold the earlier variant.
   */
  get activeVariant(): ModelVariant {
    const { getPrefs, hardware } = this.#options
    return activeZuzuravVariant(getPrefs(), hardware.report)
  }

  /** For people. */
  get modelName(): string {
    return `Zuzurav 2 Mini (Local · ${this.activeVariant.quantization})`
  }

  /** How long a conversation may be. */
  get contextTokens(): number {
    return this.manager.getActiveContextTokens(this.activeVariant.id)
  }

  get logFile(): string {
    return this.manager.supervisor.logFile
  }

  getServerSnapshot(): ZuzuravServerView {
    return this.manager.supervisor.getSnapshot()
  }

  /** Which variant it is can depend on the hardware. */
  async ensureServerBaseUrl(): Promise<string> {
    // Has to come before `activeVariant` is read, or the choice could be made without a report and
    // the wrong variant loaded.
    await this.#options.hardware.ensureProbed()
    return modelAddress(await this.manager.ensureServerReady(this.activeVariant.id))
  }

  async restartServerBaseUrl(): Promise<string> {
    await this.#options.hardware.ensureProbed()
    return modelAddress(await this.manager.restartForVariant(this.activeVariant.id))
  }

  stop(): Promise<void> {
    return this.manager.stopServer()
  }
}

/**
 * Adds the `/v1` that `ServerOnDemand` promises; the manager's address comes without it.
 */
const modelAddress = ({ baseUrl }: ZuzuravServerView) => `${baseUrl}/v1`
