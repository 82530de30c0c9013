/*
 * Shows a matrix as a field of boxes whose height, light and tint follow three arrays with one
 * entry per tile. Spawning settles the layout, creates the batches and hands them to the matrix,
 * which writes its tiles before it starts to follow frames. Setters and wave steps change the
 * arrays first and derive the boxes from them. A change to one tile ends by touching it, a change
 * to the field by showing the whole count. Tiles run along a row, then row by row, then layer by
 * layer, and every conversion between index and place relies on that order.
 */
import { Effect } from 'effect'
import type { EntityHandle } from '../../core/entity-store.ts'
import { INSTANCE_STATE, type InstancedBatch } from '../../core/instanced-batch.ts'
import { clampInt, clampNumber, fract01, lerp, type Rgba, smoothstep } from '../../core/numbers.ts'
import type { StrokeBatch } from '../../core/stroke-batch.ts'
import { Boxes } from '../boxes.ts'
import { ACCENT_CYAN, DIM_GREY } from '../palette.ts'
import { followFrames, type PieceOptions, spawnBoxes, spawnPiece } from '../piece.ts'
import type { RootFrame } from '../root-frame.ts'
import { StrokePen } from '../stroke-pen.ts'

/** In the order of their codes. */
export const TILE_STATES = ['normal', 'active', 'accent', 'muted', 'hidden'] as const
export type TileState = (typeof TILE_STATES)[number]

export interface TensorMatrixOptions extends PieceOptions<TensorMatrix> {
  readonly rows?: number
  readonly cols?: number
  /** Layers on top of each other. */
  readonly depth?: number
  readonly tileWidth?: number
  readonly tileDepth?: number
  readonly baseHeight?: number
  /** How much a tile of full elevation grows. */
  readonly maxElevation?: number
  readonly gap?: number
  readonly layerGap?: number
  /** Light of the darkest and of the brightest tiles. */
  readonly baseIntensity?: number
  readonly hdrScale?: number
  readonly monochrome?: boolean
  /** How much of the accent bright tiles take. */
  readonly accentMix?: number
  readonly accentColor?: Rgba
  readonly borderColor?: Rgba
  readonly showBorder?: boolean
  readonly visible?: boolean
  readonly label?: string
  readonly initialIntensities?: ArrayLike<number>
}

export interface WavefrontOptions {
  readonly amplitude?: number
  readonly accentMix?: number
  readonly speed?: number
}

const MAX_TILES = 4096

/** A field of tiles that shows a matrix. */
export const spawnTensorMatrix = Effect.fnUntraced(function* (options: TensorMatrixOptions = {}) {
  const layout = layoutOf(options)
  const { rows, cols, depth } = layout
  const { label = `tensor-matrix.${rows}x${cols}x${depth}`, visible = true, showBorder = true } = options
  // Rows and columns are limited one by one, so their product can still pass the cap. A 100 by 100
  // matrix gets 4096 tiles: 40 full rows and 96 tiles of the next. Loops must therefore run to the
  // tile count and not to rows times columns.
  const tileCount = Math.min(MAX_TILES, rows * cols * depth)
  const { world, entity, root } = yield* spawnPiece(options)
  const batch = yield* spawnBoxes(`${label}.tiles`, tileCount, visible)
  // Each layer's border is a loop of four corners, which takes four segments; four more are spare.
  const border = showBorder
    ? yield* world.createStrokeBatch({ label: `${label}.border`, maxSegments: depth * 4 + 4, visible })
    : undefined
  const matrix = new TensorMatrix(entity, root, new Boxes(batch, root, entity.id), border, layout, tileCount, options)
  yield* followFrames(matrix, options.onFrame)
  return matrix
})

interface Layout {
  readonly rows: number
  readonly cols: number
  readonly depth: number
  readonly tileWidth: number
  readonly tileDepth: number
  readonly baseHeight: number
  readonly maxElevation: number
  readonly gap: number
  readonly layerGap: number
}

