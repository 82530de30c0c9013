import { FAULT_RED } from '../../core/hud-theme.ts'
import { clampInt, clampUnit, type Rgba, type Vec3 } from '../../core/numbers.ts'
import type { StrokeBatch } from '../../core/stroke-batch.ts'
import type { StrokeMode } from '../../core/strokes.ts'
import { ACCENT_CYAN } from '../palette.ts'
import { type ConduitPathSpec, sampleConduitPath } from './path.ts'

/** What flows through a conduit, if anything. */
export type ConduitState = 'active' | 'idle' | 'congested' | 'error'

export interface ConduitStyle {
  readonly rgba: Rgba
  readonly mode: StrokeMode
  readonly corePx: number
  readonly glowPx: number
  readonly light: number
  readonly dashPeriodPx: number
  /** How far its ends fade out. */
  readonly featherPx: number
}

const GREY: Rgba = [0.58, 0.58, 0.58, 1]
const AMBER: Rgba = [0.95, 0.78, 0.32, 1]

const STYLES: Readonly<Record<ConduitState, ConduitStyle>> = {
  active: { rgba: ACCENT_CYAN, mode: 'pulse', corePx: 0.9, glowPx: 4.6, light: 1.4, dashPeriodPx: 14, featherPx: 4 },
  idle: { rgba: GREY, mode: 'solid', corePx: 0.68, glowPx: 2.4, light: 0.36, dashPeriodPx: 14, featherPx: 2 },
  congested: { rgba: AMBER, mode: 'dashed', corePx: 1, glowPx: 5, light: 1.15, dashPeriodPx: 10, featherPx: 2 },
  error: { rgba: FAULT_RED, mode: 'dashed', corePx: 1.15, glowPx: 5.6, light: 1.5, dashPeriodPx: 8, featherPx: 0 },
}

/** The state's style, with what the conduit has of its own. A fault is red and rest is dark all the same. */
export function conduitStyleForState(
  state: ConduitState,
  rgba?: Rgba,
  corePx?: number,
  glowPx?: number,
  light?: number,
): ConduitStyle {
  const style = STYLES[state]
  return {
    ...style,
    rgba: state === 'error' ? style.rgba : (rgba ?? style.rgba),
    corePx: corePx ?? style.corePx,
    glowPx: glowPx ?? style.glowPx,
    light: light === undefined ? style.light : (light * style.light) / STYLES.active.light,
  }
}

/** Appends a conduit, with its pulse at `pulsePhase` of the way. An arc consists of `segments` straight ones. */
export function writeConduitStrokes(
  batch: StrokeBatch,
  spec: ConduitPathSpec,
  style: ConduitStyle,
  pulsePhase: number,
  segments: number,
): void {
  const isArc = spec.kind === 'bezier'
  const count = isArc ? clampInt(segments, 2, 64) : spec.waypointCount - 1
  const shareAt = (index: number) => (isArc ? index / count : spec.cumLengths[index]! / spec.totalLength)
  const sample = new Float32Array(6)
  const placeAt = (index: number): Vec3 => {
    sampleConduitPath(spec, shareAt(index), sample)
    return [sample[0]!, sample[1]!, sample[2]!]
  }
  let from = placeAt(0)
  for (let index = 0; index < count; index++) {
    const to = placeAt(index + 1)
    const look = (isArc ? lookOfChord : lookOfLeg)(style, pulsePhase, shareAt(index), shareAt(index + 1))
    batch.writer.push3d(
      ...([from, to, style.rgba, style.corePx, style.glowPx, look.lightA, look.lightB] as const),
      ...([
        look.mode,
        look.phase,
        style.dashPeriodPx,
        index === 0 || index === count - 1 ? style.featherPx : 0,
      ] as const),
    )
    from = to
  }
}

interface StrokeLook {
  readonly lightA: number
  readonly lightB: number
  readonly mode: StrokeMode
  readonly phase: number
}

/** A chord is too short for a pulse of its own, so its ends are as bright as the pulse makes them. */
function lookOfChord({ mode, light }: ConduitStyle, phase: number, t0: number, t1: number): StrokeLook {
  if (mode !== 'pulse') return { lightA: light, lightB: light, mode, phase }
  const lightAt = (t: number) => light * (0.45 + 1.15 * Math.exp(-32 * (t - phase) ** 2))
  return { lightA: lightAt(t0), lightB: lightAt(t1), mode: 'solid', phase }
}

/** The pulse runs through the leg that it is on. */
function lookOfLeg({ mode, light }: ConduitStyle, phase: number, t0: number, t1: number): StrokeLook {
  const isNear = phase >= t0 - 0.15 && phase <= t1 + 0.15
  const own = t1 > t0 ? clampUnit((phase - t0) / (t1 - t0)) : 0
  return { lightA: light, lightB: light, mode: mode === 'pulse' && !isNear ? 'solid' : mode, phase: own }
}
