/*
 * Draws a labelled box on the HUD with a leader to its anchor. A placement comes from the caller
 * or is worked out here, by measuring the texts, projecting a world position if there is one, and
 * asking the placement code for a spot. Marker, leader, box, edge bar and texts are then pushed in
 * that order from the one placement, which is also returned. The measuring and the drawing share
 * their text styles and paddings, so a change to either side has to suit both.
 */
import type { HudDrawList } from '../../core/hud-draw-list.ts'
import { type HudTheme, MONOCHROME_THEME } from '../../core/hud-theme.ts'
import { clampUnit } from '../../core/numbers.ts'
import { drawText, measureTextWidth } from '../../text/draw-text.ts'
import type { GlyphAtlas } from '../../text/glyph-atlas.ts'
import { type CalloutPlacement, type CalloutSide, placeCallout } from './callout-placement.ts'
import { drawHudDiamond, drawHudPath, type HudAnchor, type HudPoint, projectAnchor, withOpacity } from './hud-shapes.ts'

export interface CalloutPanelOptions extends HudAnchor {
  /** Where several panels have been placed together. Else the panel finds a place beside its anchor. */
  readonly placement?: CalloutPlacement
  /**
   * Screen position of the point, used when there is neither a placement nor a world position; a
   * missing coordinate counts as 0.
   */
  readonly anchorX?: number
  readonly anchorY?: number
  readonly title: string
  readonly subtitle?: string
  readonly valueText?: string
  readonly width?: number
  readonly height?: number
  readonly preferredSide?: CalloutSide
  readonly active?: boolean
  readonly theme?: HudTheme
  readonly alpha?: number
  readonly atlas?: GlyphAtlas
}

export interface DrawnCallout {
  readonly drawn: boolean
  readonly placement?: CalloutPlacement
}

const TITLE = { sizePx: 11.5, tracking: 0.06 }
const SUBTITLE = { sizePx: 10.5, tracking: 0.02 }
const VALUE = { sizePx: 10.5, tracking: 0.02 }

/** From one row of text to the next, and around them. */
const ROW_PX = 15
const PAD = { x: 9, y: 7 }

/** A box with a title and a line to the point that it tells about. */
export function drawCalloutPanel(list: HudDrawList, options: CalloutPanelOptions): DrawnCallout {
  const alpha = clampUnit(options.alpha ?? 1)
  // A panel that is as good as transparent skips measuring and layout. A given placement is taken
  // as it is, without a test of whether its point is in front of the camera.
  const placement = alpha > 0.005 ? (options.placement ?? findPlace(options)) : null
  if (!placement) return { drawn: false }
  const { active = false, theme = MONOCHROME_THEME } = options
  const marker = withOpacity(active ? theme.accent : theme.white, alpha)
  const leader = withOpacity(active ? theme.accent : theme.light, 0.85 * alpha)

  const { anchorX, anchorY, stemEndX, stemEndY, elbowX, elbowY, attachX, attachY } = placement
  drawHudDiamond(list, anchorX, anchorY, 3.5, marker, 0.85, 2.2)
  const way: HudPoint[] = [
    [anchorX, anchorY],
    [stemEndX, stemEndY],
    [elbowX, elbowY],
    [attachX, attachY],
  ]
  way.slice(1).forEach((to, i) => {
    const from = way[i]!
    // Stem, slant or last leg can shrink to nothing when the box is level with its point or close
    // to it, so legs of half a pixel or less are left out.
    if (Math.hypot(to[0] - from[0], to[1] - from[1]) > 0.5) drawHudPath(list, [from, to], leader, [0.7, 1.6, 0.9])
  })

  const { boxX: x0, boxY: y0, width, height, side } = placement
  const [x1, y1] = [x0 + width, y0 + height]
  // At most 7 pixels, and less for small boxes so that the cut corners leave some edge: a box 92
  // wide and 12 high gets 4.8.
  const cut = Math.min(7, 0.35 * width, 0.4 * height)
  list.pushCutRect(x0, y0, width, height, cut, withOpacity(theme.panelBack, alpha))
  // Goes round clockwise with the top right and bottom left corners cut, and repeats the first
  // point to close the line.
  const outline: HudPoint[] = [
    [x0, y0],
    [x1 - cut, y0],
    [x1, y0 + cut],
    [x1, y1],
    [x0 + cut, y1],
    [x0, y1 - cut],
    [x0, y0],
  ]
  drawHudPath(list, outline, active ? leader : withOpacity(theme.outline, alpha), [0.6, 1.3, 0.85])
  // The bar marks the edge that faces the point and keeps off that edge's cut corner. With height
  // 22 and cut 7 it is 13 long, from 2 to 15 on the left edge or from 7 to 20 on the right.
  const barHeight = Math.max(2, height - cut - 2)
  if (side === 'right') list.pushRect(x0, y0 + 2, 2.5, barHeight, marker)
  else list.pushRect(x1 - 2.5, y0 + cut, 2.5, barHeight, marker)

  drawTexts(list, options, placement, cut, alpha)
  return { drawn: true, placement }
}

