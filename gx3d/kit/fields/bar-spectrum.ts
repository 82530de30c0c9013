/*
 * Shows values as boxes on a line or a semicircle, with a stroke overlay for the threshold and the
 * chosen bar. Options become a fixed style, which also sets the capacity of both batches. Each
 * update settles the chosen index and the threshold first, then places and paints the bars while
 * recording their tops, and finally redraws the overlay from those results. Bars and threshold
 * share one height scale, which keeps them comparable by eye.
 */
import { Effect } from 'effect'
import type { EntityHandle } from '../../core/entity-store.ts'
import { INSTANCE_STATE, type InstancedBatch } from '../../core/instanced-batch.ts'
import { clampInt, clampNumber, clampUnit, lerp, type Rgba, type Vec3 } from '../../core/numbers.ts'
import type { StrokeBatch } from '../../core/stroke-batch.ts'
import { Boxes } from '../boxes.ts'
import { ACCENT_CYAN, DIM_GREY, KIT_WHITE, TRANSLUCENT_ACCENT, withAlpha } from '../palette.ts'
import { followFrames, type PieceOptions, spawnBoxes, spawnPiece } from '../piece.ts'
import type { RootFrame } from '../root-frame.ts'
import { StrokePen } from '../stroke-pen.ts'
import { drawSpectrumOverlay } from './spectrum-overlay.ts'

export type SpectrumLayout = 'semicircle' | 'linear'

export interface BarSpectrumOptions extends PieceOptions<BarSpectrum> {
  readonly maxBars?: number
  readonly layout?: SpectrumLayout
  /** Of the semicircle. */
  readonly radius?: number
  readonly arcRadians?: number
  /** Between the bars of a line. */
  readonly barSpacing?: number
  readonly barWidth?: number
  readonly barDepth?: number
  readonly minBarHeight?: number
  readonly maxBarHeight?: number
  /** The values of the lowest and of the highest bar. */
  readonly minValue?: number
  readonly maxValue?: number
  readonly thresholdValue?: number
  readonly cutPlaneDepth?: number
  readonly cutPlaneRibs?: number
  readonly monochrome?: boolean
  readonly accentMix?: number
  readonly accentColor?: Rgba
  readonly barColor?: Rgba
  readonly dimBarColor?: Rgba
  readonly thresholdColor?: Rgba
  readonly visible?: boolean
  readonly label?: string
  readonly initialValues?: ArrayLike<number>
  readonly initialChosenIndex?: number
}

/** Bars for some values, one of which is chosen, and a plane at the value that they have to reach. */
export const spawnBarSpectrum = Effect.fnUntraced(function* (options: BarSpectrumOptions = {}) {
  const style = styleOf(options)
  const { maxBars, layout, arcSegments, cutPlaneRibs } = style
  const { label = `bar-spectrum.${layout}.${maxBars}`, visible = true } = options
  const { world, entity, root } = yield* spawnPiece(options)
  const batch = yield* spawnBoxes(`${label}.bars`, maxBars, visible)
  // The overlay's room grows with the arc's segments and the ribs: 16 bars and 3 ribs give 32 * 4
  // + 18 + 32 = 178.
  const maxSegments = arcSegments * (cutPlaneRibs + 1) + 6 * cutPlaneRibs + 32
  const overlay = yield* world.createStrokeBatch({ label: `${label}.overlay`, maxSegments, visible })
  const spectrum = new BarSpectrum(entity, root, new Boxes(batch, root, entity.id), new StrokePen(overlay, root), style)
  // Without initial values, all bars are shown at their lowest height and none is chosen. This
  // update comes before the frame callbacks, so they find the bars in place.
  const { initialValues = new Float32Array(maxBars).fill(style.minValue), initialChosenIndex = -1 } = options
  spectrum.updateBars(initialValues, initialChosenIndex, options.thresholdValue)
  yield* followFrames(spectrum, options.onFrame)
  return spectrum
})

export type SpectrumStyle = ReturnType<typeof styleOf>

