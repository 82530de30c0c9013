import { clampUnit, lerp, type Rgba } from '../core/numbers.ts'

export const ACCENT_CYAN: Rgba = [0.216, 0.851, 0.851, 1]
export const TRANSLUCENT_ACCENT: Rgba = [0.216, 0.851, 0.851, 0.62]
/** For lines, bars and text. Faces of meshes are wholly white, since other colours are multiplied onto them. */
export const KIT_WHITE: Rgba = [0.94, 0.94, 0.94, 1]
export const LIGHT_GREY: Rgba = [0.78, 0.78, 0.78, 1]
export const DIM_GREY: Rgba = [0.42, 0.42, 0.42, 1]
export const DARK_GREY: Rgba = [0.16, 0.16, 0.16, 1]
export const PALE_CYAN: Rgba = [0.84, 0.95, 0.95, 0.92]
export const BUSY_CYAN: Rgba = [0.78, 0.92, 0.94, 1]

/** How bright the faces of solid pieces are: nearly black. */
export const FACE_SHADE = 0.008

/** The colour of a solid piece; the selected one has a touch of the accent. */
export const faceTint = (isSelected: boolean, shade = FACE_SHADE): Rgba =>
  isSelected ? [shade + 0.014, shade + 0.052, shade + 0.052, 1] : [shade, shade, shade, 1]

export const withAlpha = ([red, green, blue]: Rgba, alpha: number): Rgba => [red, green, blue, alpha]

/** Writes a grey of this brightness, turned towards the accent by `accentMix`. Above 1 it glows. */
export function intensityToRgba(
  out: Float32Array,
  offset: number,
  intensity: number,
  accentMix = 0,
  alpha = 1,
  accent: Rgba = ACCENT_CYAN,
): void {
  const light = Number.isFinite(intensity) && intensity > 0 ? intensity : 0
  const grey = light <= 1 ? 0.02 + 0.92 * light : 0.94 * light
  const mix = clampUnit(accentMix)
  out[offset] = lerp(grey, (accent[0] * grey) / 0.94, mix)
  out[offset + 1] = lerp(grey, (accent[1] * grey) / 0.94, mix)
  out[offset + 2] = lerp(grey, (accent[2] * grey) / 0.94, mix)
  out[offset + 3] = clampUnit(alpha)
}
