/*
 * Puts the whole game behind one object that the page can call. The constructor makes a single
 * session, and the members hand it to functions of the neighbouring modules or act on it
 * themselves; the object keeps no other data. Changes come back to the page through `state` and
 * `subscribe`. `init` is the way in: it opens a world first and then follows the page's address.
 * After that, `stepInput` moves the game on and `getRenderWorld` gives the world to draw, until
 * `hurrySaving` and `dispose` end it.
 */
import { hurrySavingWorlds, onSavedElsewhere } from '../files/world-store.ts'
import { decodedPart } from '../net/join-input.ts'
import type { ParentGrantScope } from '../world/family.ts'
import type { AccessGate, AccessState, ContentPack, WorldRole, WorldSchedule, WorldSnapshot } from '../world/model.ts'
import * as building from './building.ts'
import { simulateDropAndRejoin } from './connection.ts'
import * as content from './custom-content.ts'
import * as family from './family.ts'
import { getRenderWorld, type Steering, stepInput } from './frames.ts'
import { leaveInvite, loadInviteCode, submitGuestJoin } from './invites.ts'
import * as lan from './lan.ts'
import * as managing from './managing.ts'
import * as panels from './panels.ts'
import { type GameSound, WorldwrightSession } from './session.ts'
import { resolveOutageConflict, shareWorldToCloud } from './sharing.ts'
import * as sound from './sound-controls.ts'
import type { Panel, RendererStatus, Tone, WorldwrightClientState } from './state.ts'
import { connectTwitch, sendDemoStreamChat } from './stream-chat.ts'
import * as worlds from './worlds.ts'

/**
 * All that the page can do with the game. It only gathers the functions around the session; failures end in notices, and
 * nothing but `init` is ever rejected.
 */
export class WorldwrightClientController {
  /**
   * Set once and never exchanged. Going to another server changes the connection inside the
   * session, not the session, so subscribers needn't sign up again.
   */
  readonly #session: WorldwrightSession

  constructor(gameSound: GameSound) {
    this.#session = new WorldwrightSession(gameSound)
  }

  get state(): WorldwrightClientState {
    return this.#session.state
  }

  /** Pieces that the server hasn't confirmed yet. */
  get pendingPieceIds(): ReadonlySet<string> {
    // `dispatchCommand` feeds this tracker with place and break commands, and only while
    // connected. Without a connection it turns to `applyAlone` before it gets that far.
    return this.#session.optimisticPieces.getPendingPieceIds()
  }