function styleOf(options: BarSpectrumOptions) {
  const atLeast = (low: number, value: number) => clampNumber(value, low, Number.MAX_VALUE)
  // Turns NaN and infinities into undefined, so that the defaults take over.
  const finite = (value: number | undefined) => (Number.isFinite(value) ? value : undefined)
  const maxBars = clampInt(options.maxBars ?? 16, 1, 256)
  const minBarHeight = atLeast(0.01, options.minBarHeight ?? 0.04)
  const minValue = finite(options.minValue) ?? 0
  const maxValue = finite(options.maxValue) ?? minValue + 1
  const { layout = 'semicircle', monochrome = false } = options
  // A maximum that isn't above the minimum is replaced by the minimum plus 1: 5 and 3 become 5 and
  // 6, because the scale divides by their difference. Monochrome overrides the accent and
  // threshold colours, even given ones, but leaves the bar colours alone.
  return {
    maxBars,
    layout,
    minBarHeight,
    minValue,
    maxValue: maxValue > minValue ? maxValue : minValue + 1,
    radius: atLeast(0.25, options.radius ?? 2.4),
    arcRadians: clampNumber(options.arcRadians ?? 0.85 * Math.PI, 0.2, 2 * Math.PI),
    barSpacing: atLeast(0.04, options.barSpacing ?? 0.34),
    barWidth: atLeast(0.02, options.barWidth ?? 0.22),
    barDepth: atLeast(0.02, options.barDepth ?? 0.22),
    maxBarHeight: atLeast(minBarHeight + 0.05, options.maxBarHeight ?? 2.2),
    cutPlaneDepth: atLeast(0.08, options.cutPlaneDepth ?? 0.55),
    cutPlaneRibs: clampInt(options.cutPlaneRibs ?? 3, 2, 8),
    arcSegments: clampInt(2 * maxBars, 16, 48),
    accentMix: monochrome ? 0 : clampUnit(options.accentMix ?? 0.9),
    accentColor: monochrome ? KIT_WHITE : (options.accentColor ?? ACCENT_CYAN),
    barColor: withAlpha(options.barColor ?? KIT_WHITE, 1),
    dimBarColor: withAlpha(options.dimBarColor ?? DIM_GREY, 1),
    thresholdColor: monochrome ? withAlpha(KIT_WHITE, 0.55) : (options.thresholdColor ?? TRANSLUCENT_ACCENT),
  }
}

export class BarSpectrum {
  readonly entity: EntityHandle
  readonly batch: InstancedBatch
  readonly strokeBatch: StrokeBatch
  readonly maxBars: number
  readonly layout: SpectrumLayout
  /**
   * Holds the values as drawn, with replacements for unusable ones. Entries from
   * `activeBarCount()` on may be left over from an earlier update, and writing here redraws
   * nothing.
   */
  readonly values: Float32Array
  readonly #root: RootFrame
  readonly #boxes: Boxes
  readonly #pen: StrokePen
  readonly #style: SpectrumStyle
  /** The middle of each bar's top. */
  #tops: readonly Vec3[] = []
  #chosen = -1
  #threshold: number | undefined

  constructor(entity: EntityHandle, root: RootFrame, boxes: Boxes, pen: StrokePen, style: SpectrumStyle) {
    this.entity = entity
    this.batch = boxes.batch
    this.strokeBatch = pen.batch
    this.maxBars = style.maxBars
    this.layout = style.layout
    this.values = new Float32Array(style.maxBars)
    this.#root = root
    this.#boxes = boxes
    this.#pen = pen
    this.#style = style
  }

