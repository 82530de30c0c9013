import { Schema } from 'effect'
import { flag, maybeText, text } from '#shared/json/schemas.ts'
import { isValidTimeZone } from './time-zone.ts'

/**
 * The records of a world. They are stored, sent and put into archives just as they are here; what comes from outside is
 * decoded with the schema of its record. Fields whose names end in `Ms` are milliseconds, coordinates have y upwards,
 * and angles are in radians.
 */

/** JSON turns any other number into null, and the world could never be read again. */
const number = Schema.Finite
const maybeNumber = Schema.optional(number)
const position = { x: number, y: number, z: number }
const colour = Schema.Tuple([number, number, number, number])

function wholeNumber(min: number, max: number, description: string) {
  const fits = (value: number) => (Number.isInteger(value) && value >= min && value <= max) || description
  return number.check(Schema.makeFilter(fits))
}

// Words

export const PieceKind = Schema.Literals([
  ...['hab_wall', 'solar_panel', 'chest', 'beacon', 'bridge', 'rover_pad', 'supply_crate', 'battery_pedestal'],
] as const)
export type PieceKind = typeof PieceKind.Type

export const WorldRole = Schema.Literals(['owner', 'co_owner', 'moderator', 'builder', 'visitor'])
export type WorldRole = typeof WorldRole.Type

export const AccessState = Schema.Literals(['open', 'locked', 'scheduled'])
export type AccessState = typeof AccessState.Type

/** What people in a stream's chat can type to change the world. */
export const StreamTrigger = Schema.Literals(['!drop', '!lowgrav', '!night', '!solar'])
export type StreamTrigger = typeof StreamTrigger.Type

export const StreamChatSource = Schema.Literals(['twitch', 'demo', 'system'])

export const AuditAction = Schema.Literals([
  ...['PlacePiece', 'BreakPiece', 'ChestPut', 'ChestTake', 'ChestToggleLock', 'CreateClaim', 'RemoveClaim'],
  ...['SetRole', 'BanActor', 'UndoActorActions', 'SetAccessState', 'SetWorldSchedule', 'SetAccessGate', 'SetModPack'],
  ...['TriggerStreamEvent', 'RestoreBackup'],
] as const)
export type AuditAction = typeof AuditAction.Type

export const AssetProvenance = Schema.Literals(['vantrel-owned', 'procedural-synth', 'mod-unverified'])
export type AssetProvenance = typeof AssetProvenance.Type

// What stands in a world

/** Two stacks with the same `itemId` are the same item. */
export const ItemStack = Schema.Struct({ itemId: text, name: text, qty: number })
export interface ItemStack extends Schema.Schema.Type<typeof ItemStack> {}

export const WorldPiece = Schema.Struct({
  id: text,
  kind: PieceKind,
  /** The middle of its bottom. */
  ...position,
  rotY: number,
  ownerActorId: text,
  ownerName: text,
  createdAtMs: number,
  /** "#38e8ff", in place of the colour of its kind. */
  colorHex: maybeText,
})
export interface WorldPiece extends Schema.Schema.Type<typeof WorldPiece> {}

/** What the piece with this id holds. */
export const WorldChest = Schema.Struct({
  pieceId: text,
  label: text,
  ownerActorId: text,
  ownerName: text,
  locked: flag,
  items: Schema.Array(ItemStack),
})
export interface WorldChest extends Schema.Schema.Type<typeof WorldChest> {}

/** A protected box between two opposite corners, given in any order. */
export const WorldClaim = Schema.Struct({
  id: text,
  label: text,
  ownerActorId: text,
  ownerName: text,
  x0: number,
  y0: number,
  z0: number,
  x1: number,
  y1: number,
  z1: number,
  noBreak: flag,
  noPlace: flag,
  noChestLoot: flag,
  /** For whom it doesn't count, besides its owner. */
  allowedActors: Schema.Array(text),
})
export interface WorldClaim extends Schema.Schema.Type<typeof WorldClaim> {}

// Who is in it

export const WorldMember = Schema.Struct({
  actorId: text,
  displayName: text,
  /** "pub:" and the actor's id where no key is known. */
  pubKey: text,
  role: WorldRole,
  joinedAtMs: number,
})
export interface WorldMember extends Schema.Schema.Type<typeof WorldMember> {}

export const WorldBan = Schema.Struct({
  actorId: text,
  pubKey: text,
  displayName: text,
  /** A name, not an id. */
  bannedBy: text,
  reason: text,
  bannedAtMs: number,
})
export interface WorldBan extends Schema.Schema.Type<typeof WorldBan> {}

