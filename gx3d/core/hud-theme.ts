/*
 * Holds two sets of overlay colours as plain data, the second built on the first, so that a change
 * to a shared grey reaches both.
 */
import type { Rgba } from './numbers.ts'

/** The colours of what lies over the 3D picture. */
export interface HudTheme {
  readonly mode: 'monochrome' | 'cyan'
  readonly void: Rgba
  readonly panelBack: Rgba
  readonly white: Rgba
  readonly light: Rgba
  readonly mid: Rgba
  readonly dim: Rgba
  readonly outline: Rgba
  readonly accent: Rgba
  readonly faultBg: Rgba
  readonly faultFg: Rgba
}

export const FAULT_RED: Rgba = [0.949, 0.2, 0.149, 1]

export const MONOCHROME_THEME: HudTheme = {
  mode: 'monochrome',
  void: [0, 0, 0, 1],
  panelBack: [0, 0, 0, 0.72],
  white: [0.94, 0.94, 0.94, 1],
  light: [0.78, 0.78, 0.78, 1],
  mid: [0.6, 0.6, 0.6, 1],
  dim: [0.42, 0.42, 0.42, 1],
  outline: [0.3, 0.3, 0.3, 1],
  accent: [0.94, 0.94, 0.94, 1],
  faultBg: [0.94, 0.94, 0.94, 1],
  faultFg: [0.02, 0.02, 0.02, 1],
}

/**
 * The spread must stand first, since later fields replace its values; `faultFg` is kept, nearly
 * black on the red.
 */
export const CYAN_THEME: HudTheme = {
  ...MONOCHROME_THEME,
  mode: 'cyan',
  accent: [0.216, 0.851, 0.851, 1],
  faultBg: FAULT_RED,
}