function layoutOf(options: TensorMatrixOptions): Layout {
  const atLeast = (low: number, value: number) => clampNumber(value, low, Number.MAX_VALUE)
  const rows = clampInt(options.rows ?? 16, 1, MAX_TILES)
  const cols = clampInt(options.cols ?? 16, 1, MAX_TILES)
  // Settled before the rest because it is also the lower bound of the layer gap: layers closer
  // than this would run into each other even with flat tiles.
  const baseHeight = atLeast(0.005, options.baseHeight ?? 0.04)
  // Depth gets what the cap leaves after rows and columns: 16 by 16 allows up to 16 layers, 64 by
  // 64 just one. The outer maximum keeps one layer when a single layer is already over the cap.
  return {
    rows,
    cols,
    baseHeight,
    depth: clampInt(options.depth ?? 1, 1, Math.max(1, Math.floor(MAX_TILES / (rows * cols)))),
    tileWidth: atLeast(0.01, options.tileWidth ?? 0.18),
    tileDepth: atLeast(0.01, options.tileDepth ?? 0.18),
    maxElevation: atLeast(0, options.maxElevation ?? 0.48),
    gap: atLeast(0, options.gap ?? 0.04),
    layerGap: atLeast(baseHeight, options.layerGap ?? 0.42),
  }
}

export class TensorMatrix {
  readonly entity: EntityHandle
  readonly batch: InstancedBatch
  readonly strokeBatch: StrokeBatch | undefined
  readonly rows: number
  readonly cols: number
  readonly depth: number
  readonly tileCount: number
  /**
   * Indexed by tile, like the two arrays below. A value written here from outside shows up when a
   * method next writes that tile, since boxes are derived from the arrays.
   */
  readonly intensities: Float32Array
  readonly elevations: Float32Array
  /** Codes of `TILE_STATES`. */
  readonly states: Uint8Array
  readonly #root: RootFrame
  readonly #boxes: Boxes
  readonly #layout: Layout
  /** Of the first tile. */
  readonly #x0: number
  readonly #z0: number
  readonly #baseIntensity: number
  readonly #hdrScale: number
  readonly #isMonochrome: boolean
  readonly #accentMix: number
  readonly #accentColor: Rgba

  constructor(
    entity: EntityHandle,
    root: RootFrame,
    boxes: Boxes,
    border: StrokeBatch | undefined,
    layout: Layout,
    tileCount: number,
    options: TensorMatrixOptions,
  ) {
    this.entity = entity
    this.batch = boxes.batch
    this.strokeBatch = border
    this.rows = layout.rows
    this.cols = layout.cols
    this.depth = layout.depth
    this.tileCount = tileCount
    this.intensities = new Float32Array(tileCount)
    this.elevations = new Float32Array(tileCount)
    this.states = new Uint8Array(tileCount)
    this.#root = root
    this.#boxes = boxes
    this.#layout = layout
    const { cols, rows, tileWidth, tileDepth, gap } = layout
    // The last tile has no gap after it. With 16 columns, tiles of 0.18 and gaps of 0.04 the width
    // is 3.48, so the first centre is at -1.65 and the last at 1.65, which centres the field on
    // the root.
    const width = cols * (tileWidth + gap) - gap
    const length = rows * (tileDepth + gap) - gap
    this.#x0 = (tileWidth - width) / 2
    this.#z0 = (tileDepth - length) / 2
    this.#baseIntensity = clampNumber(options.baseIntensity ?? 0.14, 0.02, 2)
    // The bright end can't fall below the dark end, otherwise brighter tiles would come out
    // darker.
    this.#hdrScale = clampNumber(options.hdrScale ?? 1.65, this.#baseIntensity, Number.MAX_VALUE)
    this.#isMonochrome = options.monochrome ?? false
    this.#accentMix = clampNumber(options.accentMix ?? 0.55, 0, 1)
    this.#accentColor = options.accentColor ?? ACCENT_CYAN

    const { initialIntensities = [] } = options
    for (let tile = 0; tile < tileCount; tile++) {
      const intensity = tile < initialIntensities.length ? clampNumber(initialIntensities[tile]!, 0, 2) : 0.08
      this.intensities[tile] = this.elevations[tile] = intensity
    }
    // Needs the layout, the first tile's place, the colours and the arrays, so it comes after all
    // of them are set.
    this.#writeAll()
    if (border) this.#drawBorder(border, width / 2, length / 2, options.borderColor ?? DIM_GREY)
  }

  /** Sets a tile; without an elevation, bright tiles are high ones. */
  setTileIntensity(index: number, intensity: number, elevation?: number, state?: TileState | number): void {
    const tile = Math.floor(index)
    // Written as a negated range test so that NaN is turned away too; a plain test for being
    // outside would let it through.
    if (!(tile >= 0 && tile < this.tileCount)) return
    const light = clampNumber(intensity, 0, Number.MAX_VALUE)
    this.intensities[tile] = light
    // A missing or infinite elevation falls back to the light, capped at 1.5, and a negative one
    // becomes 0. An intensity of 3 alone is stored as 3 but lifts the tile as 1.5.
    this.elevations[tile] = isFiniteNumber(elevation) ? Math.max(0, elevation) : Math.min(light, 1.5)
    if (state !== undefined) this.states[tile] = stateCode(state)
    this.#write(tile)
    this.#boxes.touch(tile)
  }

