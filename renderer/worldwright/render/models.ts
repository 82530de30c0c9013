/*
 * Turns the built-in box meshes, and the bot's geometry that the caller has already read, into
 * handles of the engine's backend. The uploads run one after another, and the first that fails
 * ends the whole effect. The renderer gets the handles as one object once they are complete.
 */
import { Effect } from 'effect'
import type { Backend, GeometryHandle } from '#gx3d/core/backend.ts'
import type { Geometry } from '#gx3d/core/geometry.ts'
import { PieceKind } from '../world/model.ts'
import { buildAvatarMesh, buildPieceMesh, buildScoutRoverMesh, coloredBox } from './box-models.ts'

/** What stands in worlds, as the engine holds it. */
export interface Models {
  readonly pieces: ReadonlyMap<string, GeometryHandle>
  readonly avatar: GeometryHandle
  readonly rover: GeometryHandle
  readonly bot: GeometryHandle
  readonly boulder: GeometryHandle
  readonly crystal: GeometryHandle
}

/** Hands them to the engine, for as long as the caller's scope. */
export const uploadModels = Effect.fnUntraced(function* (backend: Backend, bot: Geometry) {
  const pieces = new Map<string, GeometryHandle>()
  // The loop covers each literal of `PieceKind`, so a new kind gets its handle here once
  // `buildPieceMesh` can build it.
  for (const kind of PieceKind.literals) pieces.set(kind, yield* backend.uploadGeometry(buildPieceMesh(kind)))
  const models: Models = {
    pieces,
    rover: yield* backend.uploadGeometry(buildScoutRoverMesh()),
    boulder: yield* backend.uploadGeometry(coloredBox(1.1, 0.85, 1, [0.64, 0.31, 0.2, 1])),
    crystal: yield* backend.uploadGeometry(coloredBox(0.45, 1.5, 0.45, [0.22, 0.88, 0.95, 1])),
    avatar: yield* backend.uploadGeometry(buildAvatarMesh([0.92, 0.94, 0.98, 1])),
    bot: yield* backend.uploadGeometry(bot),
  }
  return models
})