export const PlayerState = Schema.Struct({
  actorId: text,
  displayName: text,
  role: WorldRole,
  /** Of the feet. */
  ...position,
  vx: number,
  vy: number,
  vz: number,
  yaw: number,
  grounded: flag,
  connected: flag,
  /** The connection dropped, and the seat is kept for a while. */
  inReconnectHold: flag,
  inventory: Schema.Array(ItemStack),
  /** The newest input that this state contains. */
  lastProcessedSeq: maybeNumber,
})
export interface PlayerState extends Schema.Schema.Type<typeof PlayerState> {}

// What happened

/** A line of the world's history. Only `undone` ever changes. */
export const AuditEntry = Schema.Struct({
  seq: number,
  wallTimeMs: number,
  tick: number,
  actorId: text,
  actorName: text,
  action: AuditAction,
  targetId: text,
  ...position,
  summary: text,
  /** JSON of what was replaced and of what came instead; "null" where there is nothing. */
  beforeJson: text,
  afterJson: text,
  undone: flag,
})
export interface AuditEntry extends Schema.Schema.Type<typeof AuditEntry> {}

export const StreamChatMessage = Schema.Struct({
  id: text,
  source: StreamChatSource,
  channel: text,
  sender: text,
  badge: maybeText,
  text,
  triggeredEvent: Schema.optional(StreamTrigger),
  wallTimeMs: number,
})
export interface StreamChatMessage extends Schema.Schema.Type<typeof StreamChatMessage> {}

// Who may come, and when

export const AccessGate = Schema.Struct({
  mode: Schema.Literals(['open', 'invite_only', 'allowlist', 'community_role', 'classroom_roster']),
  provider: Schema.optional(Schema.Literals(['twitch', 'youtube', 'patreon', 'google_classroom'])),
  channelOrCourseId: maybeText,
  requiredTier: maybeText,
  /** Names or actor ids. */
  allowedHandles: Schema.Array(text),
  classCode: maybeText,
  classCodeExpiresAtMs: maybeNumber,
  /** Whether people who aren't on a class's roster may stay. */
  allowGuestSeats: flag,
  /** They have to leave, whatever the mode. */
  revokedActorIds: Schema.Array(text),
})
export interface AccessGate extends Schema.Schema.Type<typeof AccessGate> {}

/** One opening a week. It ends by midnight; hours beyond need a second one on the next day. */
export const OpenWindow = Schema.Struct({
  dayOfWeek: wholeNumber(0, 6, 'Day of week integer 0 (Sunday) through 6 (Saturday)'),
  startMinute: wholeNumber(0, 1439, 'Start minute of day (0-1439)'),
  endMinute: wholeNumber(1, 1440, 'End minute of day (1-1440)'),
}).check(
  Schema.makeFilter(
    ({ startMinute, endMinute }) =>
      startMinute < endMinute || 'OpenWindow startMinute must be strictly less than endMinute',
  ),
)
export interface OpenWindow extends Schema.Schema.Type<typeof OpenWindow> {}

const leadMinutes = (value: number) => (value >= 0 && value <= 120) || 'Closing warning lead time in minutes (0-120)'

export const WorldSchedule = Schema.Struct({
  timezone: text.check(
    Schema.makeFilter((zone) => isValidTimeZone(zone) || 'Valid IANA timezone string (e.g. UTC or America/Chicago)'),
  ),
  windows: Schema.Array(OpenWindow),
  warningLeadMinutes: Schema.optional(number.check(Schema.makeFilter(leadMinutes))),
})
export interface WorldSchedule extends Schema.Schema.Type<typeof WorldSchedule> {}

// What people have brought

export const CustomAsset = Schema.Struct({
  assetId: text,
  kind: Schema.Literals(['glb', 'audio']),
  name: text,
  sha256: text,
  sizeBytes: number,
  triangleCount: maybeNumber,
  audioProvenance: AssetProvenance,
  url: text,
})
export interface CustomAsset extends Schema.Schema.Type<typeof CustomAsset> {}

/** A script that the game server runs when something happens in the world. */
export const ModScript = Schema.Struct({
  modId: text,
  name: text,
  version: text,
  apiVersion: number,
  capabilities: Schema.Array(Schema.Literals(['world_read', 'spawn_piece', 'chat_trigger', 'audio_cue'])),
  source: text,
  sha256: text,
  enabled: flag,
})
export interface ModScript extends Schema.Schema.Type<typeof ModScript> {}

