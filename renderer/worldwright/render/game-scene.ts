/*
 * Keeps a scene of entities in step with a world's state and renders it. `draw` compares the state
 * with what is already on show: it replaces the ground when its key changes, releases entities
 * whose piece or player has gone, spawns those that are new and updates the rest. The two maps
 * from id to entity carry this from frame to frame. The ground comes before the light, which moves
 * and tints the bot and rover standing on it, and the engine steps only after all changes.
 */
import type { Backend, GeometryHandle, RenderResult } from '#gx3d/core/backend.ts'
import type { EntityHandle } from '#gx3d/core/entity-store.ts'
import type { Rgba, Vec3 } from '#gx3d/core/numbers.ts'
import { type Scene, World } from '#gx3d/core/world.ts'
import { resolveModPack } from '../world/content-pack.ts'
import type { ContentPack, PlayerState, WorldManifest, WorldPiece, WorldState } from '../world/model.ts'
import { DEFAULT_SHADER, type Ground, spawnGround, WHITE } from './ground.ts'
import { type Held, hold } from './held.ts'
import type { Models } from './models.ts'

/** What a frame shows, and from where. */
export interface GameView {
  readonly world: WorldState
  /** The player whom the camera follows. */
  readonly me: string
  /**
   * In radians. At 0 the camera stands on the positive z side of the player.
   */
  readonly yaw: number
  /**
   * In radians. A larger pitch, up to a quarter turn, lifts the camera and brings it closer over
   * the ground.
   */
  readonly pitch: number
  readonly targetedPieceId?: string
  /** Pieces that the server hasn't confirmed yet. */
  readonly pendingPieceIds?: ReadonlySet<string>
  readonly contentPack?: ContentPack
}

/** Ground, landmarks, bot, rover and camera. */
const FIXED_ENTITIES = 41
const CAMERA = { fovYDegrees: 52, near: 0.2, far: 220 }
const CAMERA_DISTANCE = 9.5
const NIGHT_SKY: Rgba = [0.02, 0.03, 0.08, 1]

/**
 * Players who are away count too, so they can come back without a larger scene. The capacity is
 * fixed when a `GameScene` is made, so this has to be compared with `capacity` as the world grows.
 */
export const entitiesOf = ({ pieces, players }: WorldState) => FIXED_ENTITIES + pieces.size + players.size

/** The engine's picture of a game world. Each frame brings it up to date. */
export class GameScene {
  readonly #backend: Backend
  readonly #models: Models
  readonly #scene: Scene
  readonly #camera: EntityHandle
  readonly #pieces = new Map<string, EntityHandle>()
  readonly #players = new Map<string, EntityHandle>()
  #ground?: Held<Ground>
  #groundKey = ''

  constructor(backend: Backend, models: Models, maxEntities: number) {
    this.#backend = backend
    this.#models = models
    this.#scene = World.make({ maxEntities, clearColor: [0.16, 0.08, 0.06, 1] })
    this.#scene.setDirectionalLight({ direction: [0.58, 0.85, 0.48], color: [1, 0.94, 0.86, 1], intensity: 1.15 })
    // Only a first pose: `draw` moves the camera before it renders.
    this.#camera = this.#scene.spawn({ transform: { position: [0, 7, 13] }, camera: CAMERA })
  }

  get capacity(): number {
    return this.#scene.capacity
  }

  /** `time` and `dt` are in seconds, `aspect` the picture's width by its height. */
  draw(view: GameView, time: number, dt: number, aspect: number): RenderResult {
    const { manifest } = view.world
    this.#showGround(manifest)
    this.#light(manifest, view.contentPack, time)
    this.#showPieces(view, time)
    this.#showPlayers(view)
    this.#scene.updateCamera(this.#camera.id, cameraBehind(view))
    return this.#backend.renderFrame(this.#scene.stepFrame(dt, aspect))
  }

  /**
   * Gives back what the ground holds; the models belong to the caller. No `draw` may follow for
   * the same world, since the key would still match and the ground would not be built again.
   */
  dispose(): void {
    this.#ground?.release()
  }

  #showGround(manifest: WorldManifest): void {
    // These are the manifest fields that `spawnGround` uses. A further one used there must join
    // the key, or the old ground would stay on show after a change.
    const key = JSON.stringify([manifest.seed, manifest.generatorVersion, manifest.nightMode])
    if (key === this.#groundKey) return
    // The old ground goes first, so that the scene needn't have room for two.
    this.#ground?.release()
    this.#ground = hold(spawnGround(this.#scene, this.#backend, this.#models, manifest))
    this.#groundKey = key
  }

  #light({ modPackId, customModPacks, nightMode }: WorldManifest, contentPack: ContentPack | undefined, time: number) {
    const { skyTint, roverTint } = resolveModPack(modPackId, contentPack, customModPacks)
    this.#scene.setClearColor(nightMode ? NIGHT_SKY : skyTint)
    this.#scene.setAmbientLight(nightMode ? 0.22 : 0.44)
    if (!this.#ground) return
    const { bot, botPose, rover } = this.#ground.it
    // Reckoned from the resting pose and not from the last position, so the bot can't drift. It
    // floats 0.06 up and down, once in about 2.6 seconds.
    bot.setPosition(botPose.x, botPose.y + Math.sin(time * 2.4) * 0.06, botPose.z)
    rover.setTint(roverTint[0], roverTint[1], roverTint[2])
  }

