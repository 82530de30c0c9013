/*
 * Keeps worlds of the building game in memory and serves them over HTTP and WebSockets on one
 * port, while the game's own functions judge commands and movement. A player is seated by a
 * greeting on a socket; from then on commands go through `carryOut`, which replaces the world's
 * state and sends a snapshot to the open seats. Movement only marks the player, and a timer tells
 * it in batches. HTTP requests run from `serve` to `answer`, which looks in one table for routes
 * of a single world and in another for the rest. Both ways work on the same `worlds` map.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { type WebSocket, WebSocketServer } from 'ws'
import { renderQrSvg } from '../../renderer/worldwright/client/qr-code.ts'
import {
  decodeClientMessage,
  PROTOCOL_VERSION,
  protocolCapabilities,
  type WorldClientMessage,
  type WorldServerMessage,
} from '../../renderer/worldwright/net/protocol.ts'
import { stepPlayer } from '../../renderer/worldwright/sim/world-tick.ts'
import { defaultAccessGate } from '../../renderer/worldwright/world/access-gate.ts'
import { queryAuditLog } from '../../renderer/worldwright/world/commands/audit-log.ts'
import { applyWorldCommand, type WorldCommand } from '../../renderer/worldwright/world/commands.ts'
import { defaultContentPack } from '../../renderer/worldwright/world/content-pack.ts'
import { seatedPlayer } from '../../renderer/worldwright/world/create-world.ts'
import type { WorldState } from '../../renderer/worldwright/world/model.ts'
import { isActorBanned, isWorldManager, roleOfActor } from '../../renderer/worldwright/world/roles.ts'
import { worldSnapshotToState, worldStateToSnapshot } from '../../renderer/worldwright/world/snapshot.ts'

/**
 * A server of the building game, with the rules that the game itself has. It plays all worlds that it is given, and keeps
 * them in memory. Run as a program, `node test/peers/game-server.ts 8080 dist/renderer`, it also hands out the built page.
 */
export interface GameServerOptions {
  /**
   * 0, the default, lets the system choose a free port; the one chosen shows in the `url` of the
   * result.
   */
  readonly port?: number
  /** Holds `worldwright/index.html` and what it loads. */
  readonly pageFolder?: string
}

// biome-ignore lint/suspicious/noExplicitAny: a request of any shape may arrive
type Sent = any

interface Seat {
  readonly socket: WebSocket
  /**
   * Counts how often this actor has been seated anew, from 1. Taking a seat again keeps both this
   * and the token.
   */
  readonly gen: number
  readonly token: string
}

interface World {
  /**
   * Code here assigns a new object for a change instead of writing into this one, so read it again
   * from the world after a command or a sync.
   */
  state: WorldState
  /** By actor. A seat stays when its socket drops, so that it can be taken again. */
  readonly seats: Map<string, Seat>
  /** Commands that have been carried out. A page may send one again when it has missed the answer. */
  readonly applied: Set<string>
  /** By target: who changed it last, and what revision came of it. */
  readonly changes: Map<string, { rev: number; actorId: string; actorName: string; seq?: number }>
  /**
   * The newest comes first.
   */
  readonly backups: { backupId: string; snapshot: object; [field: string]: unknown }[]
  /**
   * Actors that have moved since `tellMoves` last ran. Several inputs of one player within that
   * time make one entry.
   */
  readonly moved: Set<string>
}

/**
 * How far one input frame moves a player on, however much time has really passed between two
 * frames.
 */
const STEP_SECONDS = 1 / 30
const TELL_MOVES_MS = 50

export type GameServerPeer = Awaited<ReturnType<typeof startGameServer>>

