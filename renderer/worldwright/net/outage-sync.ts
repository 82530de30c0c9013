import { Schema } from 'effect'
import { textOf } from '#shared/json/fields.ts'
import { applyWorldCommand, type WorldCommand } from '../world/commands.ts'
import { migrateWorldSnapshot } from '../world/migration.ts'
import type { WorldSnapshot, WorldState } from '../world/model.ts'
import { stateOfSnapshot, worldStateToSnapshot } from '../world/snapshot.ts'
import { askServer, worldPath } from './http.ts'
import { OfflineDeltaQueueStore, type OutageQueueEntry } from './outage-queue.ts'

/** Why a server couldn't take an edit into the world. */
const ReconcileConflict = Schema.Struct({
  commandId: Schema.String,
  commandKind: Schema.String,
  targetId: Schema.String,
  kind: Schema.Literals([
    ...['piece_broken', 'piece_mutated', 'piece_exists', 'chest_missing', 'chest_mutated', 'chest_locked'],
    ...['claim_blocked', 'permission_denied', 'command_rejected'],
  ] as const),
  /** For people. */
  reason: Schema.String,
  otherActorId: Schema.optional(Schema.String),
  otherActorName: Schema.optional(Schema.String),
  serverAuditSeq: Schema.optional(Schema.Finite),
})
export interface ReconcileConflict extends Schema.Schema.Type<typeof ReconcileConflict> {}

const ReconcileReply = Schema.Struct({
  /** "merged", or anything else when there are conflicts. */
  status: Schema.String,
  snapshot: Schema.optional(Schema.Unknown),
  appliedCommandIds: Schema.optional(Schema.Array(Schema.String)),
  serverRev: Schema.optional(Schema.Finite),
  serverSnapshot: Schema.optional(Schema.Unknown),
  conflicts: Schema.optional(Schema.Array(ReconcileConflict)),
  forkedCopySnapshot: Schema.optional(Schema.Unknown),
  forkedWorldId: Schema.optional(Schema.String),
  forkedInviteCode: Schema.optional(Schema.String),
})
const decodeReply = Schema.decodeUnknownSync(ReconcileReply)

/** Waits for the player to choose. */
export interface PendingOutageConflict {
  readonly worldId: string
  readonly baseRev: number
  readonly serverRev: number
  readonly serverSnapshot: WorldSnapshot
  readonly conflicts: readonly ReconcileConflict[]
  /** The world with the edits in it, if the server has made one. */
  readonly forkedCopySnapshot?: WorldSnapshot
  readonly commands: readonly OutageQueueEntry[]
}

/** Which server is asked, and by whom. */
export interface Reconciler {
  /** Empty for the server that the page came from. */
  readonly origin: string
  readonly actorId: string
  readonly actorName: string
}

export type ReconcileOutcome =
  | { readonly status: 'idle' }
  | { readonly status: 'merged'; readonly snapshot: WorldSnapshot; readonly appliedCommandIds: readonly string[] }
  | { readonly status: 'conflicts'; readonly conflict: PendingOutageConflict }

export type Resolution =
  | { readonly action: 'none' }
  /** More edits no longer fit, so the player has to choose again. */
  | { readonly action: 'ask_again'; readonly conflict: PendingOutageConflict }
  | { readonly action: 'use_server'; readonly snapshot: WorldSnapshot }
  | {
      readonly action: 'fork_copy'
      readonly snapshot: WorldSnapshot
      /** Set when the server plays the copy. */
      readonly worldId?: string
      readonly inviteCode?: string
    }

/** Keeps what was done without the server, and brings it there as soon as it is back. */
export class OutageSyncController {
  readonly #queue = new OfflineDeltaQueueStore()
  #conflict: PendingOutageConflict | undefined

  recordOfflineCommand(worldId: string, baseRev: number, command: WorldCommand): Promise<OutageQueueEntry> {
    return this.#queue.enqueue(worldId, baseRev, command)
  }

  /** For a world that the server has got with all its edits. */
  forgetQueue(worldId: string): Promise<void> {
    return this.#queue.clear(worldId)
  }

  getPendingConflict(): PendingOutageConflict | undefined {
    return this.#conflict
  }

