export interface FixedStepClockOptions {
  /** Steps in a second. */
  readonly hz?: number
  /** The most steps of one `advance`. Time beyond them is lost, or a slow device would never catch up. */
  readonly maxSubsteps?: number
  readonly initialTick?: number
}

export type OnTick = (tick: number, stepSeconds: number) => void

/** Turns the uneven time between pictures into steps of equal length. */
export class FixedStepClock {
  readonly hz: number
  readonly fixedDt: number
  readonly maxSubsteps: number
  #tick: number
  #accumulator = 0

  constructor({ hz = 60, maxSubsteps = 8, initialTick = 0 }: FixedStepClockOptions = {}) {
    this.hz = Number.isFinite(hz) && hz > 0 ? hz : 60
    this.fixedDt = 1 / this.hz
    this.maxSubsteps = maxSubsteps >= 1 ? Math.floor(maxSubsteps) : 8
    this.#tick = wholeTick(initialTick)
  }

  get tick(): number {
    return this.#tick
  }

  get elapsedSimSeconds(): number {
    return this.#tick * this.fixedDt
  }

  /** `alpha` says how far the time has come into the next step, from 0 to 1. */
  advance(seconds: number, onTick?: OnTick) {
    if (Number.isFinite(seconds) && seconds > 0) {
      this.#accumulator += Math.min(seconds, this.fixedDt * this.maxSubsteps)
    }
    let ticks = 0
    // Three thirtieths are a little less than a tenth.
    while (this.#accumulator + 1e-12 >= this.fixedDt && ticks < this.maxSubsteps) {
      this.#accumulator = Math.max(0, this.#accumulator - this.fixedDt)
      ticks++
      this.#step(onTick)
    }
    const alpha = Math.min(1, this.#accumulator / this.fixedDt)
    return { ticks, alpha, fixedDt: this.fixedDt, tickAfter: this.#tick }
  }

  stepExact(count: number, onTick?: OnTick): number {
    for (let left = Math.floor(count); left > 0; left--) this.#step(onTick)
    return this.#tick
  }

  reset(tick = 0): void {
    this.#accumulator = 0
    this.#tick = wholeTick(tick)
  }

  #step(onTick: OnTick | undefined): void {
    this.#tick++
    onTick?.(this.#tick, this.fixedDt)
  }
}

const wholeTick = (tick: number) => Math.max(0, Math.floor(tick))