/** How a world pulls, how fast people are in it, and how it looks. */
export const ModPack = Schema.Struct({
  id: text,
  name: text,
  description: text,
  /** Negative is down. */
  gravity: number,
  jumpVelocity: number,
  moveSpeed: number,
  roverTint: colour,
  skyTint: colour,
  ambientProvenance: AssetProvenance,
  /** Everybody gets them once, when the pack is switched on. */
  customItems: Schema.Array(ItemStack),
})
export interface ModPack extends Schema.Schema.Type<typeof ModPack> {}

// The world itself

export const WorldManifest = Schema.Struct({
  worldId: text,
  name: text,
  /** The ground is made of the seed by this version of its formula. */
  seed: text,
  generatorVersion: number,
  schemaVersion: number,
  terrainDigest: maybeText,
  migratedFromSchemaVersion: maybeNumber,
  /** Grows with each change that a server has to reconcile. */
  worldRev: number,
  modPackId: text,
  accessState: AccessState,
  schedule: Schema.optional(WorldSchedule),
  accessGate: Schema.optional(AccessGate),
  nightMode: flag,
  /** Only who placed a piece breaks it, and new chests are locked. */
  autoOwnership: flag,
  triggersPaused: flag,
  /** The starter that it was made from. */
  remixedFrom: maybeText,
  ownerActorId: text,
  ownerName: text,
  inviteCode: text,
  customAssets: Schema.optional(Schema.Array(CustomAsset)),
  customModPacks: Schema.optional(Schema.Array(ModPack)),
  modScripts: Schema.optional(Schema.Array(ModScript)),
  createdAtMs: number,
  updatedAtMs: number,
})
export interface WorldManifest extends Schema.Schema.Type<typeof WorldManifest> {}

/** A world as it is stored and sent. */
export const WorldSnapshot = Schema.Struct({
  manifest: WorldManifest,
  tick: number,
  nextAuditSeq: number,
  pieces: Schema.Array(WorldPiece),
  chests: Schema.Array(WorldChest),
  members: Schema.Array(WorldMember),
  bans: Schema.Array(WorldBan),
  claims: Schema.Array(WorldClaim),
  /** Oldest first, as the chat. */
  auditLog: Schema.Array(AuditEntry),
  players: Schema.Array(PlayerState),
  streamChat: Schema.Array(StreamChatMessage),
})
export interface WorldSnapshot extends Schema.Schema.Type<typeof WorldSnapshot> {}

/** A world as the rules see it. It is never changed, only replaced; a map is a new one when something in it changes. */
export interface WorldState {
  readonly manifest: WorldManifest
  readonly tick: number
  readonly nextAuditSeq: number
  /** By their ids, and people by their actor ids. */
  readonly pieces: ReadonlyMap<string, WorldPiece>
  readonly chests: ReadonlyMap<string, WorldChest>
  readonly members: ReadonlyMap<string, WorldMember>
  readonly bans: ReadonlyMap<string, WorldBan>
  readonly claims: ReadonlyMap<string, WorldClaim>
  readonly players: ReadonlyMap<string, PlayerState>
  readonly auditLog: readonly AuditEntry[]
  readonly streamChat: readonly StreamChatMessage[]
  /** When each trigger, and each sender in lower case, last had an effect. They aren't stored. */
  readonly lastTriggerByKindMs: ReadonlyMap<StreamTrigger, number>
  readonly lastTriggerBySenderMs: ReadonlyMap<string, number>
}

// What an installation offers

export const StarterTemplate = Schema.Struct({
  id: text,
  name: text,
  description: text,
  seed: text,
  modPackId: text,
  glbAssets: Schema.Array(text),
  /** A `y` of 0 means: on the ground. */
  pieces: Schema.Array(Schema.Struct({ id: text, kind: PieceKind, ...position, rotY: number, colorHex: maybeText })),
  chests: Schema.Array(Schema.Struct({ pieceId: text, label: text, locked: flag, items: Schema.Array(ItemStack) })),
})
export interface StarterTemplate extends Schema.Schema.Type<typeof StarterTemplate> {}

/** A game server may bring its own; `defaultContentPack` serves otherwise. */
export const ContentPack = Schema.Struct({
  id: text,
  brandTitle: text,
  defaultWorldName: text,
  defaultSeed: text,
  botAssetLabel: text,
  botGlbPath: text,
  defaultModPackId: text,
  /** What the trigger `!lowgrav` switches to and back from. */
  alternateModPackId: text,
  modPacks: Schema.Array(ModPack),
  /** The first world of a device is made from the second one. */
  starterTemplates: Schema.Array(StarterTemplate),
})
export interface ContentPack extends Schema.Schema.Type<typeof ContentPack> {}
