import {
  applyBlackLift,
  applyBloomMix,
  bloomShare,
  exposureCurve,
  isBloomActive,
  luminance,
  type RenderGraphConfig,
} from '../core/render-graph.ts'
import { type PixelBuffers, toByte } from './pixel-buffers.ts'

/** Steps of the tone curve. Two next to each other differ by less than a byte does. */
const CURVE_STEPS = 4096

/** From here on the curve is as good as white, counted in `exposure`. */
const WHITE_EXPOSURE = 8

/** Turns the drawn light into the picture's bytes. */
export class ToneMapper {
  readonly #curve = new Uint8Array(CURVE_STEPS + 1)
  #curveOf: RenderGraphConfig | null = null
  /** The light that glows, three floats a pixel. */
  #glowing = new Float32Array(0)

  resolve(source: PixelBuffers, output: Uint8ClampedArray<ArrayBuffer>, config: RenderGraphConfig): void {
    const words = new Uint32Array(output.buffer, output.byteOffset, output.length / 4)
    if (!config.hdrEnabled) {
      writeClamped(source.color, words)
      return
    }
    this.#bendCurve(config)
    const stepsPerLight = (CURVE_STEPS * config.exposure) / WHITE_EXPOSURE
    if (isBloomActive(config) && config.bloom.mix > 0) {
      this.#findGlowing(source, config)
      addBloom(source, this.#glowing, config.bloom.mix)
    }
    writeToned(source.color, words, this.#curve, stepsPerLight)
  }

  #bendCurve(config: RenderGraphConfig): void {
    if (this.#curveOf === config) return
    this.#curveOf = config
    const { exposure, blackLift } = config
    for (let step = 0; step <= CURVE_STEPS; step++) {
      const light = (step / CURVE_STEPS) * (WHITE_EXPOSURE / exposure)
      this.#curve[step] = toByte(applyBlackLift(exposureCurve(light, exposure), blackLift))
    }
  }

  #findGlowing({ color, width, height }: PixelBuffers, { bloom }: RenderGraphConfig): void {
    if (this.#glowing.length !== width * height * 3) this.#glowing = new Float32Array(width * height * 3)
    const glowing = this.#glowing
    for (let at = 0, out = 0; at < color.length; at += 4, out += 3) {
      const red = color[at]!
      const green = color[at + 1]!
      const blue = color[at + 2]!
      const share = bloomShare(luminance(red, green, blue), bloom.threshold, bloom.knee)
      glowing[out] = red * share
      glowing[out + 1] = green * share
      glowing[out + 2] = blue * share
    }
  }
}

function writeClamped(color: Float32Array, words: Uint32Array): void {
  for (let pixel = 0, at = 0; pixel < words.length; pixel++, at += 4) {
    const red = (color[at]! * 255 + 0.5) | 0
    const green = (color[at + 1]! * 255 + 0.5) | 0
    const blue = (color[at + 2]! * 255 + 0.5) | 0
    const alpha = (color[at + 3]! * 255 + 0.5) | 0
    words[pixel] = pack(within(red, 255), within(green, 255), within(blue, 255), within(alpha, 255))
  }
}

function writeToned(color: Float32Array, words: Uint32Array, curve: Uint8Array, stepsPerLight: number): void {
  for (let pixel = 0, at = 0; pixel < words.length; pixel++, at += 4) {
    const red = (color[at]! * stepsPerLight + 0.5) | 0
    const green = (color[at + 1]! * stepsPerLight + 0.5) | 0
    const blue = (color[at + 2]! * stepsPerLight + 0.5) | 0
    const alpha = (color[at + 3]! * 255 + 0.5) | 0
    words[pixel] = pack(
      curve[within(red, CURVE_STEPS)]!,
      curve[within(green, CURVE_STEPS)]!,
      curve[within(blue, CURVE_STEPS)]!,
      within(alpha, 255),
    )
  }
}

/** Each pixel gets some of its neighbours' glow. */
function addBloom({ color, width, height }: PixelBuffers, glowing: Float32Array, mix: number): void {
  for (let row = 0; row < height; row++) {
    const up = row > 0 ? -width * 3 : 0
    const down = row < height - 1 ? width * 3 : 0
    for (let column = 0; column < width; column++) {
      const pixel = row * width + column
      const left = column > 0 ? -3 : 0
      const right = column < width - 1 ? 3 : 0
      for (let channel = 0; channel < 3; channel++) {
        const at = pixel * 3 + channel
        const around = glowing[at + left]! + glowing[at + right]! + glowing[at + up]! + glowing[at + down]!
        const out = pixel * 4 + channel
        color[out] = applyBloomMix(color[out]!, 0.4 * glowing[at]! + 0.15 * around, mix)
      }
    }
  }
}

/** Whole numbers are far quicker to compare than others. */
const within = (value: number, most: number): number => (value < 0 ? 0 : Math.min(value, most))

/** Four bytes at once, in the order in which all computers with a browser keep them. */
const pack = (red: number, green: number, blue: number, alpha: number): number =>
  (alpha << 24) | (blue << 16) | (green << 8) | red
