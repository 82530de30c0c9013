import type { HudDrawList } from '../../core/hud-draw-list.ts'
import { type Mat4, projectToScreen, type ScreenPoint } from '../../core/matrix.ts'
import type { Rgba, Vec3 } from '../../core/numbers.ts'

/** A place on the screen, or one of the world that `viewProj` puts there. */
export interface HudAnchor {
  readonly worldPos?: Vec3
  readonly viewProj?: Mat4
  /** The layout's size in CSS pixels. */
  readonly viewport?: { readonly width: number; readonly height: number }
}

/** Where the place of the world is seen; null when nobody says how the world is looked at. */
export const projectAnchor = ({ viewProj, viewport }: HudAnchor, worldPos: Vec3): ScreenPoint | null =>
  viewProj && viewport ? projectToScreen(worldPos, viewProj, viewport.width, viewport.height) : null

export const withOpacity = ([r, g, b, a]: Rgba, opacity: number): Rgba => [r, g, b, a * opacity]

/** How a line is drawn: core, glow and light. */
export type HudLine = readonly [corePx: number, glowPx: number, light: number]

/** Joins the points, each given as x and y. */
export function drawHudPath(list: HudDrawList, points: readonly HudPoint[], rgba: Rgba, line: HudLine): void {
  const [corePx, glowPx, light] = line
  points.slice(1).forEach(([x, y], i) => {
    const [fromX, fromY] = points[i]!
    list.pushStroke2d(fromX, fromY, x, y, rgba, corePx, glowPx, light)
  })
}

export type HudPoint = readonly [x: number, y: number]

export function drawHudDiamond(
  list: HudDrawList,
  cx: number,
  cy: number,
  halfSize: number,
  rgba: Rgba,
  corePx = 0.75,
  glowPx = 2,
  light = 1,
): void {
  const top: HudPoint = [cx, cy - halfSize]
  const points: HudPoint[] = [top, [cx + halfSize, cy], [cx, cy + halfSize], [cx - halfSize, cy], top]
  drawHudPath(list, points, rgba, [corePx, glowPx, light])
}

/** Angles are radians and grow clockwise from the right. */
export function drawHudArc(
  list: HudDrawList,
  cx: number,
  cy: number,
  radiusX: number,
  radiusY: number,
  startRad: number,
  endRad: number,
  segments: number,
  rgba: Rgba,
  corePx = 0.75,
  glowPx = 2,
  light = 0.9,
): void {
  const count = Math.max(2, Math.floor(segments))
  const points = Array.from({ length: count + 1 }, (_, i): HudPoint => {
    const angle = startRad + ((endRad - startRad) * i) / count
    return [cx + Math.cos(angle) * radiusX, cy + Math.sin(angle) * radiusY]
  })
  drawHudPath(list, points, rgba, [corePx, glowPx, light])
}
