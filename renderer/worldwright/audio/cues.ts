/** How the game sounds. Every cue is a few short tones, made when it plays; there are no sound files. */
export interface Tone {
  readonly wave: OscillatorType
  /** In hertz, at the beginning and at the end. */
  readonly from: number
  readonly to: number
  readonly seconds: number
  /** A part of the cue's own loudness. */
  readonly peak: number
  readonly delay: number
  /** Whether the cue's pitch moves it. */
  readonly isPitched: boolean
}

type Row = readonly [wave: OscillatorType, from: number, to: number, seconds: number, peak: number, delay?: number]

const tones = (isPitched: boolean, ...rows: readonly Row[]): readonly Tone[] =>
  rows.map(([wave, from, to, seconds, peak, delay = 0]) => ({ wave, from, to, seconds, peak, delay, isPitched }))

const chest = tones(true, ['triangle', 392, 523.25, 0.11, 0.4], ['sine', 659.25, 783.99, 0.12, 0.3, 0.05])

const cues: Readonly<Record<string, readonly Tone[]>> = {
  place: tones(true, ['triangle', 220, 340, 0.09, 0.5], ['sine', 440, 520, 0.07, 0.3, 0.02]),
  break: tones(true, ['sawtooth', 260, 95, 0.12, 0.35]),
  jump: tones(true, ['sine', 190, 460, 0.14, 0.35]),
  chest_open: chest,
  chest_take: chest,
  supply_drop: tones(
    false,
    ['triangle', 293.66, 293.66, 0.16, 0.45],
    ['triangle', 440, 440, 0.18, 0.45, 0.09],
    ['triangle', 587.33, 587.33, 0.24, 0.5, 0.18],
    ['sine', 880, 880, 0.32, 0.35, 0.27],
  ),
  unlock_chime: tones(
    false,
    ['sine', 523.25, 523.25, 0.15, 0.45],
    ['sine', 659.25, 659.25, 0.18, 0.45, 0.1],
    ['sine', 1046.5, 1046.5, 0.28, 0.4, 0.2],
  ),
  lock_alarm: tones(false, ['square', 440, 330, 0.18, 0.25], ['square', 330, 220, 0.22, 0.25, 0.2]),
  protected_buzz: tones(false, ['sawtooth', 145, 115, 0.16, 0.3]),
  mod_toggle: tones(false, ['sine', 330, 660, 0.22, 0.35], ['triangle', 495, 990, 0.22, 0.25, 0.08]),
}
const fallback = tones(true, ['sine', 329.63, 329.63, 0.14, 0.25])

/** Mods name cues of their own; they all sound the same. */
export const tonesOfCue = (cue: string): readonly Tone[] =>
  (Object.hasOwn(cues, cue) ? cues[cue] : undefined) ?? fallback
