import type { HudDrawList } from '../core/hud-draw-list.ts'
import type { Rgba } from '../core/numbers.ts'
import { type GlyphAtlas, getGlyphAtlas, lookupGlyph } from './glyph-atlas.ts'

export interface TextOptions {
  readonly atlas?: GlyphAtlas
  /** In CSS pixels, as all places and lengths. */
  readonly sizePx?: number
  /** Room between two letters, as a share of the size. */
  readonly tracking?: number
  readonly rgba?: Rgba
  readonly align?: 'left' | 'center' | 'right'
  /** What `y` tells: the top or the middle of capitals, the line that they stand on, or the end of what hangs below it. */
  readonly baseline?: 'top' | 'middle' | 'baseline' | 'bottom'
  readonly uppercase?: boolean
  /** Longer text ends in three dots. */
  readonly maxWidthPx?: number
}

export interface DrawnText {
  readonly width: number
  readonly height: number
  /** Letters that the list has taken. */
  readonly quadsEmitted: number
  readonly renderedText: string
}

export interface TextSize {
  readonly width: number
  readonly height: number
  readonly capHeight: number
  readonly glyphCount: number
}

export const DEFAULT_TEXT_RGBA: Rgba = [0.94, 0.94, 0.94, 1]

const ELLIPSIS = '...'

/** How far letters reach below the line that they stand on, as a share of the capitals' height. */
const DESCENT = 0.2

/** Widths that are as good as the same. */
const SLACK_PX = 0.0001

export function drawText(list: HudDrawList, text: string, x: number, y: number, options: TextOptions = {}): DrawnText {
  const { atlas = getGlyphAtlas(), sizePx = 11, tracking = 0, rgba = DEFAULT_TEXT_RGBA, maxWidthPx } = options
  if (!(sizePx > 0) || rgba[3] <= 0.001 || !text) return { width: 0, height: 0, quadsEmitted: 0, renderedText: '' }
  const cased = options.uppercase ? text.toUpperCase() : text
  const rendered = maxWidthPx === undefined ? cased : ellipsizeText(cased, maxWidthPx, sizePx, tracking, atlas)
  const { width, height, capHeight } = measureText(rendered, sizePx, tracking, atlas)

  const above = { top: 0, middle: capHeight / 2, baseline: capHeight, bottom: capHeight * (1 + DESCENT) }
  const top = y - above[options.baseline ?? 'top']
  let pen = x - { left: 0, center: width / 2, right: width }[options.align ?? 'left']
  let quadsEmitted = 0
  for (const char of rendered) {
    const glyph = lookupGlyph(atlas, char.codePointAt(0) ?? 0)
    if (glyph.hasInk) {
      const left = pen + glyph.quadOffsetXEm * sizePx
      const upper = top + glyph.quadOffsetYEm * sizePx
      const size = [glyph.quadWidthEm * sizePx, glyph.quadHeightEm * sizePx] as const
      const { u0, v0, u1, v1 } = glyph
      if (list.pushGlyphQuad(left, upper, ...size, u0, v0, u1, v1, rgba, atlas.pxRange)) quadsEmitted++
    }
    pen += (glyph.advanceEm + tracking) * sizePx
  }
  return { width, height, quadsEmitted, renderedText: rendered }
}

export function measureText(text: string, sizePx: number, tracking = 0, atlas = getGlyphAtlas()): TextSize {
  const size = Math.max(0, sizePx)
  const glyphCount = size > 0 ? [...text].length : 0
  const width = glyphCount * atlas.advanceEm * size + Math.max(0, glyphCount - 1) * tracking * size
  return { width, height: atlas.lineHeightEm * size, capHeight: atlas.capHeightEm * size, glyphCount }
}

export const measureTextWidth = (text: string, sizePx: number, tracking = 0, atlas = getGlyphAtlas()): number =>
  measureText(text, sizePx, tracking, atlas).width

/** As much of the text as fits, with three dots if some is missing. Nothing, when not even they fit. */
export function ellipsizeText(
  text: string,
  maxWidthPx: number,
  sizePx: number,
  tracking = 0,
  atlas = getGlyphAtlas(),
): string {
  if (!text || !(maxWidthPx > 0) || !(sizePx > 0)) return ''
  const fits = (candidate: string) => measureTextWidth(candidate, sizePx, tracking, atlas) <= maxWidthPx + SLACK_PX
  if (fits(text)) return text
  const chars = [...text]
  let kept = 0
  while (kept < chars.length && fits(chars.slice(0, kept + 1).join('') + ELLIPSIS)) kept++
  if (kept === 0 && !fits(ELLIPSIS)) return ''
  return chars.slice(0, kept).join('') + ELLIPSIS
}
