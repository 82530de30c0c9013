import { reportWorldwrightNonFatal } from '../files/non-fatal.ts'
import { ServerWorlds } from '../files/server-worlds.ts'
import { saveLocalWorld } from '../files/world-store.ts'
import { OutageSyncController } from '../net/outage-sync.ts'
import { hasGameServer } from '../net/own-server.ts'
import type { WorldClientMessage } from '../net/protocol.ts'
import { FixedStepClock } from '../sim/fixed-step-clock.ts'
import { OptimisticPieceTracker } from '../sim/optimistic-pieces.ts'
import { PlayerPredictor } from '../sim/player-predictor.ts'
import { RemoteInterpolator } from '../sim/remote-interpolator.ts'
import type { WorldCommand } from '../world/commands.ts'
import type { AssetProvenance, PlayerState, WorldSnapshot, WorldState } from '../world/model.ts'
import { terrainDigest } from '../world/terrain.ts'
import { findNearestPieceId } from './nearest-piece.ts'
import type { Tone, WorldwrightClientState } from './state.ts'

const TOAST_MS = 4500
/** How often at most the copy of a server's world is saved while people build in it. */
const COPY_MS = 1000
const TICKS_PER_SECOND = 30

/** Plays sounds. The page brings the engine that makes them. */
export interface GameSound {
  play(event: {
    readonly cue: string
    readonly bus: 'music' | 'sfx'
    readonly provenance: AssetProvenance
    readonly gain: number
  }): { readonly played: boolean }
  startAmbientLoop(): void
  stopAmbientLoop(): void
  setStreamerSafeMode(on: boolean): void
}

/** The way to the server that plays the world. It lasts until the player leaves, also while its socket is gone. */
export interface Connection {
  readonly worldId: string
  readonly wsUrl: string
  /** Empty for the server that the page came from. */
  readonly httpOrigin: string
  readonly inviteUrl?: string
  socket?: WebSocket
  retry?: ReturnType<typeof setTimeout>
  /** Commands that the server has yet to answer, by their ids. */
  readonly unanswered: Map<string, WorldCommand>
  /** From the last welcome: they let a new socket go on with the old session. */
  resumeToken?: string
  sessionGen: number
}

/** The game as one player plays it. What it can do stands in the files around it, as functions over the session. */
export class WorldwrightSession {
  readonly clock = new FixedStepClock({ hz: TICKS_PER_SECOND })
  readonly prediction = new PlayerPredictor()
  readonly remotePlayers = new RemoteInterpolator()
  readonly optimisticPieces = new OptimisticPieceTracker()
  readonly outageSync = new OutageSyncController()
  /** What a server has given for a seat, by `ticketKey`. Nobody else may see it. */
  readonly seatTickets = new Map<string, string>()
  /** Worlds that a server plays, also while this device shows its copy of them. */
  readonly serverWorlds = new ServerWorlds()
  readonly sound: GameSound

  connection: Connection | undefined
  /** Tells of a parent's decision. */
  approvals: EventSource | undefined
  /** The world as the server, or offline this page, has decided it. */
  authoritativeWorld: WorldState | undefined
  /** What this player has done since the world was given to a server that hasn't answered yet. */
  sinceHandedOver: WorldCommand[] | undefined
  inputSeq = 0
  /** Where this player was drawn before the last step, and how far the time has come into the next one, from 0 to 1. */
  lastStep: { readonly from?: Readonly<Record<'x' | 'y' | 'z', number>>; readonly alpha: number } = { alpha: 1 }
  lastSentYaw = 0

  #state: WorldwrightClientState | undefined
  #toastSeq = 0
  #toastTimer: ReturnType<typeof setTimeout> | undefined
  #copy: { snapshot: WorldSnapshot; readonly timer: ReturnType<typeof setTimeout> } | undefined
  readonly #listeners = new Set<(state: WorldwrightClientState) => void>()

  constructor(sound: GameSound) {
    this.sound = sound
  }

