import { clampInt, clampNumber, type Rgba } from './numbers.ts'

/** A floor of lines that fades into the distance. Lengths are those of the world. */
export interface GridPlaneSettings {
  readonly enabled: boolean
  /** Height of the plane. */
  readonly yOffset: number
  readonly minorSpacing: number
  /** Each so many lines, one is brighter. */
  readonly majorEvery: number
  readonly minorLight: number
  readonly majorLight: number
  /** Between these distances from the camera the lines fade out. */
  readonly fogStart: number
  readonly fogEnd: number
  /** Half the plane's side. */
  readonly extent: number
  readonly color: Rgba
  /** Brightness of the plane between its lines. */
  readonly faceShade: number
  readonly pulseRings: readonly PulseRing[]
}

/** A glowing circle on the plane. */
export interface PulseRing {
  readonly x: number
  readonly z: number
  readonly radius: number
  readonly alpha: number
}

export const DEFAULT_GRID_PLANE: GridPlaneSettings = {
  enabled: true,
  yOffset: 0,
  minorSpacing: 4,
  majorEvery: 6,
  minorLight: 0.24,
  majorLight: 0.55,
  fogStart: 6,
  fogEnd: 110,
  extent: 264,
  color: [0.94, 0.94, 0.94, 1],
  faceShade: 0,
  pulseRings: [],
}

/** `patch` over `base`, every value within its bounds. */
export function resolveGridPlane(
  patch?: Partial<GridPlaneSettings>,
  base: GridPlaneSettings = DEFAULT_GRID_PLANE,
): GridPlaneSettings {
  if (!patch) return base
  const atLeast = (low: number, value: number) => clampNumber(value, low, Number.MAX_VALUE)
  return {
    enabled: patch.enabled ?? base.enabled,
    yOffset: patch.yOffset ?? base.yOffset,
    minorSpacing: atLeast(0.05, patch.minorSpacing ?? base.minorSpacing),
    majorEvery: clampInt(patch.majorEvery ?? base.majorEvery, 1, Number.MAX_SAFE_INTEGER),
    minorLight: atLeast(0, patch.minorLight ?? base.minorLight),
    majorLight: atLeast(0, patch.majorLight ?? base.majorLight),
    fogStart: atLeast(0, patch.fogStart ?? base.fogStart),
    fogEnd: atLeast(1, patch.fogEnd ?? base.fogEnd),
    extent: atLeast(1, patch.extent ?? base.extent),
    color: patch.color ?? base.color,
    faceShade: atLeast(0, patch.faceShade ?? base.faceShade),
    pulseRings: patch.pulseRings ?? base.pulseRings,
  }
}