  #showPieces({ world, targetedPieceId, pendingPieceIds }: GameView, time: number): void {
    // Releasing comes before spawning, so that new pieces can take the room of those that have
    // gone.
    this.#releaseOthers(this.#pieces, (id) => world.pieces.has(id))
    for (const piece of world.pieces.values()) {
      const model = this.#models.pieces.get(piece.kind)
      // A kind without a model is left out, and the other pieces are still drawn.
      if (!model) continue
      const entity = this.#entityOf(this.#pieces, piece.id, model, piece)
      entity.setPosition(piece.x, piece.y, piece.z)
      // Pending is asked first: a piece that is both pending and targeted looks pending.
      if (pendingPieceIds?.has(piece.id)) entity.setTint(0.88 + 0.08 * Math.sin(time * 8), 1.05, 1.2, 0.85)
      else if (piece.id === targetedPieceId) {
        // Swings between 1.0 and 1.3, so a targeted piece never gets darker than its own colours
        // in red and green.
        const pulse = 1.15 + 0.15 * Math.sin(time * 6)
        entity.setTint(pulse, pulse, 1.35)
      } else entity.setTint(...WHITE)
    }
  }

  #showPlayers({ world, me }: GameView): void {
    // Somebody whose connection has dropped stays on show while their place is held.
    const isHere = (player: PlayerState | undefined) => player?.connected || player?.inReconnectHold
    this.#releaseOthers(this.#players, (actorId) => isHere(world.players.get(actorId)) === true)
    for (const player of world.players.values()) {
      if (!isHere(player)) continue
      const entity = this.#entityOf(this.#players, player.actorId, this.#models.avatar, { ...player, rotY: player.yaw })
      entity.setPosition(player.x, player.y, player.z)
      entity.setRotation(0, player.yaw, 0)
      entity.setTint(...playerTint(player, me))
      if (player.actorId !== me) entity.setScale(...OTHERS_SCALE)
    }
  }

  #entityOf(
    known: Map<string, EntityHandle>,
    id: string,
    model: GeometryHandle,
    { x, y, z, rotY }: Pick<WorldPiece, 'x' | 'y' | 'z' | 'rotY'>,
  ): EntityHandle {
    // An entity keeps the mesh it was spawned with, so an id must stand for the same kind of thing
    // while it is on show. A piece's `rotY` counts only at the spawn; players are turned again in
    // each frame.
    const there = known.get(id)
    if (there) return there
    const entity = this.#scene.spawn({
      transform: { position: [x, y, z], rotation: [0, rotY, 0] },
      mesh: { geometryHandleId: model.id, shaderHandleId: DEFAULT_SHADER, tint: WHITE },
    })
    known.set(id, entity)
    return entity
  }

  #releaseOthers(known: Map<string, EntityHandle>, stays: (id: string) => boolean): void {
    for (const [id, entity] of known) {
      if (stays(id)) continue
      this.#scene.release(entity)
      // The id must go together with the entity, or `#entityOf` would hand out a released handle.
      // A `Map` allows deleting while it is being walked.
      known.delete(id)
    }
  }
}

const roleTints: Readonly<Partial<Record<PlayerState['role'], Rgba>>> = {
  owner: [0.18, 0.78, 0.96, 1],
  co_owner: [0.96, 0.78, 0.22, 1],
  moderator: [0.76, 0.45, 0.96, 1],
}

/**
 * The first match wins: a held place hides role and self, and one's own avatar has the same colour
 * whatever the role. Roles that `roleTints` lacks get the green at the end.
 */
function playerTint({ actorId, role, inReconnectHold }: PlayerState, me: string): Rgba {
  if (inReconnectHold) return [0.95, 0.72, 0.2, 1]
  if (actorId === me) return [0.22, 0.88, 0.96, 1]
  return roleTints[role] ?? [0.24, 0.88, 0.56, 1]
}

/** Everybody arrives at the same place. There, others would flicker through this player if they were as large. */
const OTHERS_SCALE: Vec3 = [0.97, 0.97, 0.97]

/** Above and behind the player, looking at their head. */
function cameraBehind({ world, me, yaw, pitch }: GameView): { position: Vec3; target: Vec3 } {
  // If `me` isn't in the world, the camera follows the first player there, and in a world without
  // players it looks at a fixed spot.
  const { x, y, z } = world.players.get(me) ?? world.players.values().next().value ?? { x: 0, y: 0, z: 3.2 }
  const target: Vec3 = [x, y + 1.35, z]
  // With yaw 0 and pitch 0.4, the camera is 8.75 behind the player and 3.70 + 1.4 above the
  // target, so 6.45 above the player's feet.
  const away = Math.cos(pitch) * CAMERA_DISTANCE
  const position: Vec3 = [
    x + Math.sin(yaw) * away,
    target[1] + Math.sin(pitch) * CAMERA_DISTANCE + 1.4,
    z + Math.cos(yaw) * away,
  ]
  return { position, target }
}
