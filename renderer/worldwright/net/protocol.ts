import { Schema } from 'effect'
import { parseRecord } from '#shared/json/fields.ts'
import { flag, maybeText, text } from '#shared/json/schemas.ts'
import { SimInputFrame } from '../sim/movement.ts'
import { WorldCommand } from '../world/commands.ts'
import { migrateWorldSnapshot } from '../world/migration.ts'
import {
  AuditEntry,
  PlayerState,
  StreamChatMessage,
  WorldRole,
  type WorldSnapshot,
  type WorldState,
} from '../world/model.ts'

/** What a page and a game server say to each other: one JSON object in each text frame of a WebSocket. */

export const PROTOCOL_VERSION = 2

/** What this page understands besides the first version. */
export const protocolCapabilities = [
  ...['schema-v2', 'compat-negotiation', 'stream-chat', 'audit-query', 'resume-token'],
] as const

const number = Schema.Finite
const maybeNumber = Schema.optional(number)
const abilities = Schema.optional(Schema.Array(text))

const message = <const Type extends string, const Fields extends Schema.Struct.Fields>(type: Type, fields: Fields) =>
  Schema.Struct({ type: Schema.Literal(type), ...fields })

const ClientMessage = Schema.Union([
  /** Who comes into which world. The ticket was given for a seat. */
  message('Hello', {
    worldId: text,
    actorId: text,
    displayName: text,
    pubKey: text,
    seatTicket: maybeText,
    protocolVersion: maybeNumber,
    capabilities: abilities,
  }),
  /** Goes on with a session whose socket has dropped. */
  message('Resume', {
    worldId: text,
    actorId: text,
    resumeToken: text,
    sessionGen: number,
    protocolVersion: maybeNumber,
    capabilities: abilities,
  }),
  message('Input', { frame: SimInputFrame }),
  message('Command', { command: WorldCommand }),
  message('AuditQuery', { requestId: text, targetId: maybeText, actorId: maybeText }),
  message('Ping', { sentAtMs: number }),
])
export type WorldClientMessage = typeof ClientMessage.Type

const ServerMessage = Schema.Union([
  message('Welcome', {
    actorId: text,
    role: WorldRole,
    resumeToken: text,
    sessionGen: number,
    /** The old session goes on. */
    resumed: flag,
    snapshot: Schema.Unknown,
    /** The version of this session, and the server's own. */
    protocolVersion: maybeNumber,
    serverProtocolVersion: maybeNumber,
    capabilities: abilities,
    /** A warning for people whose program is too old or too new. */
    compatNotice: maybeText,
  }),
  /** The whole world, after a change. */
  message('SnapshotSync', { snapshot: Schema.Unknown, audioCue: maybeText, notice: maybeText }),
  /** Who has moved, and up to which input of theirs. */
  message('PlayerStates', {
    tick: number,
    players: Schema.Array(PlayerState),
    ackedSeqByActor: Schema.optional(Schema.Record(text, number)),
  }),
  message('CommandResult', {
    commandId: text,
    ok: flag,
    reason: maybeText,
    audioCue: maybeText,
    undoCount: maybeNumber,
  }),
  message('AuditResult', { requestId: text, entries: Schema.Array(AuditEntry) }),
  message('LockCountdown', { secondsRemaining: number, message: text }),
  message('Kicked', { reason: text }),
  message('StreamChat', { message: StreamChatMessage }),
  message('Pong', { sentAtMs: number, serverTimeMs: number }),
])
type RawServerMessage = typeof ServerMessage.Type

/** With its snapshot read and brought to the present version. */
export type WorldServerMessage = RawServerMessage extends infer Message
  ? Message extends { snapshot: unknown }
    ? Omit<Message, 'snapshot'> & { readonly snapshot: WorldSnapshot }
    : Message
  : never

const decodeClient = Schema.decodeUnknownOption(ClientMessage)
const decodeServer = Schema.decodeUnknownOption(ServerMessage)

/** Nothing for a frame that is no message of a page. */
export function decodeClientMessage(frame: string): WorldClientMessage | undefined {
  const decoded = decodeClient(parseRecord(frame))
  return decoded._tag === 'Some' ? decoded.value : undefined
}

/** Nothing for a frame that is no message of a server, or whose world can't be read. `known` is that world's last state. */
export function decodeServerMessage(frame: string, known?: WorldState): WorldServerMessage | undefined {
  const decoded = decodeServer(parseRecord(frame))
  if (decoded._tag === 'None') return undefined
  const message = decoded.value
  // A world is large: it is read once, here, and not with its message as well.
  if (!('snapshot' in message)) return message
  try {
    return { ...message, snapshot: migrateWorldSnapshot(message.snapshot, { known }).snapshot }
  } catch {
    return undefined
  }
}
