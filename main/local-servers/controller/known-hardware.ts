import { findModelVariant } from '../../models/catalogue/catalogue.ts'
import {
  checkModelHardwareSupport,
  type FittedVariant,
  type HardwareSupportVerdict,
} from '../../models/hardware/hardware-fit.ts'
import type { HardwareReport } from '../../models/hardware/hardware-report.ts'
import type { HardwareFit } from '../zuzurav/local-model-manager.ts'

/** What was last seen of this computer's hardware. */
export class KnownHardware implements HardwareFit {
  readonly #look: () => Promise<HardwareReport>
  #report: HardwareReport | null = null
  #looking: Promise<HardwareReport> | null = null

  constructor(look: () => Promise<HardwareReport>) {
    this.#look = look
  }

  /** Null until somebody has looked. */
  get report(): HardwareReport | null {
    return this.#report
  }

  /** Looks again. Whoever asks meanwhile gets the same answer. */
  probe(): Promise<HardwareReport> {
    this.#looking ??= this.#look()
      .then((report) => {
        this.#report = report
        return report
      })
      .finally(() => {
        this.#looking = null
      })
    return this.#looking
  }

  async ensureProbed(): Promise<HardwareReport> {
    return this.#report ?? this.probe()
  }

  async check(variant: FittedVariant): Promise<HardwareSupportVerdict> {
    await this.ensureProbed()
    return this.lastVerdict(variant)!
  }

  /** Of a variant's id alone, too. Without a variant it's about Zuzurav 2 Mini. */
  lastVerdict(variant: FittedVariant = {}): HardwareSupportVerdict | null {
    return this.#report && checkModelHardwareSupport(this.#report, findModelVariant(variant.id ?? '') ?? variant)
  }
}
