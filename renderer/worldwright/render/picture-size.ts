import { clampNumber } from '#gx3d/core/numbers.ts'

/** Longer than this, and a player sees each single picture. */
const SLOW_MS = 20
const SLOW_FRAMES = 15
const [SMALLEST_SCALE, STEP] = [0.5, 0.125]

/** How many pixels are drawn. A larger window shows them enlarged; so does a computer that can't draw more in time. */
export class PictureSize {
  #scale = 1
  #slowFrames = 0

  for({ clientWidth, clientHeight }: HTMLCanvasElement): { width: number; height: number } {
    const pixels = (length: number, low: number, high: number) =>
      clampNumber(Math.round(clampNumber(length, low, high) * this.#scale), low, high)
    return {
      width: pixels(clientWidth || innerWidth, 320, 1280),
      height: pixels(clientHeight || innerHeight, 240, 800),
    }
  }

  /** Told how long each frame has taken. A single slow one means nothing. */
  drawnIn(milliseconds: number): void {
    this.#slowFrames = milliseconds > SLOW_MS ? this.#slowFrames + 1 : 0
    if (this.#slowFrames < SLOW_FRAMES) return
    this.#slowFrames = 0
    this.#scale = Math.max(SMALLEST_SCALE, this.#scale - STEP)
  }
}