/** The title, what explains it, and a value: each on a row, but a value without an explanation beside the title. */
function drawTexts(
  list: HudDrawList,
  { title, subtitle, valueText, active = false, theme = MONOCHROME_THEME, atlas }: CalloutPanelOptions,
  { boxX, boxY, width }: CalloutPlacement,
  cut: number,
  alpha: number,
): void {
  const left = boxX + PAD.x
  const room = Math.max(0, width - 2 * PAD.x)
  const top = boxY + PAD.y
  // Room that the title gives up when the value shares its row; with a subtitle the value has the
  // third row to itself.
  const besideTitle = valueText && !subtitle ? widthOf(valueText, VALUE, atlas) + PAD.x : 0
  drawText(list, title, left, top, {
    ...TITLE,
    atlas,
    uppercase: true,
    rgba: withOpacity(active ? theme.accent : theme.white, alpha),
    maxWidthPx: Math.max(0, room - besideTitle - cut / 2),
  })
  if (subtitle) {
    const rgba = withOpacity(theme.light, alpha)
    drawText(list, subtitle, left, top + ROW_PX, { ...SUBTITLE, atlas, rgba, maxWidthPx: room })
  }
  if (!valueText) return
  const rgba = withOpacity(theme.white, alpha)
  if (subtitle) drawText(list, valueText, left, top + 2 * ROW_PX, { ...VALUE, atlas, rgba, maxWidthPx: room })
  else drawText(list, valueText, left + room - cut / 2, top, { ...VALUE, atlas, rgba, align: 'right' })
}

/** Null when the point isn't in front of the camera. */
function findPlace(options: CalloutPanelOptions): CalloutPlacement | null {
  const { worldPos, title, subtitle, valueText, preferredSide, atlas } = options
  const seen = worldPos && projectAnchor(options, worldPos)
  if (worldPos && !seen?.inFront) return null
  const anchorX = seen?.x ?? options.anchorX ?? 0
  const anchorY = seen?.y ?? options.anchorY ?? 0

  // Measured in capitals because the title is drawn that way, and capitals can be wider.
  const titleWidth = widthOf(title.toUpperCase(), TITLE, atlas)
  const valueWidth = widthOf(valueText, VALUE, atlas)
  const widest = subtitle
    ? Math.max(titleWidth, widthOf(subtitle, SUBTITLE, atlas), valueWidth)
    : titleWidth + (valueText ? valueWidth + PAD.x : 0)
  const width = options.width ?? Math.max(92, Math.ceil(widest + 2 * PAD.x + 4))
  const rows = subtitle ? (valueText ? 3 : 2) : 1
  // One row gives 22 pixels and three give 52. A value without a subtitle adds width and not a
  // row.
  const height = options.height ?? (rows - 1) * ROW_PX + 2 * PAD.y + 8
  // Without a known viewport, one is made up that holds the box to the right of and below its
  // point with 48 pixels to spare.
  const viewport = options.viewport ?? {
    width: Math.max(anchorX + width + 48, 640),
    height: Math.max(anchorY + height + 48, 480),
  }
  // The 16 pixels are the layout's default margin of 8 on both sides.
  const size = { width: Math.min(width, viewport.width - 16), height }
  const request = { id: 'callout', anchorX, anchorY, ...size, preferredSide }
  const layout = { viewportWidth: viewport.width, viewportHeight: viewport.height }
  return placeCallout([request], layout)[0] ?? null
}

const widthOf = (text: string | undefined, { sizePx, tracking }: typeof TITLE, atlas?: GlyphAtlas): number =>
  text ? measureTextWidth(text, sizePx, tracking, atlas) : 0
