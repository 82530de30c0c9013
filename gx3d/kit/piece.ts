import { Effect, type Scope } from 'effect'
import { GpuBackend } from '../core/backend.ts'
import type { SpawnOptions } from '../core/entity-store.ts'
import type { OutOfVramError } from '../core/errors.ts'
import { BoxGeometry } from '../core/mesh-shapes.ts'
import type { Vec3 } from '../core/numbers.ts'
import { type FrameContext, ParentEntity, resolveParentEntity, World } from '../core/world.ts'
import { makeRootFrame } from './root-frame.ts'

// What all pieces of the kit have in common. Whatever one creates belongs to the scope that spawned it.

export interface PieceOptions<Handle> {
  readonly position?: Vec3
  /** Radians about X, then Y, then Z. */
  readonly rotation?: Vec3
  readonly scale?: Vec3
  /** The entity that its own one moves with, in place of the one around the caller. */
  readonly parent?: number
  /** Called in each frame. */
  readonly onFrame?: (handle: Handle, frame: FrameContext) => void
}

/** For pieces that others can be part of. */
export interface ParentOptions<Handle> {
  /** Spawned once the piece stands, each with it as the parent. */
  readonly children?: PieceChildren
  /** Called once, with the finished piece. */
  readonly ref?: (handle: Handle) => void
}

export type PieceChild = Effect.Effect<unknown, OutOfVramError, Scope.Scope | World | GpuBackend | ParentEntity>
export type PieceChildren = PieceChild | readonly PieceChildren[]

/** The piece's entity, and the frame that puts its places into the world. */
export const spawnPiece = Effect.fnUntraced(function* (
  { position, rotation, scale, parent }: PieceOptions<never>,
  mesh?: SpawnOptions['mesh'],
) {
  const world = yield* World
  const parentId = yield* resolveParentEntity(parent)
  const transform = { position, rotation, scale, parent: parentId }
  const entity = yield* world.spawnScoped({ transform, mesh })
  return { world, entity, root: makeRootFrame(position, rotation, scale) }
})

/** Many boxes of one kind. */
export const spawnBoxes = Effect.fnUntraced(function* (label: string, capacity: number, visible: boolean) {
  const world = yield* World
  const backend = yield* GpuBackend
  const { id: geometryHandleId } = yield* backend.uploadGeometry(UNIT_BOX)
  const { id: gpuBufferHandleId } = yield* backend.createInstanceBuffer(label, capacity)
  return yield* world.createInstancedBatch({ label, geometryHandleId, capacity, gpuBufferHandleId, visible })
})

/** Darker at its sides than on top, or boxes that shine by themselves would run into each other. */
const SHADES = [0.8, 0.8, 1, 0.5, 0.62, 0.62]
const UNIT_BOX = BoxGeometry.create(
  ...([1, 1, 1] as const),
  SHADES.map((shade) => [shade, shade, shade, 1] as const),
)

export const followFrames = <Handle>(handle: Handle, onFrame: PieceOptions<Handle>['onFrame']) =>
  Effect.gen(function* () {
    const world = yield* World
    if (onFrame) yield* world.onFrame((frame) => onFrame(handle, frame))
  })

export const spawnChildren = (entityId: number, children: PieceChildren = []) =>
  Effect.forEach(flattenChildren(children), (child) => Effect.provideService(child, ParentEntity, entityId), {
    discard: true,
  })

const flattenChildren = (children: PieceChildren): readonly PieceChild[] =>
  Effect.isEffect(children) ? [children] : children.flatMap(flattenChildren)