  /** Opens a world, and then what the page's address asks for. */
  async init(rendererStatus: RendererStatus, contentPack?: ContentPack | Promise<ContentPack>): Promise<void> {
    const { pathname, searchParams } = new URL(location.href)
    const wanted = searchParams.get('world') ?? undefined
    // Awaited, because the title below is taken from the content pack in the state. If this
    // rejects, `init` rejects with it and the rest of the address isn't followed.
    await worlds.startWithWorld(this.#session, rendererStatus, contentPack, wanted)
    document.title = this.state.contentPack.brandTitle

    // `/parent/r1` yields r1; `/parent/r1/more` has a further slash and doesn't match.
    const requestId = decodedPart(/^\/parent\/([^/]+)$/.exec(pathname)?.[1])
    // Without a match `exec` gives null, and the empty array leaves `invited` undefined.
    // `/j/AB-12` gives AB-12.
    const [, invited] = /^\/j\/([\w-]+)$/.exec(pathname) ?? []
    // The path wins over the query. `||` passes over an empty `join`, so `?join=&invite=K7` gives
    // K7, where `??` would have kept the empty text.
    const code = invited ?? (searchParams.get('join') || searchParams.get('invite'))
    // A parent's request goes before an invite code. Neither is awaited: `init` is done while they
    // still load, and they report through the session.
    if (requestId) void family.loadParentApprovalPage(this.#session, requestId)
    else if (code) void loadInviteCode(this.#session, code)
    // Left out for a parent's request and for a `/j/` link. A code from the query, as in
    // `?join=K7`, doesn't stop the search.
    if (!requestId && !invited) void lan.refreshLanWorlds(this.#session)
  }

  /** For a page of its own: others of this browser may show the same world. */
  followOtherPages(): void {
    onSavedElsewhere((worldId) => void worlds.catchUp(this.#session, worldId))
  }

  subscribe(listener: (state: WorldwrightClientState) => void): () => void {
    return this.#session.subscribe(listener)
  }

  notify(text: string, tone?: Tone): void {
    this.#session.notify(text, tone)
  }

  /** Numbers that change with each picture don't redraw the screen. */
  updateRendererStatus(status: RendererStatus): void {
    const { backend, botGlbLoaded, botTriangles } = this.state.rendererStatus
    // Only these three fields count. If something else in the status is new, the state keeps the
    // former object, so its other numbers may be old. Once `botTriangles` goes from 0 to 900, the
    // whole new status is put in.
    const isSame =
      backend === status.backend && botGlbLoaded === status.botGlbLoaded && botTriangles === status.botTriangles
    if (!isSame) this.#session.patch({ rendererStatus: status })
  }

  setDragActive(dragActive: boolean): void {
    // Repeats are dropped, so this can be called at every move of a drag and still patches only
    // when the value turns.
    if (dragActive !== this.state.dragActive) this.#session.patch({ dragActive })
  }

  dismissKicked(): void {
    this.#session.patch({ kickedReason: undefined, lockBanner: undefined })
  }

  /** The page is about to close: nothing waits any longer. */
  hurrySaving(): void {
    // The session comes before the store: a copy that it hands over now is still there to be
    // hurried.
    this.#session.keepWaitingCopy()
    hurrySavingWorlds()
  }

  /** The game is over for this page. */
  dispose(): void {
    // The stream that waits for a parent's answer is no part of the world's connection, so it is
    // closed separately. An EventSource connects again by itself and would otherwise go on. There
    // is none unless a child is waiting.
    this.#session.approvals?.close()
    this.#session.hangUp('session_disposed')
  }

  // Frames

  stepInput(seconds: number, steering: Steering): void {
    // Without `this.`, the name means the imported function, not this method. The clock cuts
    // `seconds` into ticks, so one call may run several steps or none.
    stepInput(this.#session, seconds, steering)
  }

  getRenderWorld(seconds: number, nowMs?: number) {
    // More than a reading: each call lets the correction of one's own place fade by `seconds`, so
    // a second call for the same picture would fade it twice. `nowMs` is on the scale of
    // `performance.now()`, which stands in when it is left out.
    return getRenderWorld(this.#session, seconds, nowMs)
  }

  // Worlds on this device

  createOfflineWorld = (name: string, seed: string, templateId?: string) =>
    worlds.createOfflineWorld(this.#session, name, seed, templateId)
  /**
   * The members from here on are arrow functions in fields. They keep their `this` when handed
   * over bare, for instance as a click handler. They read the session only when called, so it
   * doesn't matter that fields are set up before the constructor's body runs.
   */
  openLocalWorld = (worldId: string) => worlds.openLocalWorld(this.#session, worldId)
  importZipFile = (file: Blob) => worlds.importZipFile(this.#session, file)
  downloadCurrentWorldZip = () => worlds.downloadCurrentWorldZip(this.#session)

  // Building

  selectSlot = (slot: number) => building.selectSlot(this.#session, slot)
  placeSelectedPiece = (yaw: number) => building.placeSelectedPiece(this.#session, yaw)
  breakTargetedPiece = () => building.breakTargetedPiece(this.#session)
  openNearestChest = () => building.openNearestChest(this.#session)
  chestPut = (pieceId: string, itemId: string, itemName: string, qty?: number) =>
    building.chestPut(this.#session, pieceId, itemId, itemName, qty)
  chestTake = (pieceId: string, itemId: string, qty?: number) => building.chestTake(this.#session, pieceId, itemId, qty)
  chestToggleLock = (pieceId: string, locked: boolean) => building.chestToggleLock(this.#session, pieceId, locked)

  // Running a world

  setMemberRole = (actorId: string, role: WorldRole) => managing.setMemberRole(this.#session, actorId, role)
  banAndUndoActor = (actorId: string, minutes?: number) => managing.banAndUndoActor(this.#session, actorId, minutes)
  createProtectedClaimAroundMe = (label: string) => managing.createProtectedClaimAroundMe(this.#session, label)
  setAccessState = (accessState: AccessState) => managing.setAccessState(this.#session, accessState)
  toggleWorldLock = () => managing.toggleWorldLock(this.#session)
  setWorldSchedule = (schedule: WorldSchedule, activate?: boolean) =>
    managing.setWorldSchedule(this.#session, schedule, activate)
  getScheduleEvaluation = (nowMs?: number) => managing.getScheduleEvaluation(this.#session, nowMs)
  setAccessGate = (gate: AccessGate) => managing.setAccessGate(this.#session, gate)
  getActiveMod = () => managing.getActiveMod(this.#session)
  selectModPack = (modPackId: string) => managing.selectModPack(this.#session, modPackId)
  toggleModPack = () => managing.toggleModPack(this.#session)
  toggleTriggersPaused = () => managing.toggleTriggersPaused(this.#session)
  rotateClassJoinCode = () => managing.rotateClassJoinCode(this.#session)
  endClassroomSession = () => managing.endClassroomSession(this.#session)
  sendDemoStreamChat = (sender: string, text: string) => sendDemoStreamChat(this.#session, sender, text)
  connectTwitch = (channel: string) => connectTwitch(this.#session, channel)

  // Drawers, history and backups

  setPanel = (panel: Panel) => panels.setPanel(this.#session, panel)
  inspectTarget = (pieceId?: string) => panels.inspectTarget(this.#session, pieceId)
  refreshBackups = () => panels.refreshBackups(this.#session)
  createManualBackup = () => panels.createManualBackup(this.#session)
  restoreBackup = (backupId: string, asCopy?: boolean) => panels.restoreBackup(this.#session, backupId, asCopy)

  // Playing together

  shareWorldToCloud = () => shareWorldToCloud(this.#session)
  resolveOutageConflict = (choice: 'use_server' | 'fork_copy') => resolveOutageConflict(this.#session, choice)
  /**
   * Closes the socket but leaves the connection in place, so its end counts as a real loss: the
   * mode becomes 'reconnecting', and a new socket is tried after 1200 ms. Without a socket nothing
   * happens.
   */
  simulateDropAndRejoin = () => simulateDropAndRejoin(this.#session)
  loadInviteCode = (code: string) => loadInviteCode(this.#session, code)
  leaveInvite = () => leaveInvite(this.#session)
  submitGuestJoin = (name: string, isChild: boolean, parentContact?: string, classCode?: string) =>
    submitGuestJoin(this.#session, name, isChild, parentContact, classCode)
  /**
   * Needs the request that `loadParentApprovalPage` has put into the state; without it nothing is
   * sent. A missing `scope` becomes 'one_time_world'.
   */
  submitParentDecision = (decision: 'approved' | 'denied', scope?: ParentGrantScope) =>
    family.submitParentDecision(this.#session, decision, scope)
  revokeParentGrant = (grantId: string) => family.revokeParentGrant(this.#session, grantId)
  refreshFamilyPermissions = (childActorId?: string) => family.refreshFamilyPermissions(this.#session, childActorId)
  refreshLanWorlds = () => lan.refreshLanWorlds(this.#session)
  hostWorldOnLan = () => lan.hostWorldOnLan(this.#session)
  joinLanWorld = (target: lan.LanTarget) => lan.joinLanWorld(this.#session, target)
  joinLanOrInvite = (typed: string) => lan.joinLanOrInvite(this.#session, typed)
  promoteLanToCloud = () => lan.promoteLanToCloud(this.#session)

  // Content of one's own, and sound

  uploadCustomAsset = (file: File) => content.uploadCustomAsset(this.#session, file)
  uploadCustomModPack = (name: string, gravity: number) => content.uploadCustomModPack(this.#session, name, gravity)
  uploadModScript = (name: string, source: string) => content.uploadModScript(this.#session, name, source)
  runModChatTrigger = (modId: string) => content.runModChatTrigger(this.#session, modId)
  /**
   * Changes only what this page shows. Nothing is sent to the server.
   */
  applyCustomContentSnapshot = (snapshot: WorldSnapshot, notice?: string) =>
    content.applyCustomContentSnapshot(this.#session, snapshot, notice)
  toggleMusic = () => sound.toggleMusic(this.#session)
  toggleStreamerSafeMode = () => sound.toggleStreamerSafeMode(this.#session)
  testUnverifiedModAudio = () => sound.testUnverifiedModAudio(this.#session)
}
