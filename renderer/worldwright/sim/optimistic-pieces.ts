import { pieceOfCommand } from '../world/commands/building.ts'
import type { WorldCommandOf } from '../world/commands.ts'
import type { WorldChest, WorldPiece, WorldState } from '../world/model.ts'

export type OptimisticEdit =
  | {
      readonly kind: 'PlacePiece'
      readonly commandId: string
      readonly piece: WorldPiece
      readonly chest: WorldChest | undefined
      readonly createdAtMs: number
    }
  | {
      readonly kind: 'BreakPiece'
      readonly commandId: string
      readonly pieceId: string
      readonly previousPiece: WorldPiece
      readonly previousChest: WorldChest | undefined
      readonly createdAtMs: number
    }

/** Shows what somebody has placed and broken before the server has answered, and takes it back when it says no. */
export class OptimisticPieceTracker {
  readonly #pending = new Map<string, OptimisticEdit>()
  /** The server has said yes, and its next snapshot will have them. */
  readonly #confirmed = new Map<string, OptimisticEdit>()

  trackPlace(world: WorldState, command: WorldCommandOf<'PlacePiece'>): WorldPiece {
    const { commandId, wallTimeMs: createdAtMs } = command
    const { piece, chest } = pieceOfCommand(world, command)
    this.#pending.set(commandId, { kind: 'PlacePiece', commandId, piece, chest, createdAtMs })
    return piece
  }

  /** False when there is no such piece. */
  trackBreak(world: WorldState, command: WorldCommandOf<'BreakPiece'>): boolean {
    const { commandId, pieceId, wallTimeMs: createdAtMs } = command
    const previousPiece = world.pieces.get(pieceId)
    if (!previousPiece) return false
    const previousChest = world.chests.get(pieceId)
    this.#pending.set(commandId, {
      kind: 'BreakPiece',
      commandId,
      pieceId,
      previousPiece,
      previousChest,
      createdAtMs,
    })
    return true
  }

  /** The server's verdict. After a rollback the world has to be drawn again. */
  resolveCommand(commandId: string, ok: boolean) {
    const entry = this.#pending.get(commandId)
    if (!entry) return { resolved: false, rolledBack: false }
    this.#pending.delete(commandId)
    if (ok) this.#confirmed.set(commandId, entry)
    return { resolved: true, rolledBack: !ok, entry }
  }

  /** A snapshot has come, with these pieces. */
  reconcileWithAuthoritative(pieces: WorldState['pieces']): void {
    this.#confirmed.clear()
    for (const [commandId, entry] of this.#pending) {
      if (entry.kind === 'PlacePiece' && pieces.has(entry.piece.id)) this.#pending.delete(commandId)
    }
  }

  applyToWorld(world: WorldState): WorldState {
    if (this.#pending.size + this.#confirmed.size === 0) return world
    const [pieces, chests] = [new Map(world.pieces), new Map(world.chests)]
    for (const entry of [...this.#confirmed.values(), ...this.#pending.values()]) {
      if (entry.kind === 'BreakPiece') {
        pieces.delete(entry.pieceId)
        chests.delete(entry.pieceId)
      } else {
        pieces.set(entry.piece.id, entry.piece)
        if (entry.chest) chests.set(entry.piece.id, entry.chest)
      }
    }
    return { ...world, pieces, chests }
  }

  /** What is drawn as not yet sure. */
  getPendingPieceIds(): ReadonlySet<string> {
    const placed = [...this.#pending.values()].flatMap((entry) => (entry.kind === 'PlacePiece' ? [entry.piece.id] : []))
    return new Set(placed)
  }

  getPendingCount(): number {
    return this.#pending.size
  }

  hasPending(commandId: string): boolean {
    return this.#pending.has(commandId)
  }

  clear(): void {
    this.#pending.clear()
    this.#confirmed.clear()
  }
}
