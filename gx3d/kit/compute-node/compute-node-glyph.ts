/*
 * Spawns a node as one entity with a mesh and a batch of strokes, and redraws the strokes when the
 * node's state changes. The state is a single object that is replaced, not altered: setters and
 * animation steps pass their changes to one private method, which merges them and draws the whole
 * node again. Frames drive the animation unless the caller has chosen to step it.
 */
import { Effect } from 'effect'
import { GpuBackend } from '../../core/backend.ts'
import type { EntityHandle } from '../../core/entity-store.ts'
import { clampNumber, clampUnit, type Rgba } from '../../core/numbers.ts'
import type { StrokeBatch } from '../../core/stroke-batch.ts'
import { ACCENT_CYAN, faceTint } from '../palette.ts'
import { followFrames, type ParentOptions, type PieceOptions, spawnChildren, spawnPiece } from '../piece.ts'
import { StrokePen } from '../stroke-pen.ts'
import {
  computeNodeBeamHeight,
  drawNode,
  isNodeOn,
  type NodeState,
  type NodeStatus,
  type PlinthRing,
  type ReceiptRing,
} from './draw-node.ts'
import { computeNodeMachineTop, computeNodeOccluderGeometry, type NodeArchetype } from './occluder.ts'

export interface ComputeNodeOptions extends PieceOptions<ComputeNode>, ParentOptions<ComputeNode> {
  readonly archetype: NodeArchetype
  readonly status?: NodeStatus
  /** From 0 to 1. */
  readonly load?: number
  /** How many sparks rise while it is busy. */
  readonly sparkRate?: number
  /** Keeps nodes from moving in step. */
  readonly phaseSeed?: number
  readonly plinthRings?: readonly PlinthRing[]
  readonly selected?: boolean
  /** Of its strokes. */
  readonly label?: string
  /** The caller steps it when this is false. */
  readonly autoAnimate?: boolean
}

/**
 * Keeps quick triggers from piling up strokes, as the batch has a fixed number of segments.
 */
const MAX_RECEIPT_RINGS = 8

/** A small tower that shows how a computer, or a part of one, is at work. */
export const spawnComputeNodeGlyph = Effect.fnUntraced(function* (options: ComputeNodeOptions) {
  const backend = yield* GpuBackend
  const { archetype, selected = false, autoAnimate = true, onFrame, children, ref } = options
  const { id: geometryHandleId } = yield* backend.uploadGeometry(computeNodeOccluderGeometry(archetype))
  const mesh = { geometryHandleId, shaderHandleId: 0, tint: faceTint(selected) }
  const { world, entity } = yield* spawnPiece(options, mesh)
  // The id keeps the default labels of nodes with the same archetype apart.
  const label = options.label ?? `stoba.${archetype}.${entity.id}`
  const strokes = yield* world.createStrokeBatch({ label, maxSegments: 768, entityId: entity.id })
  // Draws the node for the first time, so it has its strokes before any frame, even without
  // animation.
  const node = new ComputeNode(entity, strokes, options)
  if (autoAnimate) yield* world.onFrame(({ dt, elapsed }) => node.stepAnimation(dt, elapsed))
  yield* followFrames(node, onFrame)
  yield* spawnChildren(entity.id, children)
  // Comes last, so the caller gets the node only once its children have been spawned too.
  ref?.(node)
  return node
})

/**
 * Adds the timing that the animation needs to what is drawn. `getActiveReceiptRings` leaves it out
 * again.
 */
interface GrowingReceipt extends ReceiptRing {
  readonly elapsed: number
  readonly durationSec: number
}

interface NodeWithReceipts extends NodeState {
  readonly receiptRings: readonly GrowingReceipt[]
}

export class ComputeNode {
  readonly entity: EntityHandle
  readonly strokeBatch: StrokeBatch
  readonly #pen: StrokePen
  #state: NodeWithReceipts