  setTileGrid(
    row: number,
    col: number,
    intensity: number,
    layer = 0,
    elevation?: number,
    state?: TileState | number,
  ): void {
    const [r, c, l] = [Math.floor(row), Math.floor(col), Math.floor(layer)]
    // Each coordinate is checked by itself, because a column past the end would otherwise land in
    // the next row and still be a valid index.
    if (!(r >= 0 && r < this.rows && c >= 0 && c < this.cols && l >= 0 && l < this.depth)) return
    // In a matrix of 4 rows and 4 columns, layer 1, row 2, column 3 is tile (1 * 4 + 2) * 4 + 3 =
    // 27.
    this.setTileIntensity((l * this.rows + r) * this.cols + c, intensity, elevation, state)
  }

  /** Sets the first tiles, as many as there are intensities. */
  writeTiles(intensities: ArrayLike<number>, elevations?: ArrayLike<number>, states?: ArrayLike<number>): void {
    // Surplus values are ignored, and tiles past the end of a short list keep what they had. The
    // lists of elevations and states may be shorter still.
    const count = Math.min(intensities.length, this.tileCount)
    for (let tile = 0; tile < count; tile++) {
      const intensity = clampNumber(intensities[tile]!, 0, Number.MAX_VALUE)
      this.intensities[tile] = intensity
      this.elevations[tile] =
        elevations && tile < elevations.length
          ? clampNumber(elevations[tile]!, 0, Number.MAX_VALUE)
          : Math.min(intensity, 1.5)
      if (states && tile < states.length) this.states[tile] = stateCode(states[tile]!)
    }
    this.#writeAll()
  }

