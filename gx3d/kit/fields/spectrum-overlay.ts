/*
 * Turns a spectrum's style and measurements into strokes on a pen, for bars in a straight row or
 * along an arc. The base line comes first, then the threshold's plane if there is a height for it,
 * then the mark if a bar is chosen. Both kinds of plane are ribs at one height, solid at the rims
 * and dashed between, joined by strokes that run across them. Nothing here clears the pen or keeps
 * state between calls.
 */
import { lerp, type Rgba, type Vec3 } from '../../core/numbers.ts'
import { DIM_GREY, withAlpha } from '../palette.ts'
import type { StrokePen, StrokeWidths } from '../stroke-pen.ts'
import type { SpectrumStyle } from './bar-spectrum.ts'

/** Draws the line under the bars, the threshold's plane, and a mark over the chosen bar. */
export function drawSpectrumOverlay(
  pen: StrokePen,
  style: SpectrumStyle,
  bars: number,
  thresholdY: number | undefined,
  chosenTop: Vec3 | undefined,
): void {
  const isArc = style.layout === 'semicircle'
  // Half the way between the centres of the outermost bars: 5 bars spaced 0.3 apart give 0.6. With
  // one bar or none it is 0, and the base line is just its overhang.
  const halfLine = ((Math.max(1, bars) - 1) * style.barSpacing) / 2
  const base = withAlpha(DIM_GREY, 0.9)
  if (isArc) {
    drawArc(pen, style, style.radius, 0.004, base, [0.65, 2.4], 0.55)
  } else {
    const x = halfLine + 0.65 * style.barWidth
    pen.line([-x, 0.004, 0], [x, 0.004, 0], base, [0.7, 2.6], 0.6)
  }
  if (thresholdY !== undefined) {
    if (isArc) drawCutArc(pen, style, thresholdY)
    else drawCutLine(pen, style, thresholdY, halfLine + 0.75 * style.barWidth)
  }
  if (!chosenTop) return

  const [x, top, z] = chosenTop
  const y = top + 0.08
  const half = 0.62 * style.barWidth
  const rgba = withAlpha(style.accentColor, 1)
  // Two level strokes cross over the bar's centre and a third rises from the crossing. The 0.08
  // lift keeps the cross off the bar's top.
  pen.line([x - half, y, z], [x + half, y, z], rgba, [1.05, 5.2], 1.9)
  pen.line([x, y, z - half], [x, y, z + half], rgba, [1.05, 5.2], 1.9)
  pen.line([x, y, z], [x, y + 0.22, z], rgba, [1, 4.8], 1.9, 1.2)
}

function drawCutArc(pen: StrokePen, style: SpectrumStyle, y: number): void {
  const { radius, cutPlaneDepth, cutPlaneRibs: ribs, arcRadians, thresholdColor: color } = style
  const alpha = color[3]
  // A plane deeper than the arc's diameter would carry the inner rib past the centre, so it stops
  // at 0.05: radius 1 and depth 3 give ribs from 0.05 to 2.5.
  const inner = Math.max(0.05, radius - cutPlaneDepth / 2)
  const outer = radius + cutPlaneDepth / 2
  for (let rib = 0; rib < ribs; rib++) {
    const at = lerp(inner, outer, rib / (ribs - 1))
    if (rib === 0 || rib === ribs - 1) {
      drawArc(pen, style, at, y, withAlpha(color, Math.min(1, 1.25 * alpha)), [0.9, 4.2], 1.35)
    } else {
      drawArc(pen, style, at, y, withAlpha(color, 0.55 * alpha), [0.65, 2.8], 0.62, 'dashed')
    }
  }
  for (let spoke = 0; spoke < 5; spoke++) {
    // Five spokes split the arc into quarters about its middle: an arc of 2 radians gets -1, -0.5,
    // 0, 0.5 and 1.
    const angle = arcRadians * (spoke / 4 - 0.5)
    const isEnd = spoke === 0 || spoke === 4
    const rgba = withAlpha(color, isEnd ? Math.min(1, 1.2 * alpha) : 0.5 * alpha)
    const ends = [onArc(inner, y, angle), onArc(outer, y, angle)] as const
    pen.line(...ends, rgba, [isEnd ? 0.85 : 0.6, 3.2], isEnd ? 1.2 : 0.6)
  }
}

function drawCutLine(pen: StrokePen, style: SpectrumStyle, y: number, x: number): void {
  const { cutPlaneDepth, cutPlaneRibs: ribs, thresholdColor: color } = style
  const alpha = color[3]
  const half = cutPlaneDepth / 2
  for (let rib = 0; rib < ribs; rib++) {
    const z = lerp(-half, half, rib / (ribs - 1))
    const ends = [[-x, y, z] as const, [x, y, z] as const] as const
    if (rib === 0 || rib === ribs - 1) {
      pen.line(...ends, withAlpha(color, Math.min(1, 1.25 * alpha)), [0.95, 4.4], 1.35)
    } else {
      pen.line(...ends, withAlpha(color, 0.55 * alpha), [0.65, 2.8], 0.65, 0.65, 'dashed')
    }
  }
  for (const side of [-x, x]) pen.line([side, y, -half], [side, y, half], color, [0.85, 3.4], 1.15)
}

/** The arc that bars stand on, or one beside it. */
function drawArc(
  pen: StrokePen,
  { arcRadians, arcSegments }: SpectrumStyle,
  radius: number,
  y: number,
  rgba: Rgba,
  widths: StrokeWidths,
  light: number,
  mode: 'solid' | 'dashed' = 'solid',
): void {
  for (let chord = 0; chord < arcSegments; chord++) {
    const [from, to] = [chord, chord + 1].map((end) => onArc(radius, y, arcRadians * (end / arcSegments - 0.5)))
    pen.line(from!, to!, rgba, widths, light, light, mode)
  }
}

/**
 * Angle 0 lies on the negative z axis and positive angles turn towards positive x, so angles that
 * run evenly to both sides of 0 centre the arc there.
 */
const onArc = (radius: number, y: number, angle: number): Vec3 => [
  Math.sin(angle) * radius,
  y,
  -Math.cos(angle) * radius,
]
