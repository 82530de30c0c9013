/**
 * Keeps a streak of slow frames and a latch that closes when the streak first reaches the required
 * length; only a reset opens it again.
 */
const DEFAULT_THRESHOLD_MS = 4
const DEFAULT_FRAMES = 10

/** Trips once when so many frames in a row have been slow. */
export class FrameTimeShedder {
  readonly thresholdMs: number
  readonly consecutiveFramesRequired: number
  #slowStreak = 0
  #isShed = false

  constructor(thresholdMs = DEFAULT_THRESHOLD_MS, consecutiveFramesRequired = DEFAULT_FRAMES) {
    this.thresholdMs = Number.isFinite(thresholdMs) && thresholdMs > 0 ? thresholdMs : DEFAULT_THRESHOLD_MS
    this.consecutiveFramesRequired = Number.isFinite(consecutiveFramesRequired)
      ? Math.max(1, Math.floor(consecutiveFramesRequired))
      : DEFAULT_FRAMES
  }

  get isShed(): boolean {
    return this.#isShed
  }

  get consecutiveSlowFrames(): number {
    return this.#slowStreak
  }

  /** True for the one frame that trips it. */
  recordFrame(ms: number): boolean {
    // A time equal to the threshold counts as fast, and one that isn't finite breaks the streak as
    // well.
    if (!Number.isFinite(ms) || ms <= this.thresholdMs) {
      this.#slowStreak = 0
      return false
    }
    // Counts on after tripping, so the streak can exceed the required number.
    this.#slowStreak++
    if (this.#isShed || this.#slowStreak < this.consecutiveFramesRequired) return false
    this.#isShed = true
    return true
  }

  reset(): void {
    this.#slowStreak = 0
    this.#isShed = false
  }
}