  /** For a world as the server has it. Rejected when that can't be asked or answers nothing useful; the edits stay. */
  async reconcileOnReconnect({ manifest, pieces }: WorldState, reconciler: Reconciler): Promise<ReconcileOutcome> {
    const { worldId } = manifest
    const queued = await this.#queue.list(worldId)
    const commands = stillToDo(queued, pieces)
    const done = queued.filter((entry) => !commands.includes(entry))
    if (done.length > 0) await this.#queue.remove(worldId, done)
    const [first] = commands
    if (!first) return { status: 'idle' }
    const { baseRev } = first
    const reply = await requestReconcile(worldId, baseRev, commands, 'merge', reconciler)
    if (reply.status === 'merged') {
      const snapshot = worldOf(reply.snapshot)
      await this.#settle(worldId, commands)
      return { status: 'merged', snapshot, appliedCommandIds: reply.appliedCommandIds ?? [] }
    }
    const { serverRev = baseRev, conflicts = [], forkedCopySnapshot } = reply
    this.#conflict = {
      worldId,
      baseRev,
      serverRev,
      serverSnapshot: worldOf(reply.serverSnapshot),
      conflicts,
      ...(forkedCopySnapshot !== undefined && { forkedCopySnapshot: worldOf(forkedCopySnapshot) }),
      commands,
    }
    return { status: 'conflicts', conflict: this.#conflict }
  }

  /** Rejected when the server can't be asked; the edits and the conflict stay. */
  async resolveConflict(choice: 'use_server' | 'fork_copy', reconciler: Reconciler): Promise<Resolution> {
    const conflict = this.#conflict
    if (!conflict) return { action: 'none' }
    const { worldId, baseRev, commands, serverSnapshot } = conflict
    if (choice === 'use_server') return this.#keepServer(conflict, reconciler)
    const reply = await requestReconcile(worldId, baseRev, commands, 'fork_on_conflict', reconciler)
    const told = reply.status === 'merged' ? reply.snapshot : reply.forkedCopySnapshot
    const snapshot =
      told === undefined ? (conflict.forkedCopySnapshot ?? replayed(serverSnapshot, commands)) : worldOf(told)
    await this.#settle(worldId, commands)
    const { forkedWorldId, forkedInviteCode } = reply
    return { action: 'fork_copy', snapshot, worldId: forkedWorldId, inviteCode: forkedInviteCode }
  }

  /** Only what no longer fits is dropped. */
  async #keepServer(conflict: PendingOutageConflict, reconciler: Reconciler): Promise<Resolution> {
    const { worldId, baseRev, commands, conflicts, serverSnapshot } = conflict
    const dropped = new Set(conflicts.map(({ commandId }) => commandId))
    const fitting = commands.filter(({ command }) => !dropped.has(command.commandId))
    let snapshot = serverSnapshot
    if (fitting.length > 0) {
      const reply = await requestReconcile(worldId, baseRev, fitting, 'merge', reconciler)
      const { conflicts: found = [], status } = reply
      if (status !== 'merged' && found.length === 0) throw new Error('The server says neither yes nor no.')
      if (status !== 'merged') {
        this.#conflict = { ...conflict, conflicts: [...conflicts, ...found] }
        return { action: 'ask_again', conflict: this.#conflict }
      }
      snapshot = worldOf(reply.snapshot)
    }
    await this.#settle(worldId, commands)
    return { action: 'use_server', snapshot }
  }

  async #settle(worldId: string, commands: readonly OutageQueueEntry[]): Promise<void> {
    await this.#queue.remove(worldId, commands)
    this.#conflict = undefined
  }
}

/** Of some edits only the answer was lost: their pieces stand there already, or are gone. */
function stillToDo(entries: readonly OutageQueueEntry[], pieces: WorldState['pieces']): readonly OutageQueueEntry[] {
  const standing = new Set(pieces.keys())
  return entries.filter(({ command }) => {
    if (command.kind === 'BreakPiece') return standing.delete(command.pieceId)
    return command.kind !== 'PlacePiece' || (!standing.has(command.pieceId) && standing.add(command.pieceId))
  })
}

async function requestReconcile(
  worldId: string,
  baseRev: number,
  commands: readonly OutageQueueEntry[],
  strategy: 'merge' | 'fork_on_conflict',
  { origin, actorId, actorName }: Reconciler,
) {
  const json = { baseRev, actorId, actorName, commands, strategy }
  const { ok, status, body } = await askServer(worldPath(worldId, '/reconcile'), { origin, json })
  if (!ok) throw new Error(textOf(body?.error) ?? `Reconciliation failed (HTTP ${status})`)
  return decodeReply(body)
}

const worldOf = (told: unknown) => migrateWorldSnapshot(told).snapshot

/** The work isn't lost when the server makes no copy: the page does the edits again itself, as far as they are allowed. */
function replayed(snapshot: WorldSnapshot, commands: readonly OutageQueueEntry[]): WorldSnapshot {
  const world = commands.reduce(
    (state, { command }) => applyWorldCommand(state, command).state,
    stateOfSnapshot(snapshot),
  )
  return worldStateToSnapshot(world)
}
