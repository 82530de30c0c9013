/*
 * Turns unknown input into a typed command and decides whether the world accepts it. Decoding
 * comes first and throws on anything malformed; then come the checks that hold for every actor,
 * namely ban, lock and opening hours; then the switch hands the command to the handler of its
 * kind, which checks the finer rights and builds the next state. Events from a stream leave before
 * the common checks. Nothing is read but the arguments, so the same state, command and content
 * pack give the same verdict wherever this runs.
 */
import { Schema } from 'effect'
import { flag, text } from '#shared/json/schemas.ts'
import { breakPiece, placePiece } from './commands/building.ts'
import { putIntoChest, takeFromChest, toggleChestLock } from './commands/chests.ts'
import { createClaim } from './commands/claims.ts'
import { banActor, setRole, undoActorActions } from './commands/moderation.ts'
import { triggerStreamEvent } from './commands/stream-events.ts'
import { type CommandResult, refused } from './commands/verdict.ts'
import {
  applySetWorldSchedule,
  setAccessGate,
  setAccessState,
  setModPack,
  setTriggersPaused,
} from './commands/world-settings.ts'
import { defaultContentPack } from './content-pack.ts'
import {
  AccessGate,
  AccessState,
  type ContentPack,
  PieceKind,
  StreamChatSource,
  StreamTrigger,
  WorldRole,
  WorldSchedule,
  type WorldState,
} from './model.ts'
import { isWorldAccessOpen, worldClosedReason } from './open-hours.ts'
import { isWorldManager, roleOfActor } from './roles.ts'

export type { CommandResult }

/**
 * NaN and infinity are turned down here, so the handlers can compare without looking for them. A
 * NaN quantity would otherwise pass a test such as qty <= 0. Negative numbers and fractions do get
 * through.
 */
const number = Schema.Finite

/**
 * Adds the common fields to those of one kind. The const type parameters keep the kind as a
 * literal type, and this is what lets the switch below narrow a command to its own fields.
 */
const command = <const Kind extends string, const Fields extends Schema.Struct.Fields>(kind: Kind, fields: Fields) =>
  Schema.Struct({
    kind: Schema.Literal(kind),
    /** Given by the sender; the answer names it. */
    commandId: text,
    actorId: text,
    actorName: text,
    /** When the actor gave it. The rules know no other clock. */
    wallTimeMs: number,
    ...fields,
  })

/** Everything that changes a world, except walking. */
export const WorldCommand = Schema.Union([
  command('PlacePiece', {
    pieceId: text,
    pieceKind: PieceKind,
    x: number,
    /** On the ground without it. */
    y: Schema.optional(number),
    z: number,
    rotY: Schema.optional(number),
    lockedChest: Schema.optional(flag),
    chestLabel: Schema.optional(text),
  }),
  command('BreakPiece', { pieceId: text }),
  command('ChestPut', { pieceId: text, itemId: text, itemName: text, qty: number }),
  command('ChestTake', { pieceId: text, itemId: text, qty: number }),
  command('ChestToggleLock', { pieceId: text, locked: flag }),
  command('CreateClaim', {
    claimId: text,
    label: text,
    x0: number,
    y0: number,
    z0: number,
    x1: number,
    y1: number,
    z1: number,
    noBreak: flag,
    noPlace: flag,
    noChestLoot: flag,
    allowedActors: Schema.Array(text),
  }),
  command('SetRole', { targetActorId: text, role: WorldRole }),
  command('BanActor', { targetActorId: text, reason: text, undoWindowMs: Schema.optional(number) }),
  command('UndoActorActions', { targetActorId: text, windowMs: number }),
  command('SetAccessState', { accessState: AccessState, kickNonOwners: Schema.optional(flag) }),
  command('SetWorldSchedule', { schedule: WorldSchedule, activateScheduledAccess: Schema.optional(flag) }),
  command('SetAccessGate', { accessGate: AccessGate, kickIneligible: Schema.optional(flag) }),
  command('SetModPack', { modPackId: text }),
  command('TriggerStreamEvent', {
    source: StreamChatSource,
    channel: text,
    sender: text,
    badge: Schema.optional(text),
    text,
    trigger: StreamTrigger,
  }),
  command('SetTriggersPaused', { paused: flag }),
])
export type WorldCommand = typeof WorldCommand.Type
/**
 * Handlers use this to accept just their own kind. They import it as a type, so the circle between
 * this module and theirs is gone at run time.
 */
export type WorldCommandOf<Kind extends WorldCommand['kind']> = Extract<WorldCommand, { kind: Kind }>

/**
 * Built once at load, because the schema is the same for every command.
 */
const decodeCommand = Schema.decodeUnknownSync(WorldCommand)

/**
 * Judges a command: the next state, or the same one with a reason. Pages and game servers have the same rules. What is
 * no command at all throws.
 */
export function applyWorldCommand(
  state: WorldState,
  untrusted: unknown,
  contentPack: ContentPack = defaultContentPack,
): CommandResult {
  // From here on the fields have the right types, but nothing is known yet about whether they make
  // sense: ids may point nowhere and quantities may be negative. The handlers check that.
  const command = decodeCommand(untrusted)
  // The people of a stream's chat are no actors of the world. Only the pause and the waiting times stop them.
  if (command.kind === 'TriggerStreamEvent') return triggerStreamEvent(state, command, contentPack)

  const { manifest, bans } = state
  // Looked up in the state, not taken from the command, so a sender cannot claim a role.
  const role = roleOfActor(state, command.actorId)
  // Hands back the very state that came in, with a reason and the buzz. The common checks below
  // all refuse in this way.
  const refuse = (reason: string) => refused(state, reason, 'protected_buzz')
  // Must stand before the manager checks and make no exception for them, or a banned co-owner
  // could go on as before.
  if (bans.has(command.actorId)) return refuse('You are banned from this world.')
  // Owner and co-owners pass both this and the opening hours. Otherwise nobody could unlock a
  // locked world again.
  if (!isWorldManager(role) && manifest.accessState === 'locked') return refuse('World is locked by the owner.')
  // Judged by the time in the command, so the same command gets the same answer whenever it is
  // worked through. The reason uses that time too, to name the next opening.
  if (!isWorldManager(role) && !isWorldAccessOpen(manifest, command.wallTimeMs)) {
    return refuse(worldClosedReason(manifest, command.wallTimeMs))
  }

  // There is no default on purpose: under strict null checks a new kind without a case fails to
  // compile, since the function could then end without a result. Most handlers get the role found
  // above; storing in a chest needs none.
  switch (command.kind) {
    case 'PlacePiece':
      return placePiece(state, role, command)
    case 'BreakPiece':
      return breakPiece(state, role, command)
    case 'ChestPut':
      return putIntoChest(state, command)
    case 'ChestTake':
      return takeFromChest(state, role, command)
    case 'ChestToggleLock':
      return toggleChestLock(state, role, command)
    case 'CreateClaim':
      return createClaim(state, role, command)
    case 'SetRole':
      return setRole(state, role, command)
    case 'BanActor':
      return banActor(state, role, command)
    case 'UndoActorActions':
      return undoActorActions(state, role, command)
    case 'SetAccessState':
      return setAccessState(state, role, command)
    case 'SetWorldSchedule':
      return applySetWorldSchedule(state, role, command)
    case 'SetAccessGate':
      return setAccessGate(state, role, command)
    case 'SetModPack':
      return setModPack(state, role, command, contentPack)
    case 'SetTriggersPaused':
      return setTriggersPaused(state, role, command)
  }
}