export async function startGameServer({ port = 0, pageFolder }: GameServerOptions = {}) {
  const worlds = new Map<string, World>()
  const requests: Sent[] = []
  const greetings: Sent[] = []
  const grants: Sent[] = []
  const events: Sent[] = []
  const joinRequests = new Map<string, Sent>()
  /** Children that wait for a parent, by the id of their request. */
  const waiting = new Map<string, ServerResponse>()
  // Has to be a function: `server` is declared further down and has no port before it listens.
  const address = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  function addWorld(snapshot: unknown, manifest: object = {}): World {
    const state = worldSnapshotToState(snapshot)
    // The world gets a new id and invite code whatever the snapshot says, so adding the same
    // snapshot twice makes two worlds. `manifest` is spread last and can replace these and other
    // facts, such as the name.
    const worldId = `w_${randomBytes(5).toString('hex')}`
    const inviteCode = randomBytes(4).toString('hex').toUpperCase()
    // Nobody has a socket in the new world yet, so players from the snapshot start as not
    // connected.
    const away = new Map(
      [...state.players].map(([actorId, player]) => [actorId, { ...player, connected: false, inReconnectHold: false }]),
    )
    const world: World = {
      state: { ...state, manifest: { ...state.manifest, worldId, inviteCode, ...manifest }, players: away },
      seats: new Map(),
      applied: new Set(),
      changes: new Map(),
      backups: [],
      moved: new Set(),
    }
    worlds.set(worldId, world)
    return world
  }

  const say = (socket: WebSocket, message: WorldServerMessage) => socket.send(JSON.stringify(message))
  const sayToAll = ({ seats }: World, message: WorldServerMessage) => {
    // Seats outlive their sockets, so those that have dropped must be passed over here.
    for (const { socket } of seats.values()) if (socket.readyState === socket.OPEN) say(socket, message)
  }
  const sync = (world: World, more: { audioCue?: string; notice?: string } = {}) =>
    sayToAll(world, { type: 'SnapshotSync', snapshot: worldStateToSnapshot(world.state), ...more })

  function kick(world: World, actorId: string, reason: string): void {
    const seat = world.seats.get(actorId)
    if (!seat) return
    // The seat goes before the socket closes. The `close` handler then finds no seat for it and
    // doesn't hold the player for a return, and the old token can't resume.
    world.seats.delete(actorId)
    say(seat.socket, { type: 'Kicked', reason })
    seat.socket.close()
  }

  /** Judges a command and tells everybody what came of it. */
  function carryOut(world: World, command: WorldCommand) {
    const result = applyWorldCommand(world.state, command)
    // A refused command changes nothing and is told to nobody else; the caller passes the reason
    // on.
    if (!result.ok) return result
    world.state = result.state
    world.applied.add(command.commandId)
    // Comes after the new state is set, since `note` reads the revision from there.
    note(world, command, result.auditEntry?.targetId, result.auditEntry?.seq)
    // Whoever has to leave is removed before the sync, and so doesn't get the new snapshot.
    for (const actorId of result.kickedActors ?? []) kick(world, actorId, 'You have to leave this world.')
    sync(world, { audioCue: result.audioCue, notice: result.auditEntry?.summary })
    return result
  }

  function note({ changes, state }: World, { actorId, actorName }: WorldCommand, target?: string, seq?: number): void {
    // A later change to the same target replaces the earlier one, as `reconcile` compares with the
    // latest only.
    if (target) changes.set(target, { rev: state.manifest.worldRev, actorId, actorName, seq })
  }

  // Sockets

  function seat(world: World, socket: WebSocket, hello: Extract<WorldClientMessage, { type: 'Hello' | 'Resume' }>) {
    const { actorId } = hello
    const held = world.seats.get(actorId)
    // Both the token and the count must match. A `Resume` that doesn't match is seated like a
    // newcomer: with a held count of 2 and a sent count of 1, the answer says `resumed: false` and
    // gives a new token with count 3.
    const resumed = hello.type === 'Resume' && held?.token === hello.resumeToken && held.gen === hello.sessionGen
    const known = world.state.members.get(actorId)
    // A `Resume` brings no name or key along, so they come from the member list, with the actor's
    // id as the last resort for the name.
    const displayName = hello.type === 'Hello' ? hello.displayName : (known?.displayName ?? actorId)
    const pubKey = hello.type === 'Hello' ? hello.pubKey : (known?.pubKey ?? '')
    const role = roleOfActor(world.state, actorId)
    // A ban is looked at first and holds for managers as well; a locked world still lets managers
    // in.
    const refusal =
      (isActorBanned(world.state, actorId, pubKey) && 'You are banned from this world.') ||
      (world.state.manifest.accessState === 'locked' && !isWorldManager(role) && 'World is locked by the owner.')
    if (refusal) {
      say(socket, { type: 'Kicked', reason: refusal })
      return socket.close()
    }

    const { token, gen } = resumed && held ? held : { token: randomUUID(), gen: (held?.gen ?? 0) + 1 }
    world.seats.set(actorId, { socket, token, gen })
    // Somebody who is already a member keeps the entry with its name and joining time, even when
    // the greeting gives another name.
    const member = known ?? { actorId, displayName, pubKey, role, joinedAtMs: Date.now() }
    // The number of the last input is kept only for a resumed seat, where counting goes on. A page
    // that starts anew counts from the beginning: if 500 were kept, its frame 1 would be taken for
    // an old one and ignored.
    const { lastProcessedSeq, ...player } = seatedPlayer(world.state, { actorId, displayName })
    world.state = {
      ...world.state,
      members: new Map(world.state.members).set(actorId, member),
      players: new Map(world.state.players).set(actorId, resumed ? { ...player, lastProcessedSeq } : player),
    }
    // Sent before the sync, so the newcomer learns its seat first and then gets the same snapshot
    // as the others.
    say(socket, {
      type: 'Welcome',
      actorId,
      role,
      resumeToken: token,
      sessionGen: gen,
      resumed,
      snapshot: worldStateToSnapshot(world.state),
      protocolVersion: PROTOCOL_VERSION,
      serverProtocolVersion: PROTOCOL_VERSION,
      capabilities: protocolCapabilities,
    })
    sync(world)
  }

  function hear(world: World, socket: WebSocket, message: WorldClientMessage) {
    if (message.type === 'Hello' || message.type === 'Resume') {
      greetings.push(message)
      return seat(world, socket, message)
    }
    // Who speaks is known by the socket, not by what the message claims. A socket that was never
    // seated, was kicked, or was replaced by a newer one finds no actor, and its messages are
    // dropped.
    const [actorId] = [...world.seats].find(([, seat]) => seat.socket === socket) ?? []
    const player = world.state.players.get(actorId ?? '')
    if (!actorId || !player) return
    if (message.type === 'Ping') {
      say(socket, { type: 'Pong', sentAtMs: message.sentAtMs, serverTimeMs: Date.now() })
    } else if (message.type === 'AuditQuery') {
      say(socket, { type: 'AuditResult', requestId: message.requestId, entries: queryAuditLog(world.state, message) })
    } else if (message.type === 'Input') {
      // A frame that was already counted in, or an older one, is ignored, so sending it again
      // doesn't move the player twice.
      if (message.frame.seq <= (player.lastProcessedSeq ?? 0)) return
      const moved = stepPlayer(world.state, player, message.frame, STEP_SECONDS)
      world.state = { ...world.state, players: new Map(world.state.players).set(actorId, moved) }
      world.moved.add(actorId)
    } else {
      const { command } = message
      // Commands must be in the player's own name, except stream events, which name a viewer: see
      // `POST /stream-chat`.
      const isOwn = command.actorId === actorId || command.kind === 'TriggerStreamEvent'
      const { ok, reason, audioCue, undoCount } = isOwn
        ? carryOut(world, command)
        : { ok: false, reason: 'You are somebody else.', audioCue: undefined, undoCount: undefined }
      // Follows the snapshot that `carryOut` has sent, so by the time a page hears of its success
      // it has been sent the change. Refused commands get a result too.
      say(socket, { type: 'CommandResult', commandId: command.commandId, ok, reason, audioCue, undoCount })
    }
  }

  function tellMoves(): void {
    for (const world of worlds.values()) {
      // Actors whose player is gone by now fall out here, since `flatMap` drops the empty list.
      const players = [...world.moved].flatMap((actorId) => world.state.players.get(actorId) ?? [])
      world.moved.clear()
      // The tick doesn't advance in a world where nobody has moved, and nothing is sent.
      if (players.length === 0) continue
      world.state = { ...world.state, tick: world.state.tick + 1 }
      // Gives, for each player who moved, the last input that the sent position contains.
      const ackedSeqByActor = Object.fromEntries(players.map((one) => [one.actorId, one.lastProcessedSeq ?? 0]))
      sayToAll(world, { type: 'PlayerStates', tick: world.state.tick, players, ackedSeqByActor })
    }
  }

  // Requests

  /** Takes offline edits in, unless somebody else has changed the same thing meanwhile. */
  function reconcile(world: World, { baseRev, commands, strategy }: Sent): object {
    const { worldRev } = world.state.manifest
    const conflicts: object[] = []
    const appliedCommandIds: string[] = []
    // The commands are tried on this state while the world keeps its own. It takes over the result
    // only if there is no conflict at all, so a batch goes in whole or not at all.
    let merged = world.state
    for (const { command } of commands) {
      const { commandId, kind, pieceId, claimId, targetActorId, actorId } = command
      // The first id that a command has names its target; a command without one is about the world
      // itself.
      const targetId = pieceId ?? claimId ?? targetActorId ?? merged.manifest.worldId
      const change = world.changes.get(targetId)
      // `baseRev` is the revision that the edits started from. With 10, a change by somebody else
      // at revision 12 is foreign; one at revision 9 isn't, nor is one at 12 by the same actor.
      const isForeign = change && change.rev > baseRev && change.actorId !== actorId
      // A command that was carried out before isn't applied again. It has no result then, and
      // counts as applied unless its target has a foreign change.
      const result = world.applied.has(commandId) ? undefined : applyWorldCommand(merged, command)
      if (isForeign || result?.ok === false) {
        const reason = result?.reason ?? 'It was changed meanwhile.'
        const other = isForeign && { otherActorId: change.actorId, otherActorName: change.actorName }
        // Judged by the state before this command but after the earlier ones of the batch: a piece
        // that is still there was changed, one that is missing was broken.
        const why = merged.pieces.has(targetId) ? 'piece_mutated' : 'piece_broken'
        conflicts.push({
          commandId,
          commandKind: kind,
          targetId,
          kind: isForeign ? why : 'command_rejected',
          reason,
          ...other,
        })
      } else appliedCommandIds.push(commandId)
      // An edit in conflict goes into `merged` too if the rules allow it. The copy that is sent
      // back therefore shows the world as the page wants it.
      if (result?.ok) merged = result.state
    }
    const copy = worldStateToSnapshot(merged)
    if (conflicts.length > 0) {
      const told = { status: 'conflicts', baseRev, serverRev: worldRev, conflicts, forkedCopySnapshot: copy }
      const serverSnapshot = worldStateToSnapshot(world.state)
      // Unless a fork was asked for, the conflicts and both versions are only reported, and no
      // world is added or changed.
      if (strategy !== 'fork_on_conflict') return { ...told, serverSnapshot }
      const { manifest } = addWorld(copy, { name: `${merged.manifest.name} (copy)` }).state
      // The copy was made before the fork had its id, so the new manifest is put in to make both
      // agree.
      const forkedCopySnapshot = { ...copy, manifest }
      const fork = { forkedWorldId: manifest.worldId, forkedInviteCode: manifest.inviteCode, forkedCopySnapshot }
      return { ...told, serverSnapshot, ...fork }
    }
    // Must come before the notes below: these then record the merged revision for the pieces of
    // the batch, and a later batch with an older `baseRev` sees them as changed.
    world.state = merged
    for (const { command } of commands) {
      world.applied.add(command.commandId)
      note(world, command, command.pieceId)
    }
    sync(world)
    return { status: 'merged', baseRev, serverRev: merged.manifest.worldRev, snapshot: copy, appliedCommandIds }
  }

  const refuse = (status: number, error: string): Reply => [status, { error }]
  // Makes the part that commands have in common, for those that begin with an HTTP request or in
  // `act` instead of on a page's socket.
  const by = ({ actorId, actorName }: Sent) => ({
    commandId: randomUUID(),
    actorId: String(actorId),
    actorName: String(actorName),
    wallTimeMs: Date.now(),
  })
  // Goes past the command rules: it checks no role and notes no change, and `worldRev` stays
  // unless it is among the changes. With `{}` it only sends the snapshot again.
  const changeManifest = (world: World, changes: object) => {
    world.state = { ...world.state, manifest: { ...world.state.manifest, ...changes } }
    sync(world)
    return { ok: true, snapshot: worldStateToSnapshot(world.state) }
  }
  const listing = ({ state, seats }: World) => {
    const { worldId, name: worldName, ownerName: hostName, inviteCode, seed } = state.manifest
    const lanUrl = `${address()}/j/${inviteCode}`
    const wsUrl = `${address().replace('http', 'ws')}/ws/${worldId}`
    const facts = { worldId, worldName, hostName, inviteCode, lanUrl, wsUrl, seed }
    // Counts seats, and so includes players whose socket has dropped and who may come back.
    return { ...facts, playerCount: seats.size, protocolVersion: PROTOCOL_VERSION }
  }

  /** What a page asks of one world. */
  const worldRoutes: Record<string, (world: World, sent: Sent, query: URLSearchParams) => Reply> = {
    'GET ': ({ state }) => [200, { snapshot: worldStateToSnapshot(state) }],
    'POST /reconcile': (world, sent) => [200, reconcile(world, sent)],
    'GET /audit': ({ state }, _, query) => [
      200,
      { entries: queryAuditLog(state, { targetId: query.get('targetId') ?? undefined }) },
    ],
    'POST /join'(world, sent) {
      const { worldId, name: worldName, ownerActorId: hostActorId, ownerName: hostName } = world.state.manifest
      const { actorId: childActorId, displayName: childName, inviteCode, parentContact } = sent
      if (isActorBanned(world.state, childActorId, sent.pubKey)) return refuse(403, 'You are banned from this world.')
      const isAllowed = grants.some((grant) => grant.childActorId === childActorId && !grant.revokedAtMs)
      // Without `childMode`, or with a grant that hasn't been revoked, the seat is given at once.
      // Otherwise the request is kept as pending and answered with 202, until `POST
      // /api/parent/approve` decides on it.
      if (!sent.childMode || isAllowed) return [200, { ok: true, seatTicket: `seat:${worldId}:${childActorId}` }]
      const request = {
        requestId: randomUUID(),
        worldId,
        worldName,
        inviteCode,
        childActorId,
        childName,
        parentContact,
        hostActorId,
        hostName,
        status: 'pending',
        createdAtMs: Date.now(),
      }
      joinRequests.set(request.requestId, request)
      const parentApprovalUrl = `${address()}/parent/${request.requestId}`
      return [202, { requiresParentApproval: true, request, parentApprovalUrl }]
    },
    'GET /backups': ({ backups }) => [200, { backups: backups.map(({ snapshot: _, ...backup }) => backup) }],
    'POST /backups'({ state, backups }, { reason, snapshot = worldStateToSnapshot(state) }) {
      // Taken from the snapshot and not from the world, because a page may send one of its own
      // that differs from the present state.
      const facts = { worldRev: snapshot.manifest.worldRev, pieceCount: snapshot.pieces.length }
      const backup = { backupId: randomUUID(), reason, createdAtMs: Date.now(), ...facts }
      backups.unshift({ ...backup, snapshot })
      return [200, { backup }]
    },
    'POST /restore'(world, { backupId, cloneAsNewWorld }) {
      const backup = world.backups.find((one) => one.backupId === backupId)
      if (!backup) return refuse(404, 'Unknown backup.')
      // A clone becomes a world of its own with a new id, and the present one stays as it is.
      if (cloneAsNewWorld) return [200, { snapshot: worldStateToSnapshot(addWorld(backup.snapshot).state) }]
      // The id and invite code of the present world survive, so its address in `worlds` and its
      // invitations stay valid whatever the backup holds. The present players are kept too, so
      // that those who are connected aren't replaced by the ones saved then.
      const { worldId, inviteCode } = world.state.manifest
      const { players } = world.state
      world.state = { ...worldSnapshotToState(backup.snapshot), players }
      return [200, changeManifest(world, { worldId, inviteCode })]
    },
    'POST /gate/class-code'(world, sent) {
      // The old class code is taken out here in either case. `rotate` then puts a new one in and
      // allows guests; any other action leaves the roster without a code and without guests.
      const { classCode: _, ...gate } = { ...defaultAccessGate, ...world.state.manifest.accessGate }
      const isNew = sent.action === 'rotate'
      const accessGate = { ...gate, mode: 'classroom_roster' as const, allowGuestSeats: isNew }
      const withCode = isNew ? { ...accessGate, classCode: randomBytes(3).toString('hex').toUpperCase() } : accessGate
      const result = carryOut(world, { kind: 'SetAccessGate', ...by(sent), accessGate: withCode })
      return result.ok ? [200, { ok: true }] : refuse(403, result.reason ?? '')
    },
    'POST /stream-chat'(world, { sender, text, source, channel, badge }) {
      // Only the beginning of the text counts: `!drop now` sets off an event, `please !drop` is
      // ordinary chat, which is passed on without being kept in the world.
      const trigger = (['!drop', '!lowgrav', '!night', '!solar'] as const).find((one) => text.startsWith(one))
      const said = { source, channel, sender, badge, text }
      if (!trigger) {
        sayToAll(world, { type: 'StreamChat', message: { id: randomUUID(), ...said, wallTimeMs: Date.now() } })
        return [200, { ok: true }]
      }
      const actor = by({ actorId: `stream:${sender}`, actorName: sender })
      const { ok, reason } = carryOut(world, { kind: 'TriggerStreamEvent', ...actor, ...said, trigger })
      return [ok ? 200 : 409, { ok, reason }]
    },
    'POST /twitch': (_, { channel }) => [200, { channel, connected: Boolean(channel) }],
    'POST /content/assets'(world, sent: Buffer, query) {
      const { customAssets = [] } = world.state.manifest
      const name = query.get('name') ?? ''
      // The body arrives as raw bytes, as it isn't sent as JSON. Its length is noted, and the
      // bytes themselves aren't kept.
      const facts = { sha256: '', sizeBytes: sent.length, audioProvenance: 'mod-unverified', url: `/assets/${name}` }
      const asset = { assetId: randomUUID(), kind: 'glb', name, ...facts }
      return [200, { asset, ...changeManifest(world, { customAssets: [...customAssets, asset] }) }]
    },
    'POST /content/mods'(world, { modPack, modScript }) {
      const { customModPacks = [], modScripts = [] } = world.state.manifest
      if (modPack) {
        // A pack with the same id is replaced and moves to the end, and `modPackId` then names the
        // one just sent.
        const packs = [...customModPacks.filter(({ id }) => id !== modPack.id), modPack]
        return [200, changeManifest(world, { customModPacks: packs, modPackId: modPack.id })]
      }
      return [200, changeManifest(world, { modScripts: [...modScripts, { ...modScript, sha256: '' }] })]
    },
  }

  const routes: Record<string, (sent: Sent, query: URLSearchParams) => Reply> = {
    'GET /api/content-pack': () => [200, { contentPack: defaultContentPack }],
    'POST /api/worlds'({ snapshot }) {
      const { state } = addWorld(snapshot)
      const { worldId, inviteCode } = state.manifest
      return [200, { worldId, inviteCode, snapshot: worldStateToSnapshot(state) }]
    },
    'GET /api/lan/worlds': () => [200, { worlds: [...worlds.values()].map(listing) }],
    'GET /api/lan/info'() {
      const [first] = worlds.values()
      // A `Map` keeps the order of insertion, so this is the oldest world that is still there.
      return first ? [200, listing(first)] : refuse(404, 'No world is played here.')
    },
    'POST /api/lan/host'({ stop, worldId, snapshot }) {
      if (stop) return [200, { ok: worlds.delete(worldId) }]
      const world = listing(addWorld(snapshot))
      return [200, { ...world, qrSvg: renderQrSvg(world.lanUrl) }]
    },
    'POST /api/parent/approve'({ requestId, decision: status, scope }) {
      const request = joinRequests.get(requestId)
      if (!request) return refuse(404, 'Unknown request.')
      const { worldId, worldName, hostActorId, hostName, childActorId, childName } = request
      const resolved = { ...request, status, scope, resolvedAtMs: Date.now() }
      // Replaces the pending request, so a page that asks for it by its id sees the decision even
      // without an event stream.
      joinRequests.set(requestId, resolved)
      const child = { worldId, worldName, hostActorId, hostName, childActorId, childName }
      events.push({ eventId: randomUUID(), ...child, action: status, wallTimeMs: Date.now() })
      waiting.get(requestId)?.write(`event: parent_approval\ndata: ${JSON.stringify({ status, worldId })}\n\n`)
      // Any other decision is recorded in `events` and told to the child, but makes no grant.
      if (status !== 'approved') return [200, { ok: true, request: resolved }]
      const parentContact = request.parentContact ?? ''
      const grant = { grantId: randomUUID(), parentContact, childActorId, scope, worldId, grantedAtMs: Date.now() }
      grants.push(grant)
      return [200, { ok: true, request: resolved, grant }]
    },
    'POST /api/parent/revoke'({ grantId }) {
      const grant = grants.find((one) => one.grantId === grantId)
      if (!grant) return refuse(404, 'Unknown permission.')
      // The grant stays in the list for the audit; the time stamped here is what makes `POST
      // /join` stop counting it.
      grant.revokedAtMs = Date.now()
      return [200, { ok: true }]
    },
    'GET /api/parent/audit': () => [200, { events, grants }],
  }

  function answer(method: string, { pathname, searchParams }: URL, sent: Sent): Reply {
    const [, first = '', id = '', rest = ''] =
      /^\/api\/(worlds|invites|parent\/requests)\/([^/]+)(.*)$/.exec(pathname) ?? []
    if (first === 'invites') {
      const world = [...worlds.values()].find(({ state }) => state.manifest.inviteCode === id)
      return world ? [200, { world: world.state.manifest }] : refuse(404, 'Unknown invite.')
    }
    if (first === 'parent/requests') {
      const request = joinRequests.get(id)
      return request ? [200, { request }] : refuse(404, 'Unknown request.')
    }
    // Paths outside these three groups leave `first` empty and are looked up whole, as in `GET
    // /api/lan/info`.
    if (first !== 'worlds')
      return routes[`${method} ${pathname}`]?.(sent, searchParams) ?? refuse(404, 'Unknown route.')
    const world = worlds.get(decodeURIComponent(id))
    if (!world) return refuse(404, 'Unknown world.')
    // Has an id in the middle of its path, so it can't be a key of the table. It runs no mod: it
    // sends the snapshot anew and returns no notices.
    if (/^\/content\/mods\/.+\/trigger$/.test(rest)) return [200, { ...changeManifest(world, {}), notices: [] }]
    // What follows the world's id is part of the key. `GET /api/worlds/w_1` leaves nothing over,
    // which is why the key for the world itself is `GET ` with a space at its end.
    return worldRoutes[`${method} ${rest}`]?.(world, sent, searchParams) ?? refuse(404, 'Unknown route.')
  }

  async function serve(request: IncomingMessage, response: ServerResponse) {
    const { method = 'GET', headers } = request
    const url = new URL(request.url ?? '/', address())
    response.setHeader('access-control-allow-origin', '*')
    response.setHeader('access-control-allow-headers', 'content-type, x-actor-id')
    if (method === 'OPTIONS') return response.writeHead(204).end()
    if (url.pathname === '/api/events') {
      // Sends the headers at once, so that the page sees the stream open although the first event
      // may be long in coming.
      response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
      // The response isn't ended: `POST /api/parent/approve` writes to it later. A second stream
      // for the same request takes the place of the first.
      return waiting.set(url.searchParams.get('requestId') ?? '', response)
    }
    if (!url.pathname.startsWith('/api/')) return servePage(url.pathname, response)
    const bytes = Buffer.concat(await request.toArray())
    // Only this exact content type is parsed. Everything else reaches the route as a `Buffer`, and
    // so does an empty body.
    const isJson = headers['content-type'] === 'application/json' && bytes.length > 0
    const body = isJson ? JSON.parse(bytes.toString()) : bytes
    // Recorded before the answer is worked out, so requests that are refused show up as well.
    requests.push({ route: `${method} ${url.pathname}`, body })
    const [status, json] = answer(method, url, body)
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(json))
  }

  /** Every address that is no file is the game's page: it reads from it what the player wants. */
  async function servePage(pathname: string, response: ServerResponse) {
    if (!pageFolder) return response.writeHead(404).end()
    const extension = path.extname(pathname)
    // `/j/AB12CD34` has no extension and gets the page, while `/worldwright/main.js` is looked for
    // as a file.
    const file = extension
      ? path.join(pageFolder, path.normalize(pathname))
      : path.join(pageFolder, 'worldwright/index.html')
    // A file that can't be read ends as a 404 here; without the catch it would become a 500 in the
    // server's handler.
    const content = await readFile(file).catch(() => undefined)
    if (!content) return response.writeHead(404).end()
    response.writeHead(200, { 'content-type': contentTypes[extension] ?? 'text/html' }).end(content)
  }

  const server = createServer((request, response) => {
    // Takes what `serve` throws, such as the error for a body that isn't valid JSON, so that the
    // request gets an answer and the server goes on.
    serve(request, response).catch((error) => response.writeHead(500).end(JSON.stringify({ error: String(error) })))
  })
  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket, request) => {
    const [, id = ''] = /^\/ws\/([^/?]+)/.exec(request.url ?? '') ?? []
    const world = worlds.get(decodeURIComponent(id))
    // Codes from 4000 to 4999 are left to applications by the WebSocket protocol.
    if (!world) return socket.close(4404, 'Unknown world')
    socket.on('message', (data) => {
      const message = decodeClientMessage(data.toString())
      if (message) hear(world, socket, message)
    })
    socket.on('close', () => {
      // Looks for the seat that still has this very socket. If the player has come back on a newer
      // one in the meantime, nothing is found, and the late close doesn't mark them as gone.
      const [actorId = '', player] =
        [...world.state.players].find(([id]) => world.seats.get(id)?.socket === socket) ?? []
      if (!player) return
      // The seat itself is left in `seats`, with the token and count that a `Resume` has to match.
      const gone = { ...player, connected: false, inReconnectHold: true }
      world.state = { ...world.state, players: new Map(world.state.players).set(actorId, gone) }
      sync(world)
    })
  })
  const timer = setInterval(tellMoves, TELL_MOVES_MS)
  await once(server.listen(port, '127.0.0.1'), 'listening')
  // Remembered so that `start` after `stop` listens at the same address, even when the system
  // chose the port.
  const used = (server.address() as AddressInfo).port

  const stop = async () => {
    // `closeAllConnections` leaves out connections that have become WebSockets, and `server.close`
    // would wait for them, so they are ended first.
    for (const socket of sockets.clients) socket.terminate()
    server.closeAllConnections()
    await new Promise((done) => server.close(done))
  }
  return {
    url: address(),
    /** What has been asked, `{ route: 'POST /api/worlds', body }`, and what players have said first on a socket. */
    requests: requests as readonly Sent[],
    greetings: greetings as readonly Sent[],
    world: (worldId: string) => worlds.get(worldId)?.state,
    /** Does something in a world as one of its people. */
    act(worldId: string, command: Sent) {
      const world = worlds.get(worldId)
      // The command is spread last, so it can name another actor than the server. The rules still
      // judge it, but the result isn't returned: look at `world` to see whether it worked.
      if (world) carryOut(world, { ...by({ actorId: 'server', actorName: 'Server' }), ...command })
    },
    kick(worldId: string, actorId: string, reason: string) {
      const world = worlds.get(worldId)
      if (world) kick(world, actorId, reason)
    },
    /** Out of reach for a while, with all worlds kept. */
    stop,
    start: () => once(server.listen(used, '127.0.0.1'), 'listening'),
    async close() {
      clearInterval(timer)
      // After a `stop` the server no longer listens, and only the timer is left to end; left
      // running, it would keep the process alive.
      if (server.listening) await stop()
    },
  }
}

type Reply = [status: number, json: object]

const contentTypes: Record<string, string> = {
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
  '.glb': 'model/gltf-binary',
}

// When imported, nothing starts by itself. As a program it takes the port and the page's folder in
// that order, and a relative folder counts from where the program was started.
if (import.meta.main) {
  const [port = '8080', pageFolder = 'dist/renderer'] = process.argv.slice(2)
  const { url } = await startGameServer({ port: Number(port), pageFolder: path.resolve(pageFolder) })
  console.log(`The game is at ${url}`)
}
