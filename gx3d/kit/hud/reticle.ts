/*
 * Draws a target mark from 2D strokes: a broken outer ring, a dim inner one, two crosses, a
 * diamond and up to two captions. The centre is either a projected place of the world or a given
 * place on the screen, and it is settled before anything is pushed, so a refused reticle leaves
 * the list untouched. All sizes follow from the radius, with lower limits that keep small reticles
 * readable. The opacity is multiplied into each colour.
 */
import type { HudDrawList } from '../../core/hud-draw-list.ts'
import { type HudTheme, MONOCHROME_THEME } from '../../core/hud-theme.ts'
import { clampUnit, type Rgba } from '../../core/numbers.ts'
import { drawText, measureTextWidth } from '../../text/draw-text.ts'
import type { GlyphAtlas } from '../../text/glyph-atlas.ts'
import { drawHudArc, drawHudDiamond, drawHudPath, type HudAnchor, projectAnchor, withOpacity } from './hud-shapes.ts'

export interface ReticleOptions extends HudAnchor {
  /**
   * With `y`, the centre in screen pixels. Both are ignored when `worldPos` is given.
   */
  readonly x?: number
  readonly y?: number
  readonly radius?: number
  /**
   * Turns the outer brackets only; crosses, diamond and captions stay upright.
   */
  readonly rotationRad?: number
  /** What it is around has been chosen. */
  readonly locked?: boolean
  /** Above it. */
  readonly label?: string
  /** Below it. */
  readonly rangeText?: string
  readonly theme?: HudTheme
  readonly alpha?: number
  readonly atlas?: GlyphAtlas
}

/**
 * When nothing is drawn, the place is 0, 0 unless a point was projected and found not to be in
 * front.
 */
export interface DrawnReticle {
  readonly drawn: boolean
  readonly screenX: number
  readonly screenY: number
}

/** The four parts of the outer ring, in radians. */
const BRACKETS = [
  [0.16, 1.35],
  [1.74, 2.94],
  [3.3, 4.5],
  [4.89, 6.1],
] as const

const TEXT_PX = 9

/** How far a text's background reaches beyond it. */
const TEXT_PAD = { x: 4, y: 2 }

/** A ring around a point, drawn only while the point is in front of the camera. */
export function drawHudReticle(list: HudDrawList, options: ReticleOptions): DrawnReticle {
  const { worldPos, rotationRad = 0, locked = false, label, rangeText, theme = MONOCHROME_THEME } = options
  const alpha = clampUnit(options.alpha ?? 1)
  if (alpha <= 0.001) return { drawn: false, screenX: 0, screenY: 0 }
  const seen = worldPos && projectAnchor(options, worldPos)
  // Covers two cases: a place that can't be projected for lack of a camera or viewport, and one
  // that isn't in front.
  if (worldPos && !seen?.inFront) return { drawn: false, screenX: seen?.x ?? 0, screenY: seen?.y ?? 0 }
  // `seen` is undefined here only when no `worldPos` was given, so the options' own x and y apply.
  const { x = 0, y = 0 } = seen ?? options

  const radius = Math.max(8, options.radius ?? 28)
  const primary = withOpacity(locked ? theme.accent : theme.white, alpha)
  // Unrotated, the gaps between brackets lie at right, bottom, left and top, where the outer cross
  // passes through.
  for (const [start, end] of BRACKETS) {
    const from = start + rotationRad
    drawHudArc(list, x, y, radius, radius, from, end + rotationRad, 10, primary, 0.85, 2.2, 0.95)
  }
  const ring = withOpacity(theme.dim, 0.85 * alpha)
  drawHudArc(list, x, y, 0.72 * radius, 0.72 * radius, 0, 2 * Math.PI, 32, ring, 0.5, 1.2, 0.6)

  const outer = Math.max(5, 0.24 * radius)
  // 0.28 is what the dim ring's 0.72 leaves of the radius, so the ticks end on that ring. At
  // radius 28 they run from 34.72 to 20.16. Below a radius of about 18 the limit of 5 takes over
  // and they reach further in.
  const inner = Math.max(5, 0.28 * radius)
  drawCross(list, x, y, radius + outer, radius - inner, primary, 0.8, 2, 1)
  drawCross(list, x, y, Math.max(6, 0.28 * radius), 3, withOpacity(theme.mid, alpha), 0.6, 1.4, 0.8)

  if (locked) drawHudDiamond(list, x, y, Math.max(5, 0.22 * radius), withOpacity(theme.accent, alpha), 0.9, 2.6)
  else drawHudDiamond(list, x, y, Math.max(3.5, 0.14 * radius), withOpacity(theme.light, alpha), 0.65, 1.6)

  const drawCaption = (text: string, top: number, tracking: number, rgba: Rgba) => {
    const { atlas } = options
    // Capitals are made before measuring, since their widths differ from small letters. Measuring
    // and drawing must share size, tracking and atlas, or the background won't fit.
    const upper = text.toUpperCase()
    const width = measureTextWidth(upper, TEXT_PX, tracking, atlas)
    const height = 0.72 * TEXT_PX + 2 * TEXT_PAD.y
    const left = x - width / 2 - TEXT_PAD.x
    list.pushRect(left, top - TEXT_PAD.y, width + 2 * TEXT_PAD.x, height, withOpacity(theme.panelBack, alpha))
    drawText(list, upper, x, top, { atlas, sizePx: TEXT_PX, tracking, rgba, align: 'center' })
  }
  // At radius 28 the background ends about 5.5 above the upper tick. An empty text draws no
  // background either.
  if (label) drawCaption(label, y - radius - outer - 14, 0.08, primary)
  if (rangeText) drawCaption(rangeText, y + radius + outer + 6, 0.06, withOpacity(theme.light, alpha))
  return { drawn: true, screenX: x, screenY: y }
}

/** Four lines towards the middle, each from `outer` to `inner`. */
function drawCross(
  list: HudDrawList,
  x: number,
  y: number,
  outer: number,
  inner: number,
  rgba: Rgba,
  corePx: number,
  glowPx: number,
  light: number,
): void {
  for (const [dx, dy] of [
    [-1, 0],
    [1, 0],
    [0, -1],
    [0, 1],
  ] as const) {
    // Two points make one stroke, so a cross costs four.
    const ends = [outer, inner].map((distance) => [x + dx * distance, y + dy * distance] as const)
    drawHudPath(list, ends, rgba, [corePx, glowPx, light])
  }
}