  /** Without a threshold the old one stays; null removes it. */
  updateBars(values: ArrayLike<number>, chosen = -1, threshold?: number | null, count = values.length): void {
    const { minValue, barWidth, barDepth } = this.#style
    // A count of NaN or infinity means all values. The next line then limits it to what is given
    // and to the capacity.
    const wanted = Number.isFinite(count) ? count : values.length
    const bars = clampInt(wanted, 0, Math.min(values.length, this.maxBars))
    const index = Math.floor(chosen)
    // An index of 2.9 chooses bar 2; NaN or an index outside the shown bars chooses none. This and
    // the threshold must be settled before the loop, since painting reads both.
    this.#chosen = index >= 0 && index < bars ? index : -1
    // NaN and infinities remove the threshold just as null does.
    if (threshold !== undefined) this.#threshold = Number.isFinite(threshold) ? (threshold ?? undefined) : undefined
    this.#tops = Array.from({ length: bars }, (_, bar) => {
      const value = Number.isFinite(values[bar]) ? values[bar]! : minValue
      this.values[bar] = value
      const height = this.#heightOf(value)
      const { x, z, turn } = this.#placeOf(bar, bars)
      // The box is placed by its centre, so half the height makes it stand on the root's ground
      // plane.
      this.#boxes.place(bar, x, height / 2, z, barWidth, height, barDepth, turn)
      this.#paint(bar, value)
      return [x, height, z]
    })
    // The loop doesn't touch boxes beyond the new count, so the count has to be passed on when
    // there are fewer bars than before.
    this.#boxes.show(bars)
    // A threshold outside the value range is drawn at the lowest or highest bar height, though
    // painting compares with its real value.
    const thresholdY = this.#threshold === undefined ? undefined : this.#heightOf(this.#threshold)
    // With no bar chosen, the index -1 finds no top, and the overlay gets undefined for it.
    this.#pen.redraw(() => drawSpectrumOverlay(this.#pen, this.#style, bars, thresholdY, this.#tops[this.#chosen]))
  }

  activeBarCount(): number {
    return this.#tops.length
  }

  chosenIndex(): number {
    return this.#chosen
  }

  thresholdValue(): number | undefined {
    return this.#threshold
  }

  thresholdWorldY(): number | undefined {
    if (this.#threshold === undefined) return undefined
    const place = new Float32Array(3)
    // Measured straight above the root's origin. If the root is tilted, other points of the
    // threshold plane have other heights.
    this.#root.transformPoint(place, 0, 0, this.#heightOf(this.#threshold), 0)
    return place[1]
  }

  /** Writes the middle of a bar's top. */
  getBarTopAnchor(index: number, out: Float32Array, offset = 0): boolean {
    const top = this.#tops[index]
    // For a bar that isn't shown, `out` stays as it was and the result is false.
    if (top) this.#root.transformPoint(out, offset, ...top)
    return top !== undefined
  }

  setVisible(visible: boolean): void {
    this.batch.setVisible(visible)
    this.strokeBatch.setVisible(visible)
  }

  #shareOf(value: number): number {
    // Values outside the range count as its nearest end, so no bar leaves the height limits.
    const { minValue, maxValue } = this.#style
    return clampUnit((value - minValue) / (maxValue - minValue))
  }

  #heightOf(value: number): number {
    // With the defaults, a value of 0.5 gives a height of 1.12, halfway from 0.04 to 2.2.
    return lerp(this.#style.minBarHeight, this.#style.maxBarHeight, this.#shareOf(value))
  }

  #placeOf(bar: number, bars: number): { readonly x: number; readonly z: number; readonly turn: number } {
    const { radius, arcRadians, barSpacing } = this.#style
    // The line is centred: four bars 0.34 apart stand at -0.51, -0.17, 0.17 and 0.51.
    if (this.layout !== 'semicircle') return { x: (bar - (bars - 1) / 2) * barSpacing, z: 0, turn: 0 }
    // Angles spread evenly around 0, which points along -z: three bars get minus half the arc, 0
    // and plus half. A single bar takes the middle, which also avoids dividing by zero.
    const angle = arcRadians * ((bars > 1 ? bar / (bars - 1) : 0.5) - 0.5)
    return { x: Math.sin(angle) * radius, z: -Math.cos(angle) * radius, turn: -angle }
  }

  #paint(bar: number, value: number): void {
    const { accentMix, accentColor, barColor, dimBarColor } = this.#style
    const { unlit, selected } = INSTANCE_STATE
    const share = this.#shareOf(value)
    // The chosen bar is tested first, so it keeps its accent even below the threshold.
    if (bar === this.#chosen) {
      this.#boxes.shade(bar, 1.1, accentMix, accentColor, 1.85, unlit + selected, bar)
    } else if (this.#threshold !== undefined && value < this.#threshold) {
      // Only values strictly below the threshold are dimmed; one that equals it passes. Brightness
      // still follows the value: halfway up the scale it is 0.315 here and 0.86 for a bar that
      // passes.
      this.#boxes.paint(bar, dimBarColor, lerp(0.18, 0.45, share), unlit, bar)
    } else {
      this.#boxes.paint(bar, barColor, lerp(0.42, 1.3, share), unlit, bar)
    }
  }
}
