import { clampUnit } from '../core/numbers.ts'
import { type GlyphStroke, glyphStrokes } from './glyph-strokes.ts'

/** A picture of all letters, from which backends draw text. */
export interface GlyphAtlas {
  readonly width: number
  readonly height: number
  /** Side of the square that each glyph has. */
  readonly cellSize: number
  /** Over how many texels the colour channels tell the distance from the outline. */
  readonly pxRange: number
  /** Lengths in `Em` are shares of the text's size. */
  readonly advanceEm: number
  readonly capHeightEm: number
  readonly lineHeightEm: number
  /** From the top of the text. */
  readonly baselineEm: number
  /** Four bytes a texel. Red, green and blue tell the distance, alpha covers. */
  readonly pixels: Uint8ClampedArray<ArrayBuffer>
  readonly glyphs: ReadonlyMap<number, Glyph>
  /** For letters that the font doesn't have. */
  readonly fallbackGlyph: Glyph
}

export interface Glyph {
  readonly codePoint: number
  readonly char: string
  readonly col: number
  readonly row: number
  /** Where it stands in the atlas, from 0 to 1. */
  readonly u0: number
  readonly v0: number
  readonly u1: number
  readonly v1: number
  readonly advanceEm: number
  /** Where its quad lies, seen from the top left of the letter's place. */
  readonly quadOffsetXEm: number
  readonly quadOffsetYEm: number
  readonly quadWidthEm: number
  readonly quadHeightEm: number
  /** A space has none. */
  readonly hasInk: boolean
}

const COLUMNS = 16
const ROWS = 8
const CELL = 32
const PX_RANGE = 6
const CAP_HEIGHT_EM = 0.72
const ADVANCE_EM = 0.64

// Where the drawings' grid lies in a cell: capitals are 17.5 texels high, and the middle of a letter is the cell's.
const LEFT_TEXEL = 10
const TOP_TEXEL = 5.5
const TEXELS_PER_X = 1.5
const TEXELS_PER_Y = 1.75
const STROKE_RADIUS = 1.45
const EM_PER_TEXEL = CAP_HEIGHT_EM / (10 * TEXELS_PER_Y)

let atlas: GlyphAtlas | null = null

/** The engine's own letters, drawn when they are first needed. */
export function getGlyphAtlas(): GlyphAtlas {
  atlas ??= buildGlyphAtlas()
  return atlas
}

export const lookupGlyph = ({ glyphs, fallbackGlyph }: GlyphAtlas, codePoint: number): Glyph =>
  glyphs.get(codePoint) ?? fallbackGlyph

function buildGlyphAtlas(): GlyphAtlas {
  const width = COLUMNS * CELL
  const height = ROWS * CELL
  const pixels = new Uint8ClampedArray(width * height * 4)
  const glyphs = [...glyphStrokes()].map(([char, strokes], cell): Glyph => {
    const col = cell % COLUMNS
    const row = Math.floor(cell / COLUMNS)
    const hasInk = strokes.length > 0
    if (hasInk) drawCell(pixels, width, col * CELL, row * CELL, strokes.flatMap(segmentsOf))
    return {
      codePoint: char.codePointAt(0) ?? 0,
      char,
      col,
      row,
      // Half a texel within the cell, so that its neighbours don't shine through.
      u0: (col * CELL + 0.5) / width,
      v0: (row * CELL + 0.5) / height,
      u1: ((col + 1) * CELL - 0.5) / width,
      v1: ((row + 1) * CELL - 0.5) / height,
      advanceEm: ADVANCE_EM,
      quadOffsetXEm: ADVANCE_EM / 2 - ((CELL - 1) / 2) * EM_PER_TEXEL,
      quadOffsetYEm: (0.5 - TOP_TEXEL) * EM_PER_TEXEL,
      quadWidthEm: (CELL - 1) * EM_PER_TEXEL,
      quadHeightEm: (CELL - 1) * EM_PER_TEXEL,
      hasInk,
    }
  })
  return {
    width,
    height,
    cellSize: CELL,
    pxRange: PX_RANGE,
    advanceEm: ADVANCE_EM,
    capHeightEm: CAP_HEIGHT_EM,
    lineHeightEm: 1.25,
    baselineEm: CAP_HEIGHT_EM,
    pixels,
    glyphs: new Map(glyphs.map((glyph) => [glyph.codePoint, glyph])),
    fallbackGlyph: glyphs.find(({ char }) => char === '□') ?? glyphs[0]!,
  }
}

/** A line between two places of a cell, in texels. */
type Segment = readonly [ax: number, ay: number, bx: number, by: number]

function segmentsOf(stroke: GlyphStroke): Segment[] {
  const points = stroke.map(([x, y]) => [LEFT_TEXEL + TEXELS_PER_X * x, TOP_TEXEL + TEXELS_PER_Y * y] as const)
  if (points.length === 1) return [[...points[0]!, ...points[0]!]]
  return points.slice(1).map((point, i) => [...points[i]!, ...point])
}

function drawCell(pixels: Uint8ClampedArray, width: number, left: number, top: number, segments: Segment[]): void {
  for (let y = 0; y < CELL; y++) {
    for (let x = 0; x < CELL; x++) {
      const distances = segments.map((segment) => distanceTo(segment, x + 0.5, y + 0.5))
      const inside = STROKE_RADIUS - Math.min(...distances)
      const at = ((top + y) * width + left + x) * 4
      pixels.fill(Math.round(clampUnit(0.5 + inside / PX_RANGE) * 255), at, at + 3)
      pixels[at + 3] = Math.round(clampUnit(0.5 + 1.25 * inside) * 255)
    }
  }
}

function distanceTo([ax, ay, bx, by]: Segment, x: number, y: number): number {
  const [dx, dy] = [bx - ax, by - ay]
  const lengthSquared = dx * dx + dy * dy
  const t = lengthSquared > 1e-8 ? clampUnit(((x - ax) * dx + (y - ay) * dy) / lengthSquared) : 0
  return Math.hypot(x - ax - dx * t, y - ay - dy * t)
}
