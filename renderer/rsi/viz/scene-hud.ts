import { Effect } from 'effect'
import { CYAN_THEME } from '#gx3d/core/hud-theme.ts'
import { type Mat4, projectToScreen } from '#gx3d/core/matrix.ts'
import type { Vec3 } from '#gx3d/core/numbers.ts'
import { World } from '#gx3d/core/world.ts'
import { drawCalloutPanel } from '#gx3d/kit/hud/callout-panel.ts'
import { drawHudReticle } from '#gx3d/kit/hud/reticle.ts'
import type { SceneMoment, SceneSummary } from './scene-section.ts'

/** Nearer to the picture's edge, nothing is pointed at. */
const EDGE_PX = 24

/** What is pointed at. */
export interface HudSubject {
  readonly label: string
  readonly anchor: Vec3
  readonly summary: SceneSummary
}

export interface HudView extends Pick<SceneMoment, 'elapsed'> {
  readonly viewProj: Mat4
  /** The picture in CSS pixels. */
  readonly width: number
  readonly height: number
  readonly selected: Vec3 | null
  readonly callout: HudSubject | null
}

/** The ring around the selected part, and a callout. Gives what draws them anew for each frame. */
export const makeSceneHud = Effect.gen(function* () {
  const world = yield* World
  const list = yield* world.createHudDrawList({ maxQuads: 1024, maxStrokes: 2048 })

  return ({ viewProj, width, height, elapsed, selected, callout }: HudView): void => {
    list.clear()
    /** The place on the screen, unless it is too near to the picture's edge. */
    const seen = (anchor: Vec3) => {
      const { x, y, inFront } = projectToScreen(anchor, viewProj, width, height)
      return inFront && x >= EDGE_PX && x <= width - EDGE_PX && y >= EDGE_PX && y <= height - EDGE_PX ? { x, y } : null
    }

    const theme = CYAN_THEME
    const ring = selected && seen(selected)
    if (ring) drawHudReticle(list, { ...ring, radius: 15, rotationRad: 0.55 * elapsed, locked: true, theme })

    if (!callout || !seen(callout.anchor)) return
    const { anchor: worldPos, label: title, summary } = callout
    const place = { worldPos, viewProj, viewport: { width, height } }
    drawCalloutPanel(list, {
      ...place,
      title,
      subtitle: summary.subtitle,
      valueText: summary.value,
      active: true,
      theme,
    })
  }
})
