/*
 * Blends HUD quads into a finished picture of four bytes per pixel, in list order, so later quads
 * cover earlier ones. A quad is scaled to pixels, clipped to the picture and blended pixel by
 * pixel. Plain shapes take their coverage from `hudQuadCoverage`; glyphs take it from the atlas,
 * through a sampler that is built once per quad.
 */
import { HUD_QUAD, HUD_QUAD_FLOATS, hudQuadCoverage, hudQuadKindOf } from '../core/hud-draw-list.ts'
import { clampUnit } from '../core/numbers.ts'
import type { GlyphAtlas } from '../text/glyph-atlas.ts'
import { toByte } from './pixel-buffers.ts'

const FAINTEST_QUAD = 0.001

/** Lays HUD quads over the finished picture. */
export function rasterizeHudQuads(
  width: number,
  height: number,
  dpr: number,
  output: Uint8ClampedArray,
  data: Float32Array,
  count: number,
  atlas: () => GlyphAtlas,
): void {
  for (let at = 0; at < count * HUD_QUAD_FLOATS; at += HUD_QUAD_FLOATS) {
    const x = data[at + HUD_QUAD.x]! * dpr
    const y = data[at + HUD_QUAD.y]! * dpr
    const w = data[at + HUD_QUAD.width]! * dpr
    const h = data[at + HUD_QUAD.height]! * dpr
    const alpha = data[at + HUD_QUAD.alpha]!
    // Written as a negation so that NaN in alpha or size also skips the quad.
    if (!(alpha > FAINTEST_QUAD && w > 0 && h > 0)) continue
    const kind = hudQuadKindOf(data[at + HUD_QUAD.kind]!)
    const cut = data[at + HUD_QUAD.cutOrRadiusPx]! * dpr
    const glyph = kind === 'glyph' ? glyphSampler(atlas(), data, at, w, h) : null
    const red = data[at + HUD_QUAD.red]!
    const green = data[at + HUD_QUAD.green]!
    const blue = data[at + HUD_QUAD.blue]!

    // The bounds are generous by up to a pixel, and the coverage test below sorts out the extras.
    // With x at 10.2 and a width of 5, columns 10 to 16 are tried.
    const right = Math.min(width - 1, Math.ceil(x + w))
    const bottom = Math.min(height - 1, Math.ceil(y + h))
    for (let row = Math.max(0, Math.floor(y)); row <= bottom; row++) {
      for (let column = Math.max(0, Math.floor(x)); column <= right; column++) {
        // Measured from the quad's corner to the pixel's middle: column 10 with x at 10.2 gives
        // 0.3.
        const px = column + 0.5 - x
        const py = row + 0.5 - y
        const shape = hudQuadCoverage(px, py, w, h, kind, cut)
        if (shape === 0) continue
        // For a glyph the shape merely decides whether the pixel is tried; the atlas gives the
        // amount.
        const cover = (glyph ? glyph(px / w, py / h) : shape) * alpha
        if (cover <= FAINTEST_QUAD) continue
        const out = (row * width + column) * 4
        // Also brings the old bytes down to the scale of the quad's colours. A red of 1 at cover
        // 0.25 over an old 102 gives 0.25 + 0.3 = 0.55.
        const rest = (1 - cover) / 255
        output[out] = toByte(red * cover + output[out]! * rest)
        output[out + 1] = toByte(green * cover + output[out + 1]! * rest)
        output[out + 2] = toByte(blue * cover + output[out + 2]! * rest)
        output[out + 3] = 255
      }
    }
  }
}

/** Tells how much of a glyph's quad is covered at a place between 0 and 1. */
function glyphSampler(
  atlas: GlyphAtlas,
  data: Float32Array,
  at: number,
  width: number,
  height: number,
): (x: number, y: number) => number {
  const u0 = data[at + HUD_QUAD.u0]!
  const v0 = data[at + HUD_QUAD.v0]!
  // May be negative, which mirrors the glyph.
  const du = data[at + HUD_QUAD.u1]! - u0
  const dv = data[at + HUD_QUAD.v1]! - v0
  const pxRange = data[at + HUD_QUAD.msdfPxRange]!
  // Without a usable distance range, the atlas's alpha is taken as coverage.
  if (pxRange <= 0.5) return (x, y) => sample(atlas, u0 + du * x, v0 + dv * y)[3]
  // How many pixels of the picture the atlas's range of distances covers.
  const texelsWide = Math.max(Math.abs(du) * atlas.width, 0.0001)
  const texelsHigh = Math.max(Math.abs(dv) * atlas.height, 0.0001)
  // Averages both directions. A range of 4 with two pixels per texel each way gives 4 * 0.5 * (2 +
  // 2) = 8. The minimum of 1 limits how soft a very small glyph's edge gets.
  const range = Math.max(pxRange * 0.5 * (width / texelsWide + height / texelsHigh), 1)
  return (x, y) => {
    const [r, g, b] = sample(atlas, u0 + du * x, v0 + dv * y)
    // The middle one of the three channels, which keeps corners sharp: 0.2, 0.9 and 0.6 give 0.6.
    const distance = Math.max(Math.min(r, g), Math.min(Math.max(r, g), b))
    // A distance of 0.5 is the outline and gives half coverage. With a range of 8, 0.55 gives 0.9.
    return clampUnit(range * (distance - 0.5) + 0.5)
  }
}

/** The atlas's colour at a place between its texels, as graphics cards mix it. */
function sample({ width, height, pixels }: GlyphAtlas, u: number, v: number): [number, number, number, number] {
  // Texel middles lie at halves, so u = 0.5 in an atlas 4 wide gives 1.5, an even mix of columns 1
  // and 2.
  const x = u * width - 0.5
  const y = v * height - 0.5
  const column = Math.floor(x)
  const row = Math.floor(y)
  const mixX = x - column
  const mixY = y - row
  // Places outside the atlas repeat its border texels, so reads stay inside `pixels`.
  const texel = (c: number, r: number) =>
    (Math.min(height - 1, Math.max(0, r)) * width + Math.min(width - 1, Math.max(0, c))) * 4
  const topLeft = texel(column, row)
  const topRight = texel(column + 1, row)
  const bottomLeft = texel(column, row + 1)
  const bottomRight = texel(column + 1, row + 1)
  const channel = (c: number) => {
    const top = pixels[topLeft + c]! * (1 - mixX) + pixels[topRight + c]! * mixX
    const bottom = pixels[bottomLeft + c]! * (1 - mixX) + pixels[bottomRight + c]! * mixX
    return (top * (1 - mixY) + bottom * mixY) / 255
  }
  return [channel(0), channel(1), channel(2), channel(3)]
}