  /** Lifts some rows, columns or layers into the accent, and lets go of those that were there before. */
  setHighlightBand(axis: 'row' | 'col' | 'layer', start: number, width = 1, intensity = 1): void {
    if (!Number.isFinite(start)) return
    const first = Math.floor(start)
    // The end is exclusive and the band is at least one wide: a start of 2.6 with width 2 covers
    // places 2 and 3.
    const end = first + clampNumber(Math.floor(width), 1, Number.MAX_VALUE)
    const light = clampNumber(intensity, 0, 1.5)
    this.#eachTile((tile, row, col, layer) => {
      const place = axis === 'row' ? row : axis === 'col' ? col : layer
      if (place >= first && place < end) {
        // The band raises light and elevation but never lowers them: at intensity 1 a tile at 0.5
        // goes to 1, while one at 1.2 stays.
        this.intensities[tile] = Math.max(this.intensities[tile]!, light)
        this.elevations[tile] = Math.max(this.elevations[tile]!, light)
        this.states[tile] = ACCENT
      } else if (this.states[tile] === ACCENT) {
        this.states[tile] = NORMAL
      }
    })
    this.#writeAll()
  }

  /** Shows a wave at a time, in seconds: one that crosses the matrix, or one that runs along row after row. */
  stepWavefront(time: number, mode: 'gemm' | 'row-sweep', options: WavefrontOptions = {}): void {
    const seconds = Number.isFinite(time) ? time : 0
    const amplitude = clampNumber(options.amplitude ?? 1, 0, 2)
    const accentMix = clampNumber(options.accentMix ?? this.#accentMix, 0, 1)
    // Stores the values before writing, so that they outlast the step and tile positions match the
    // wave. It replaces the state as well, which brings hidden tiles back into view.
    const show = (tile: number, intensity: number, elevation: number, state: number, mix: number) => {
      this.intensities[tile] = intensity
      this.elevations[tile] = elevation
      this.states[tile] = state
      this.#write(tile, mix)
    }
    if (mode === 'gemm') this.#crossMatrix(seconds, options.speed ?? 0.85, amplitude, accentMix, show)
    else this.#sweepRows(seconds, options.speed ?? 2.2, amplitude, accentMix, show)
    this.#boxes.show(this.tileCount)
  }

  /** Writes the middle of a tile's top. */
  getTileWorldPosition(index: number, out: Float32Array, offset = 0): boolean {
    const tile = Math.floor(index)
    // A bad index leaves the output array untouched, so the caller has to look at the result
    // before it reads the position.
    if (!(tile >= 0 && tile < this.tileCount)) return false
    const { x, y, z } = this.#placeOf(tile)
    this.#root.transformPoint(out, offset, x, y + this.#heightOf(tile), z)
    return true
  }

  setVisible(visible: boolean): void {
    this.batch.setVisible(visible)
    this.strokeBatch?.setVisible(visible)
  }

  #crossMatrix(seconds: number, speed: number, amplitude: number, accentMix: number, show: ShowTile): void {
    const front = fract01(seconds * speed)
    const [perRow, perCol, perLayer] = [shareOf(this.rows), shareOf(this.cols), shareOf(this.depth)]
    this.#eachTile((tile, row, col, layer) => {
      // How far the front has moved on since it passed this tile, as a share of a cycle. Rows and
      // columns weigh half each, so the wave runs diagonally: in a 5 by 5 layer the middle tile
      // lags by 0.5 and is on the crest when the front is at 0.5. Higher layers lag a little more.
      const behind = fract01(front - ((row * perRow + col * perCol) * 0.5 + layer * perLayer * 0.18))
      // Peaks at 1 where the front is and drops to about 0.11 at 0.16 behind it. Just ahead of the
      // front the lag wraps to nearly 1, so the leading edge is sharp and the trailing one soft.
      const crest = Math.exp(-((behind / 0.16) ** 2) * 2.2)
      // Halving the row and column gives blocks of two by two tiles one common flicker, between
      // 0.68 and 1.
      const flicker = 0.84 + 0.16 * Math.sin(Math.floor(row / 2) * 1.3 + Math.floor(col / 2) * 1.7 + 5.2 * seconds)
      const wake = behind < 0.45 ? (1 - behind / 0.45) * 0.52 : 0
      const value = clampNumber((0.12 + (0.88 * crest + 0.35 * wake) * flicker) * amplitude, 0.04, 1.5)
      const isCrest = crest > 0.72
      show(tile, value, value, isCrest ? ACTIVE : NORMAL, isCrest ? accentMix : 0.35 * accentMix * crest)
    })
  }

  #sweepRows(seconds: number, speed: number, amplitude: number, accentMix: number, show: ShowTile): void {
    // The swept row moves on at 0.35 of the pace of the front that runs along it. The remainder
    // keeps the row in range should the product ever reach the row count.
    const sweptRow = Math.floor(fract01(0.35 * seconds * speed) * this.rows) % this.rows
    const front = fract01(seconds * speed)
    const perCol = shareOf(this.cols)
    const beside = clampNumber(0.11 * amplitude, 0.03, 0.25)
    this.#eachTile((tile, row, col, layer) => {
      const away = Math.abs(row - sweptRow)
      // Rows next to the swept one are dim and nearly flat, and those further off are almost dark.
      // The distance doesn't wrap, so the first and last rows of a longer matrix aren't
      // neighbours.
      if (away === 1) return show(tile, beside, 0.25 * beside, MUTED, 0)
      if (away > 1) return show(tile, 0.04, 0.01, MUTED, 0)
      const behind = fract01(front - col * perCol - 0.11 * layer)
      const crest = Math.exp(-((behind / 0.14) ** 2) * 3)
      const wake = behind < 0.55 ? (1 - behind / 0.55) * 0.38 : 0.08
      const value = clampNumber((0.18 + 0.95 * crest + wake) * amplitude, 0.05, 1.5)
      const isCrest = crest > 0.68
      show(tile, value, 0.85 * value, isCrest ? ACCENT : ACTIVE, isCrest ? Math.max(0.85, accentMix) : 0.35 * accentMix)
    })
  }

  #eachTile(visit: (tile: number, row: number, col: number, layer: number) => void): void {
    const { rows, cols } = this
    for (let tile = 0; tile < this.tileCount; tile++) {
      // Undoes the index sum of setTileGrid: with 4 rows and 4 columns, tile 27 gives row 6 % 4 =
      // 2, column 3 and layer 1.
      visit(tile, Math.floor(tile / cols) % rows, tile % cols, Math.floor(tile / (rows * cols)))
    }
  }

  /** The middle of a tile's bottom. */
  #placeOf(tile: number) {
    const { rows, cols, tileWidth, tileDepth, gap, layerGap } = this.#layout
    return {
      x: this.#x0 + (tile % cols) * (tileWidth + gap),
      y: Math.floor(tile / (rows * cols)) * layerGap,
      z: this.#z0 + (Math.floor(tile / cols) % rows) * (tileDepth + gap),
    }
  }

  #heightOf(tile: number): number {
    // The stored elevation has no upper limit in the setters, so the limit of 2 here is what
    // bounds a tile's height. With a base of 0.04 and a growth of 0.48, elevation 1 gives 0.52 and
    // anything from 2 up gives 1.
    return this.#layout.baseHeight + clampNumber(this.elevations[tile]!, 0, 2) * this.#layout.maxElevation
  }

  #writeAll(): void {
    for (let tile = 0; tile < this.tileCount; tile++) this.#write(tile)
    this.#boxes.show(this.tileCount)
  }

  /** `accentMix` stands in for what the tile's brightness would take of the accent. */
  #write(tile: number, accentMix?: number): void {
    const state = this.states[tile]!
    // Returns before placing the box, so a hidden tile is just painted clear and flagged. When its
    // state changes, the next write places it afresh.
    if (state === HIDDEN) {
      this.#boxes.paint(tile, [0, 0, 0, 0], 0, INSTANCE_STATE.hidden, HIDDEN)
      return
    }
    const { x, y, z } = this.#placeOf(tile)
    const height = this.#heightOf(tile)
    // The tile's place is its bottom, so half the height is added to make it grow upwards from its
    // layer.
    this.#boxes.place(tile, x, y + height / 2, z, this.#layout.tileWidth, height, this.#layout.tileDepth)

    const own = this.#accentMix
    let light = clampNumber(this.intensities[tile]!, 0, 1.5)
    // Without a given mix, light up to 0.45 takes no accent and light from 0.95 takes the full
    // share; 0.7 is halfway, which makes 0.275 of a share of 0.55.
    let mix = accentMix ?? own * smoothstep(0.45, 0.95, light)
    // The states set floors for light and tint, so an active or accented tile stands out even at
    // intensity 0. The stored intensity isn't changed, and the tile returns to it when its state
    // goes back to normal.
    if (state === ACTIVE) {
      light = Math.max(light, 0.72)
      mix = Math.max(mix, 0.75 * own)
    } else if (state === ACCENT) {
      light = Math.max(light, 0.88)
      mix = Math.max(0.85, own)
    } else if (state === MUTED) {
      light *= 0.35
      mix = 0
    }
    const intensity = lerp(this.#baseIntensity, this.#hdrScale, light)
    // Comes after the states because they raise the mix themselves.
    if (this.#isMonochrome) mix = 0
    const isChosen = state === ACTIVE || state === ACCENT
    const flags = INSTANCE_STATE.unlit + (isChosen ? INSTANCE_STATE.selected : 0)
    this.#boxes.shade(tile, light, mix, this.#accentColor, intensity, flags, state)
  }

  #drawBorder(batch: StrokeBatch, halfWidth: number, halfLength: number, rgba: Rgba): void {
    const pen = new StrokePen(batch, this.#root)
    const { gap, layerGap } = this.#layout
    const [x, z] = [halfWidth + 0.6 * gap, halfLength + 0.6 * gap]
    pen.redraw(() => {
      for (let layer = 0; layer < this.depth; layer++) {
        const y = layer * layerGap + 0.004
        const corners = [[-x, y, -z] as const, [x, y, -z] as const, [x, y, z] as const, [-x, y, z] as const]
        pen.loop(corners, rgba, [0.7, 2.8], 0.7)
      }
    })
  }
}

type ShowTile = (tile: number, intensity: number, elevation: number, state: number, accentMix: number) => void

/**
 * These must keep the order of TILE_STATES, since a state's name is turned into its position in
 * that list.
 */
const [NORMAL, ACTIVE, ACCENT, MUTED, HIDDEN] = [0, 1, 2, 3, 4] as const

/**
 * Numbers are rounded into the range of codes, so 9 becomes hidden, and a name that isn't in the
 * list becomes normal.
 */
const stateCode = (state: TileState | number): number =>
  typeof state === 'number' ? clampInt(state, 0, TILE_STATES.length - 1) : Math.max(0, TILE_STATES.indexOf(state))

const isFiniteNumber = (value: number | undefined): value is number => Number.isFinite(value)

/** What one of several places is of the whole way. */
const shareOf = (count: number): number => (count > 1 ? 1 / (count - 1) : 0)
