import { clampInt, type Rgba, smoothstep } from './numbers.ts'
import { MAX_STROKE_SEGMENTS, StrokeBuffer } from './stroke-buffer.ts'
import type { StrokeMode, StrokeSegment } from './strokes.ts'

export type HudQuadKind = 'rect' | 'cut-rect' | 'rounded-rect' | 'glyph'

/** A rectangle on the screen, in CSS pixels from the top left corner. */
export interface HudQuad {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly rgba: Rgba
  readonly kind?: HudQuadKind
  /** The part of the glyph atlas that a glyph shows: left, top, right, bottom, from 0 to 1. */
  readonly uvRect?: readonly [u0: number, v0: number, u1: number, v1: number]
  /** Size of the cut corners, or radius of the round ones. */
  readonly cutOrRadiusPx?: number
  /** Over how many texels the atlas tells distances; 0 when its alpha is the glyph's. */
  readonly msdfPxRange?: number
  readonly borderAlpha?: number
}

export interface HudDrawListOptions {
  readonly label?: string
  /** Higher lists lie over lower ones. */
  readonly zIndex?: number
  readonly maxQuads?: number
  readonly maxStrokes?: number
  readonly visible?: boolean
}

export const MAX_HUD_QUADS = 16384
export const HUD_QUAD_FLOATS = 16

/** Where each field stands among a quad's floats. The graphics card reads the same record. */
export const HUD_QUAD = {
  x: 0,
  y: 1,
  width: 2,
  height: 3,
  red: 4,
  green: 5,
  blue: 6,
  alpha: 7,
  u0: 8,
  v0: 9,
  u1: 10,
  v1: 11,
  kind: 12,
  cutOrRadiusPx: 13,
  msdfPxRange: 14,
  borderAlpha: 15,
} as const

/** Quads and strokes over the 3D picture. The owner usually clears and refills it for each frame. */
export class HudDrawList {
  readonly id: number
  readonly label: string
  readonly zIndex: number
  readonly maxQuads: number
  readonly maxStrokes: number
  readonly quadData: Float32Array
  readonly strokeWriter: StrokeBuffer
  #quadCount = 0
  #isVisible: boolean

  constructor(id: number, options: HudDrawListOptions = {}) {
    const { label = `hud.${id}`, zIndex = 0, maxQuads = 512, maxStrokes = 1024, visible = true } = options
    this.id = id
    this.label = label
    this.zIndex = zIndex
    this.maxQuads = clampInt(maxQuads, 1, MAX_HUD_QUADS)
    this.maxStrokes = clampInt(maxStrokes, 1, MAX_STROKE_SEGMENTS)
    this.quadData = new Float32Array(this.maxQuads * HUD_QUAD_FLOATS)
    this.strokeWriter = new StrokeBuffer(this.maxStrokes, 'screen2d')
    this.#isVisible = visible
  }

  get quadCount(): number {
    return this.#quadCount
  }

  get strokeCount(): number {
    return this.strokeWriter.count
  }

