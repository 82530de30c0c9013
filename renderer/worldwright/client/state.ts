import type { WorldBackup } from '../files/backups.ts'
import type { GuestIdentity } from '../files/guest-identity.ts'
import type { StoredWorldRecord } from '../files/world-store.ts'
import type { LanHost, LanWorldInfo } from '../net/lan-worlds.ts'
import type { PendingOutageConflict } from '../net/outage-sync.ts'
import type { ParentApprovalEvent, ParentGrant, ParentJoinRequest } from '../world/family.ts'
import type { AuditEntry, ContentPack, WorldState } from '../world/model.ts'

/**
 * Who holds the world. `offline`: this page. `connecting`: still this page. `online`: a server. `reconnecting`: a server
 * that is out of reach for the moment. `outage_offline`: this page, because no server could be reached.
 */
export type GameMode = 'offline' | 'connecting' | 'online' | 'reconnecting' | 'outage_offline'

export type Panel = 'none' | 'worlds' | 'share' | 'inspect' | 'chest' | 'mods_stream'

export type Tone = 'info' | 'warn' | 'error'

export interface RendererStatus {
  readonly backend: 'webgpu' | 'canvas2d'
  readonly botGlbLoaded: boolean
  readonly botTriangles: number
  /** Of the last picture, as the triangles. */
  readonly drawCalls: number
  readonly triangles: number
}

/** An invite that is being accepted. */
export interface PendingInvite {
  readonly code: string
  readonly worldId: string
  readonly name: string
  readonly ownerName: string
}

/** What the screen shows of the game. It is replaced as a whole, never changed in place. */
export interface WorldwrightClientState {
  readonly contentPack: ContentPack
  readonly identity: GuestIdentity
  readonly rendererStatus: RendererStatus

  readonly mode: GameMode
  /** As shown: with steps and pieces that the server hasn't confirmed yet. */
  readonly world: WorldState
  readonly terrainDigest: string
  readonly selectedSlot: number
  /** The nearest piece within reach. */
  readonly targetedPieceId?: string

  readonly openPanel: Panel
  readonly inspectedTargetId?: string
  readonly inspectEntries: readonly AuditEntry[]
  readonly activeChestId?: string
  /** Newest first. */
  readonly localWorlds: readonly StoredWorldRecord[]
  readonly worldBackups: readonly WorldBackup[]
  /** The browser won't clear the page's worlds by itself. */
  readonly storagePersisted: boolean

  readonly toast?: { readonly id: number; readonly text: string; readonly tone: Tone }
  /** The world is about to be locked, or why the player had to leave. */
  readonly lockBanner?: string
  readonly kickedReason?: string
  /** A file is dragged over the page. */
  readonly dragActive: boolean

  readonly inviteUrl?: string
  /** Perhaps a server's: it is shown as an image, never as markup. */
  readonly inviteQrSvg?: string
  readonly pendingInvite?: PendingInvite
  /** Offline edits that the server couldn't take in. The player chooses: keep the server's world, or a copy. */
  readonly outageConflict?: PendingOutageConflict
  readonly lanWorlds: readonly LanWorldInfo[]
  /** Set while a server nearby plays a world of this page. */
  readonly lanHost?: LanHost
  readonly isLanSession: boolean

  /** The player joins as a child. */
  readonly childAccountMode: boolean
  readonly waitingParentRequest?: { readonly request: ParentJoinRequest; readonly parentApprovalUrl: string }
  /** What a parent decides on, the permission that came of it, and the result in words. */
  readonly parentReviewRequest?: ParentJoinRequest
  readonly parentReviewGrant?: ParentGrant
  readonly parentReviewDone?: string
  readonly familyGrants: readonly ParentGrant[]
  readonly familyAudit: readonly ParentApprovalEvent[]

  readonly twitchChannel?: string
  /** Sounds of mods are blocked. */
  readonly streamerSafeMode: boolean
  readonly musicPlaying: boolean

  /** What was agreed on with the server. */
  readonly negotiatedProtocolVersion?: number
  readonly serverProtocolVersion?: number
  readonly negotiatedCapabilities: readonly string[]
  readonly compatNotice?: string
}

/** The state at the start. What is left out is read or asked for later. */
export function initialState(
  start: Pick<
    WorldwrightClientState,
    'contentPack' | 'identity' | 'rendererStatus' | 'world' | 'terrainDigest' | 'targetedPieceId'
  >,
): WorldwrightClientState {
  return {
    ...start,
    mode: 'offline',
    selectedSlot: 0,
    openPanel: 'none',
    inspectEntries: [],
    localWorlds: [],
    worldBackups: [],
    storagePersisted: false,
    dragActive: false,
    lanWorlds: [],
    isLanSession: false,
    childAccountMode: false,
    familyGrants: [],
    familyAudit: [],
    streamerSafeMode: true,
    musicPlaying: false,
    negotiatedCapabilities: [],
  }
}