  get state(): WorldwrightClientState {
    if (!this.#state) throw new Error('The game has not started yet.')
    return this.#state
  }

  get world(): WorldState {
    return this.state.world
  }

  get me(): PlayerState | undefined {
    return this.world.players.get(this.state.identity.actorId)
  }

  /** A server plays the shown world and can be spoken to. Before its welcome, the world is still this page's own. */
  get isConnected(): boolean {
    return this.state.mode === 'online' && this.connection?.socket?.readyState === WebSocket.OPEN
  }

  /** Who is asked about the world: the server that plays it. Empty for the one that the page came from. */
  get serverOrigin(): string {
    return this.connection?.httpOrigin ?? ''
  }

  start(state: WorldwrightClientState): void {
    this.#state = state
    this.resetNetcode(state.world)
  }

  /** Hears of every change, and of the present state at once. The result ends it. */
  subscribe(listener: (state: WorldwrightClientState) => void): () => void {
    this.#listeners.add(listener)
    if (this.#state) listener(this.#state)
    return () => this.#listeners.delete(listener)
  }

  emit(): void {
    for (const listener of this.#listeners) listener(this.state)
  }

  patch(changes: Partial<WorldwrightClientState>): void {
    this.patchSilently(changes)
    this.emit()
  }

  /** For what changes with each step. */
  patchSilently(changes: Partial<WorldwrightClientState>): void {
    this.#state = { ...this.state, ...changes }
  }

  notify(text: string, tone: Tone = 'info'): void {
    clearTimeout(this.#toastTimer)
    this.patch({ toast: { id: ++this.#toastSeq, text, tone } })
    this.#toastTimer = setTimeout(() => this.patch({ toast: undefined }), TOAST_MS)
  }

  playCue(cue: string): void {
    this.sound.play({ cue, bus: 'sfx', provenance: 'procedural-synth', gain: 0.4 })
  }

  send(message: WorldClientMessage): void {
    this.connection?.socket?.send(JSON.stringify(message))
  }

  /** Whether a server can be asked. If not, the player hears why nothing happens. */
  hasServer(): boolean {
    if (this.serverOrigin || hasGameServer()) return true
    this.notify("This window has no game server. Open a server's page, or join one by its address.", 'warn')
    return false
  }

  /** Leaves the server. The world stays as it is shown. */
  hangUp(reason = 'switch world'): void {
    this.keepWaitingCopy()
    this.sinceHandedOver = undefined
    const { socket, retry } = this.connection ?? {}
    this.connection = undefined // first: the socket's end is no drop any more
    clearTimeout(retry)
    socket?.close(1000, reason)
  }

  /** Forgets all guesses about a former world. */
  resetNetcode(world: WorldState): void {
    this.authoritativeWorld = world
    this.prediction.reset(world.players.get(this.state.identity.actorId))
    this.remotePlayers.clear()
    this.optimisticPieces.clear()
    this.lastSentYaw = 0
    this.lastStep = { alpha: 1 }
  }

  /** What changes in the state with another world. */
  showing(world: WorldState) {
    const { seed, generatorVersion } = world.manifest
    const targetedPieceId = findNearestPieceId(world, this.state.identity.actorId)
    return { world, terrainDigest: terrainDigest(seed, generatorVersion), targetedPieceId }
  }

  /** For each change of a world that a server holds. This device's copy of it may be a moment behind. */
  keepCopy(snapshot: WorldSnapshot): void {
    if (this.#copy?.snapshot.manifest.worldId === snapshot.manifest.worldId) {
      this.#copy.snapshot = snapshot
      return
    }
    this.keepWaitingCopy()
    this.#copy = { snapshot, timer: setTimeout(() => this.keepWaitingCopy(), COPY_MS) }
  }

  /** The copy doesn't wait any longer. */
  keepWaitingCopy(): void {
    if (this.#copy) void this.keep(this.#copy.snapshot)
  }

  /** Saves a world on this device, and shows it among the others there. Nobody has to wait for it. */
  async keep(snapshot: WorldSnapshot): Promise<void> {
    if (this.#copy?.snapshot.manifest.worldId === snapshot.manifest.worldId) {
      clearTimeout(this.#copy.timer) // an older state
      this.#copy = undefined
    }
    this.showSaved(snapshot)
    try {
      await saveLocalWorld(snapshot)
    } catch (error) {
      reportWorldwrightNonFatal('worldwright/storage', error, 'save-world')
      this.notify('This world could not be saved on your device', 'error')
    }
  }

  /** Among the worlds of this device, as the newest one. */
  showSaved(snapshot: WorldSnapshot): void {
    const { worldId } = snapshot.manifest
    const others = this.state.localWorlds.filter((world) => world.worldId !== worldId)
    this.patch({ localWorlds: [{ worldId, updatedAtMs: Date.now(), snapshot }, ...others] })
  }
}
