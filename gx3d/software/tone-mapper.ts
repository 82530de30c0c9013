/*
 * Bends the 16-bit light of the pixel buffers into RGBA bytes. A table with one byte for each
 * amount of light is filled first, then bloom is added to the light, and only then is each channel
 * looked up. The table and the glow's array are kept between calls, and the table is filled anew
 * only when its settings change. Bloom is written into the source's own colours, so a second call
 * with the same buffers would add it again.
 */
import {
  applyBlackLift,
  applyBloomMix,
  bloomShare,
  exposureCurve,
  isBloomActive,
  luminance,
  type RenderGraphConfig,
} from '../core/render-graph.ts'
import { MOST_LIGHT, type PixelBuffers, toByte, WHITE_LIGHT } from './pixel-buffers.ts'

/**
 * The shift gives a negative number, but storing it in a `Uint32Array` wraps it to 0xff000000.
 */
const OPAQUE = 0xff << 24

/** Turns the drawn light into the picture's bytes. */
export class ToneMapper {
  /** The byte for each amount of light. */
  readonly #bytes = new Uint8Array(MOST_LIGHT + 1)
  #bytesFor = ''
  /** The light that glows. */
  #glowing = new Float32Array(0)

  /** `clearAlpha` is that of the pixels that show no mesh. */
  resolve(
    source: PixelBuffers,
    output: Uint8ClampedArray<ArrayBuffer>,
    config: RenderGraphConfig,
    clearAlpha: number,
  ): void {
    this.#bendCurve(config)
    if (isBloomActive(config) && config.bloom.mix > 0) {
      this.#findGlowing(source, config)
      addBloom(source, this.#glowing, config.bloom.mix)
    }
    // A view of words needs `output` to begin at a multiple of four bytes in its buffer.
    writeBytes(source.color, new Uint32Array(output.buffer, output.byteOffset, output.length / 4), this.#bytes)
    // This has to follow the writing, which makes each pixel opaque.
    if (clearAlpha < 1) clearBehind(source.faces, output, toByte(clearAlpha))
  }

  #bendCurve({ hdrEnabled, exposure, blackLift }: RenderGraphConfig): void {
    // Without HDR neither exposure nor black lift counts, so one key does for all their values.
    const wanted = hdrEnabled ? `${exposure} ${blackLift}` : 'cut off'
    if (wanted === this.#bytesFor) return
    this.#bytesFor = wanted
    for (let light = 0; light <= MOST_LIGHT; light++) {
      const value = light / WHITE_LIGHT
      // When cut off, 2048 is half of white and becomes byte 128, while 4096 and all above it
      // become 255.
      this.#bytes[light] = toByte(hdrEnabled ? applyBlackLift(exposureCurve(value, exposure), blackLift) : value)
    }
  }

  #findGlowing({ color }: PixelBuffers, { bloom }: RenderGraphConfig): void {
    if (this.#glowing.length !== color.length) this.#glowing = new Float32Array(color.length)
    const glowing = this.#glowing
    for (let at = 0; at < color.length; at += 3) {
      const red = color[at]!
      const green = color[at + 1]!
      const blue = color[at + 2]!
      // One share for all three channels keeps the hue of what glows.
      const share = bloomShare(luminance(red, green, blue) / WHITE_LIGHT, bloom.threshold, bloom.knee)
      glowing[at] = red * share
      glowing[at + 1] = green * share
      glowing[at + 2] = blue * share
    }
  }
}

/** Four bytes at once, in the order in which all computers with a browser keep them. */
function writeBytes(color: Uint16Array, words: Uint32Array, bytes: Uint8Array): void {
  for (let pixel = 0, at = 0; pixel < words.length; pixel++, at += 3) {
    // Red goes into the lowest byte, which comes first in memory.
    words[pixel] = OPAQUE | (bytes[color[at + 2]!]! << 16) | (bytes[color[at + 1]!]! << 8) | bytes[color[at]!]!
  }
}

function clearBehind(faces: Uint32Array, output: Uint8ClampedArray, alpha: number): void {
  for (let pixel = 0; pixel < faces.length; pixel++) if (faces[pixel] === 0) output[pixel * 4 + 3] = alpha
}

/** Each pixel gets some of its neighbours' glow. */
function addBloom({ color, width, height }: PixelBuffers, glowing: Float32Array, mix: number): void {
  for (let row = 0; row < height; row++) {
    // At the border the offset is 0, so a pixel's own glow stands in for the missing neighbour.
    const up = row > 0 ? -width * 3 : 0
    const down = row < height - 1 ? width * 3 : 0
    for (let column = 0; column < width; column++) {
      const left = column > 0 ? -3 : 0
      const right = column < width - 1 ? 3 : 0
      const first = (row * width + column) * 3
      for (let at = first; at < first + 3; at++) {
        // The weights, 0.4 and four times 0.15, add up to 1, so an even glow keeps its strength.
        // Reading from `glowing` keeps pixels that are already mixed out of the sum.
        const around = glowing[at + left]! + glowing[at + right]! + glowing[at + up]! + glowing[at + down]!
        // Without the limit, too much light would wrap round to dark in 16 bits.
        color[at] = Math.min(MOST_LIGHT, applyBloomMix(color[at]!, 0.4 * glowing[at]! + 0.15 * around, mix))
      }
    }
  }
}