  /** The floats of all quads held; a view, not a copy. */
  get quadSlice(): Float32Array {
    return this.quadData.subarray(0, this.#quadCount * HUD_QUAD_FLOATS)
  }

  get strokeSlice(): Float32Array {
    return this.strokeWriter.usedSlice
  }

  get isVisible(): boolean {
    return this.#isVisible
  }

  setVisible(visible: boolean): void {
    this.#isVisible = visible
  }

  clear(): void {
    this.#quadCount = 0
    this.strokeWriter.reset()
  }

  /** False when the list is full, as all that follow. */
  pushQuad(quad: HudQuad): boolean {
    if (this.#quadCount >= this.maxQuads) return false
    writeHudQuad(this.quadData, this.#quadCount++, quad)
    return true
  }

  pushRect(x: number, y: number, width: number, height: number, rgba: Rgba): boolean {
    return this.pushQuad({ x, y, width, height, rgba })
  }

  /** Cuts off the top right and the bottom left corner. */
  pushCutRect(x: number, y: number, width: number, height: number, cutPx: number, rgba: Rgba): boolean {
    return this.pushQuad({ x, y, width, height, rgba, kind: 'cut-rect', cutOrRadiusPx: cutPx })
  }

  pushRoundedRect(x: number, y: number, width: number, height: number, radiusPx: number, rgba: Rgba): boolean {
    return this.pushQuad({ x, y, width, height, rgba, kind: 'rounded-rect', cutOrRadiusPx: radiusPx })
  }

  pushGlyphQuad(
    x: number,
    y: number,
    width: number,
    height: number,
    u0: number,
    v0: number,
    u1: number,
    v1: number,
    rgba: Rgba,
    msdfPxRange = 0,
  ): boolean {
    return this.pushQuad({ x, y, width, height, rgba, kind: 'glyph', uvRect: [u0, v0, u1, v1], msdfPxRange })
  }

  pushStroke(segment: StrokeSegment): boolean {
    return this.strokeWriter.push({ ...segment, space: 'screen2d' })
  }

  pushStroke2d(
    ax: number,
    ay: number,
    bx: number,
    by: number,
    rgba: Rgba,
    corePx?: number,
    glowPx?: number,
    lightA?: number,
    lightB?: number,
    mode?: StrokeMode,
    pulsePhase?: number,
    dashPeriodPx?: number,
    featherPx?: number,
  ): boolean {
    return this.strokeWriter.push2d(
      ax,
      ay,
      bx,
      by,
      rgba,
      corePx,
      glowPx,
      lightA,
      lightB,
      mode,
      pulsePhase,
      dashPeriodPx,
      featherPx,
    )
  }
}

const KINDS: readonly HudQuadKind[] = ['rect', 'cut-rect', 'rounded-rect', 'glyph']

export const hudQuadKindOf = (code: number): HudQuadKind =>
  code > 2.5 ? 'glyph' : code > 1.5 ? 'rounded-rect' : code > 0.5 ? 'cut-rect' : 'rect'

export function writeHudQuad(data: Float32Array, index: number, quad: HudQuad): void {
  const at = index * HUD_QUAD_FLOATS
  const { kind = 'rect', rgba, uvRect = [0, 0, 1, 1], cutOrRadiusPx = 0, msdfPxRange = 0, borderAlpha = 0 } = quad
  data[at + HUD_QUAD.x] = quad.x
  data[at + HUD_QUAD.y] = quad.y
  data[at + HUD_QUAD.width] = quad.width
  data[at + HUD_QUAD.height] = quad.height
  data.set(rgba, at + HUD_QUAD.red)
  data.set(uvRect, at + HUD_QUAD.u0)
  data[at + HUD_QUAD.kind] = KINDS.indexOf(kind)
  data[at + HUD_QUAD.cutOrRadiusPx] = cutOrRadiusPx
  data[at + HUD_QUAD.msdfPxRange] = msdfPxRange
  data[at + HUD_QUAD.borderAlpha] = borderAlpha
}

/** How much of a pixel a quad covers: the pixel's centre counts from the quad's corner, all in device pixels. */
export function hudQuadCoverage(
  px: number,
  py: number,
  width: number,
  height: number,
  kind: HudQuadKind,
  cutOrRadius: number,
): number {
  if (px < 0 || px > width || py < 0 || py > height) return 0
  if (kind === 'cut-rect') {
    const side = Math.min(px, width - px, py, height - py)
    const corner = Math.min(width - px + py, px + height - py) - cutOrRadius
    return smoothstep(-0.5, 0.75, Math.min(side, Math.SQRT1_2 * corner))
  }
  if (kind === 'rounded-rect') {
    const radius = Math.min(cutOrRadius, Math.min(width, height) * 0.5)
    const qx = Math.abs(px - width / 2) - (width / 2 - radius)
    const qy = Math.abs(py - height / 2) - (height / 2 - radius)
    const distance = Math.hypot(Math.max(qx, 0), Math.max(qy, 0)) + Math.min(Math.max(qx, qy), 0) - radius
    return 1 - smoothstep(-0.5, 0.75, distance)
  }
  return 1
}