  constructor(entity: EntityHandle, strokeBatch: StrokeBatch, options: ComputeNodeOptions) {
    this.entity = entity
    this.strokeBatch = strokeBatch
    // Must be set before the first `#change`, which draws with it.
    this.#pen = new StrokePen(strokeBatch)
    this.#state = {
      archetype: options.archetype,
      status: options.status ?? 'online',
      load: clampUnit(options.load ?? 0),
      sparkRate: clampNumber(options.sparkRate ?? 1.2, 0, Number.MAX_VALUE),
      plinthRings: [...(options.plinthRings ?? [])],
      isSelected: options.selected ?? false,
      receiptRings: [],
      fanAngle: 0,
      time: 0,
      seed: options.phaseSeed ?? 0,
    }
    // An empty change, just to draw the initial state.
    this.#change({})
  }

  get entityId(): number {
    return this.entity.id
  }

  get archetype(): NodeArchetype {
    return this.#state.archetype
  }

  get machineTop(): number {
    return computeNodeMachineTop(this.archetype)
  }

  setStatus(status: NodeStatus): void {
    if (status !== this.#state.status) this.#change({ status })
  }

  getStatus(): NodeStatus {
    return this.#state.status
  }

  setLoad(load: number): void {
    // Compares after clamping, so that 1.5 on a node already at 1 doesn't cause a redraw.
    if (clampUnit(load) !== this.#state.load) this.#change({ load: clampUnit(load) })
  }

  getLoad(): number {
    return this.#state.load
  }

  getBeamHeight(): number {
    return computeNodeBeamHeight(this.#state.status, this.#state.load)
  }

  setSparkRate(rate: number): void {
    this.#change({ sparkRate: clampNumber(rate, 0, Number.MAX_VALUE) })
  }

  getSparkRate(): number {
    return this.#state.sparkRate
  }

  setPlinthRings(rings: readonly PlinthRing[]): void {
    // Copied, so that the caller can go on using the array without changing the node behind its
    // back.
    this.#change({ plinthRings: [...rings] })
  }

  getPlinthRings(): readonly PlinthRing[] {
    return this.#state.plinthRings
  }

  setSelected(selected: boolean): void {
    if (selected === this.#state.isSelected) return
    // The tint belongs to the mesh, which a redraw of the strokes doesn't touch. At the start it
    // was set by the spawning.
    this.entity.setTint(...faceTint(selected))
    this.#change({ isSelected: selected })
  }

  isSelected(): boolean {
    return this.#state.isSelected
  }

  /** Lets a ring spread over the floor. When there are too many, the widest one makes room. */
  triggerReceiptRing(rgba: Rgba = ACCENT_CYAN, durationSec = 0.9): void {
    const rings = this.#state.receiptRings
    // Progress stands for width, as the radius grows with it. Without rings this is undefined, but
    // then it isn't used either, since there is still room.
    const farthest = rings.reduce((first, ring) => (ring.progress > first.progress ? ring : first), rings[0]!)
    const others = rings.length < MAX_RECEIPT_RINGS ? rings : rings.filter((ring) => ring !== farthest)
    // The least duration of 0.1 keeps the division in `stepAnimation` away from zero.
    const ring = { elapsed: 0, durationSec: Math.max(0.1, durationSec), rgba, ...receiptAt(0) }
    this.#change({ receiptRings: [...others, ring] })
  }

  getActiveReceiptRings(): readonly ReceiptRing[] {
    return this.#state.receiptRings.map(({ radius, progress, alpha, rgba }) => ({ radius, progress, alpha, rgba }))
  }

  getFanAngle(): number {
    return this.#state.fanAngle
  }

  /** Both are in seconds. */
  stepAnimation(dt: number, elapsed = Number.NaN): void {
    const seconds = clampNumber(dt, 0, Number.MAX_VALUE)
    const { archetype, status, load, fanAngle, time, receiptRings } = this.#state
    // In radians per second. At a load of 0.5 a busy node's fans turn at 2 + 10 * 0.5 = 7 and a
    // draining one's at 1 + 4 * 0.5 = 3.
    const fanSpeed = status === 'busy' ? 2 + 10 * load : status === 'draining' ? 1 + 4 * load : 0.6
    // Otherwise the angle stays, so the fans go on from where they stopped.
    const hasFans = archetype === 'gpu' && isNodeOn(status)
    this.#change({
      time: Number.isFinite(elapsed) ? elapsed : time + seconds,
      fanAngle: hasFans ? (fanAngle + seconds * fanSpeed) % (2 * Math.PI) : fanAngle,
      receiptRings: receiptRings.flatMap((ring) => {
        // The ring's own age, not the parameter of the same name.
        const elapsed = ring.elapsed + seconds
        const progress = elapsed / ring.durationSec
        // A ring whose time is up is dropped here. One of 0.9 seconds is at 0.5 after 0.45, with a
        // radius of 1.15 and an alpha of 0.275.
        return progress < 1 ? { ...ring, elapsed, ...receiptAt(progress) } : []
      }),
    })
  }

  setPosition(x: number, y: number, z: number): void {
    this.entity.setPosition(x, y, z)
  }

  setRotation(x: number, y: number, z: number): void {
    this.entity.setRotation(x, y, z)
  }

  setScale(x: number, y: number, z: number): void {
    this.entity.setScale(x, y, z)
  }

  /**
   * The one place where the state is replaced. The new state has to be in place before the redraw,
   * which reads it. Changes passed together cost a single redraw, which is why a step hands over
   * time, fans and rings at once.
   */
  #change(change: Partial<NodeWithReceipts>): void {
    this.#state = { ...this.#state, ...change }
    this.#pen.redraw(() => drawNode(this.#pen, this.#state))
  }
}

/**
 * Grows from 0.5 to 1.8 while it fades from 0.55 to nothing, so a ring is invisible by the time it
 * is dropped.
 */
const receiptAt = (progress: number) => ({
  progress,
  radius: 0.5 + 1.3 * progress,
  alpha: 0.55 * (1 - progress),
})
