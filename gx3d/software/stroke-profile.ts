import { strokeCore, strokeHalo, strokeLight } from '../core/strokes.ts'

/** How bright a stroke is at each distance from its middle. */
export interface StrokeProfile {
  readonly coreR: number
  readonly glowR: number
  /** Beyond this nothing is left of it. */
  readonly reach: number
  /** The light of the stroke, and what a pulse adds. One value for each step of the distance. */
  readonly light: Float32Array
  readonly boost: Float32Array
}

/** Values for each pixel of the distance. */
export const PROFILE_STEPS = 128

/** How many styles are kept. Scenes have a handful; a line that grows has a new one in each frame. */
const MAX_PROFILES = 256

/** Makes each profile once. */
export class StrokeProfiles {
  readonly #kept = new Map<number, StrokeProfile>()

  /** Both radii are device pixels. */
  of(coreR: number, glowR: number): StrokeProfile {
    // Radii that nobody can tell apart share a profile.
    const core = Math.round(coreR * 64)
    const glow = Math.round(glowR * 32)
    const key = core * 0x100000 + glow
    let profile = this.#kept.get(key)
    if (!profile) {
      if (this.#kept.size >= MAX_PROFILES) this.#kept.clear()
      profile = makeProfile(core / 64, glow / 32)
      this.#kept.set(key, profile)
    }
    return profile
  }
}

function makeProfile(coreR: number, glowR: number): StrokeProfile {
  const reach = coreR + glowR + 1.5
  const light = new Float32Array(Math.ceil(reach * PROFILE_STEPS) + 2)
  const boost = new Float32Array(light.length)
  for (let i = 0; i < light.length; i++) {
    const distance = i / PROFILE_STEPS
    const core = strokeCore(distance, coreR)
    const halo = strokeHalo(distance, glowR)
    light[i] = strokeLight(core, halo, 1, 0)
    boost[i] = strokeLight(core, halo, 0, 1)
  }
  return { coreR, glowR, reach, light, boost }
}
