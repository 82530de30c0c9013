/*
 * Gives commands to applyWorldCommand and compares the states, reasons, cues and audit entries
 * that come back. One world with five members of different roles is built at load, and the tests
 * start from it; this works because a command answers with a new state instead of changing the one
 * it was given. Longer stories pass the state of one result on to the next command by hand. The
 * helpers fill in what commands have in common, so a test names just the actor and the fields it
 * is about. Time comes from wallTimeMs alone, so nothing here waits or fakes a clock.
 */
import { describe, expect, it } from 'vitest'
import { queryAuditLog } from './commands/audit-log.ts'
import { applyWorldCommand, type CommandResult } from './commands.ts'
import { createWorldState, seatedPlayer } from './create-world.ts'
import type { WorldState } from './model.ts'

/** Ada owns the world, Cleo helps her, Max moderates, Bob builds and Vic only looks. */
const people = { ada: 'owner', cleo: 'co_owner', max: 'moderator', bob: 'builder', vic: 'visitor' } as const
/**
 * The role table doubles as the list of allowed actor ids, so a misspelt name in a test fails to
 * compile.
 */
type Person = keyof typeof people

/**
 * The moment at which a command is given unless a test passes another. Waiting times and undo
 * windows below are counted from it.
 */
const now = 1_800_000_000_000
const empty = createWorldState({
  worldId: 'w',
  name: 'Test',
  seed: 'MARS-42',
  ownerActorId: 'ada',
  ownerName: 'ada',
  inviteCode: 'CODE',
})
/**
 * The actor id serves as display name too, which is why reasons and summaries below read "bob" or
 * "ada".
 */
const members = new Map(
  Object.entries(people).map(([actorId, role]) => [
    actorId,
    { actorId, displayName: actorId, pubKey: `pub:${actorId}`, role, joinedAtMs: 0 },
  ]),
)
/**
 * The players are seated against a state that already holds the members, not against the empty
 * one, so their roles can be looked up there.
 */
const world: WorldState = {
  ...empty,
  members,
  players: new Map(
    Object.keys(people).map((actorId) => [
      actorId,
      seatedPlayer({ ...empty, members }, { actorId, displayName: actorId }),
    ]),
  ),
}

/**
 * Eve is accepted as an actor without being in the world: she stands for somebody with no member
 * record and no player. Since commandId is 'c' throughout, ids derived from it can be foretold,
 * such as 'drop-c' further down.
 */
const give = (state: WorldState, actorId: Person | 'eve', kind: string, fields: object, wallTimeMs = now) =>
  applyWorldCommand(state, { kind, commandId: 'c', actorId, actorName: actorId, wallTimeMs, ...fields })
/**
 * There is no y by default, so the height comes from the terrain. Whatever is in more wins over
 * the defaults, the kind and the position included.
 */
const place = (state: WorldState, actorId: Person | 'eve', pieceId: string, more: object = {}) =>
  give(state, actorId, 'PlacePiece', { pieceId, pieceKind: 'hab_wall', x: 1, z: 2, ...more })
/**
 * The three parts of a refusal that a player notices. A refusal without a cue shows undefined in
 * the last place.
 */
const said = ({ ok, reason, audioCue }: CommandResult) => [ok, reason, audioCue]
/**
 * Sets manifest fields directly, without a command, so neither worldRev nor the audit log moves.
 */
const withManifest = (more: Partial<WorldState['manifest']>, state = world) => ({
  ...state,
  manifest: { ...state.manifest, ...more },
})

describe('building', () => {
  it('places pieces on the ground, or as high as is asked', () => {
    // Both coordinates lie halfway between two hundredths and go up, not away from zero: 0.125
    // becomes 0.13 and -0.125 becomes -0.12. Eve has no member record, yet may build.
    const { state, auditEntry, audioCue } = place(world, 'eve', 'p', { x: 0.125, z: -0.125 })
    expect(state.pieces.get('p')).toMatchObject({ x: 0.13, y: 0, z: -0.12, rotY: 0, ownerName: 'eve' })
    expect(auditEntry).toMatchObject({ seq: 1, summary: 'eve placed hab_wall', beforeJson: 'null' })
    // Both counters stood at 1 before, so one placed piece moves each of them by exactly one.
    expect([state.manifest.worldRev, state.nextAuditSeq, audioCue]).toEqual([2, 2, 'place'])
    // A height of 0 that was asked for must survive as it is. A check for a falsy y would put the
    // terrain's height there instead.
    expect(place(world, 'bob', 'p', { x: 25, z: 25, y: 0 }).state.pieces.get('p')?.y).toBe(0)
    expect(said(place(world, 'vic', 'p'))).toEqual([false, 'Visitors cannot build in this world.', 'protected_buzz'])
    // An unknown kind of piece fails while the command is decoded, so it throws instead of giving
    // a refusal.
    expect(() => place(world, 'bob', 'p', { pieceKind: 'castle' })).toThrow()
  })

  it('protects pieces from all but their owner and the managers', () => {
    const built = place(world, 'bob', 'p', { pieceKind: 'chest' }).state
    // Starts from the same built state unless told otherwise, so one break does not affect the
    // next expectation.
    const breaks = (actorId: Person, state = built) => give(state, actorId, 'BreakPiece', { pieceId: 'p' })
    // A moderator is no manager: where building is concerned, max has no more rights than any
    // builder.
    expect(said(breaks('max'))).toEqual([false, 'Protected by bob', 'protected_buzz'])
    // The chest has to go together with its piece, or its items would stay behind without a place.
    expect(breaks('cleo').state).toMatchObject({ pieces: new Map(), chests: new Map() })
    // Without automatic ownership even a visitor may break what bob built, because breaking asks
    // for no role, unlike placing.
    expect(breaks('vic', withManifest({ autoOwnership: false }, built)).ok).toBe(true)
    // Nor can they be replaced by a piece with the same id.
    expect(said(place(built, 'max', 'p'))).toEqual([false, 'Protected by bob', 'protected_buzz'])
    expect(place(built, 'bob', 'p').state.pieces.get('p')?.kind).toBe('hab_wall')
  })

  it('keeps protected zones free, up to their bounds', () => {
    // The corners are deliberately the wrong way round, the larger value first, to show that their
    // order does not matter.
    const corners = { x0: 5, y0: 20, z0: 5, x1: -5, y1: -10, z1: -5 }
    const acts = { noBreak: true, noPlace: true, noChestLoot: true, allowedActors: ['max'] }
    const claim = { claimId: 'z', label: 'Zone', ...corners, ...acts }
    expect(said(give(world, 'bob', 'CreateClaim', claim))[0]).toBe(false)
    const { state } = give(world, 'cleo', 'CreateClaim', claim)
    // A new zone changes no piece, and worldRev stays where it was.
    expect(state.manifest.worldRev).toBe(1)
    // The corner itself, x 5 and z 5, still belongs to the zone.
    expect(said(place(state, 'bob', 'p', { x: 5, z: 5 }))).toEqual([
      false,
      'Protected zone "Zone" by cleo',
      'protected_buzz',
    ])
    // Three ways past the zone: a hundredth outside its edge, a name on its list of allowed
    // actors, and being a manager.
    expect([
      place(state, 'bob', 'p', { x: 5.01 }).ok,
      place(state, 'max', 'p').ok,
      place(state, 'ada', 'p').ok,
    ]).toEqual([true, true, true])
  })
})

it('moves items between chests and people', () => {
  // Unlocked on purpose, so that vic, who is neither owner nor manager, can take from it later.
  const chest = { pieceKind: 'chest', lockedChest: false }
  const built = place(world, 'bob', 'c', chest).state
  const put = (state: WorldState, qty: number) =>
    give(state, 'ada', 'ChestPut', { pieceId: 'c', itemId: 'power_core', itemName: 'Power Core', qty })
  const take = (state: WorldState, actorId: Person, qty: number) =>
    give(state, actorId, 'ChestTake', { pieceId: 'c', itemId: 'power_core', qty })

  // A quantity of 0 is turned down before the stock is looked at. The second command has a proper
  // quantity but meets an empty chest.
  expect([put(built, 0).reason, take(built, 'bob', 1).reason]).toEqual([
    'Quantity must be positive.',
    'Not enough items in chest.',
  ])
  const filled = put({ ...built, players: built.players }, 2)
  expect(filled.auditEntry?.summary).toBe("ada stored 2× Power Core in bob's Chest")
  // Of the 2 stored cores one stays and one goes to vic. ChestTake carries no item name, so the
  // name in his inventory must come from the stack in the chest.
  const taken = take(filled.state, 'vic', 1).state
  expect(taken.chests.get('c')?.items).toEqual([{ itemId: 'power_core', name: 'Power Core', qty: 1 }])
  expect(taken.players.get('vic')?.inventory).toEqual([{ itemId: 'power_core', name: 'Power Core', qty: 1 }])

  // Bob may lock it as its owner. After that vic is refused, while cleo still gets in as a
  // manager.
  const locked = give(taken, 'bob', 'ChestToggleLock', { pieceId: 'c', locked: true }).state
  expect([take(locked, 'vic', 1).reason, take(locked, 'cleo', 1).ok]).toEqual(['Protected by bob', true])
  // With no lockedChest given, the lock follows the manifest's autoOwnership, which is on in this
  // world.
  expect(place(world, 'bob', 'd', { pieceKind: 'chest' }).state.chests.get('d')?.locked).toBe(true)
})

describe('access', () => {
  it('turns people away who are banned, locked out or early', () => {
    // Cleo is a co-owner, so this also shows that a ban outweighs a manager's rights.
    const banned = give(world, 'ada', 'BanActor', { targetActorId: 'cleo', reason: 'x' }).state
    expect(place(banned, 'cleo', 'p').reason).toBe('You are banned from this world.')

    // Locking sends away everybody below the managers, though the command does not ask for it: ada
    // and cleo keep their seats, the other three lose theirs.
    const locked = give(world, 'cleo', 'SetAccessState', { accessState: 'locked' })
    expect(locked.kickedActors).toEqual(['max', 'bob', 'vic'])
    expect(locked.state.players.get('bob')?.connected).toBe(false)
    expect([place(locked.state, 'bob', 'p').reason, place(locked.state, 'cleo', 'p').ok]).toEqual([
      'World is locked by the owner.',
      true,
    ])

    // Minutes count from midnight, so 600 to 660 is 10:00 to 11:00, and day 1 is Monday.
    const schedule = { timezone: 'UTC', windows: [{ dayOfWeek: 1, startMinute: 600, endMinute: 660 }] }
    const { state } = give(world, 'ada', 'SetWorldSchedule', { schedule, activateScheduledAccess: true })
    const placedAt = (time: string) =>
      give(state, 'bob', 'PlacePiece', { pieceId: 'p', pieceKind: 'beacon', x: 0, z: 0 }, Date.parse(time))
    // 4 January 2027 is a Monday, and 10:30 is minute 630, inside the window. Minute 660 is
    // already outside, as the end does not count, so the next opening is a week later.
    expect(placedAt('2027-01-04T10:30Z').ok).toBe(true)
    expect(placedAt('2027-01-04T11:00Z').reason).toBe(
      'World is closed outside scheduled hours. Next open: Mon 10:00 (2027-01-11T10:00:00.000Z).',
    )
  })

  it('lets a gate decide who may stay', () => {
    const gate = { mode: 'allowlist', allowedHandles: ['@Bob'], allowGuestSeats: false, revokedActorIds: ['cleo'] }
    const listed = give(world, 'ada', 'SetAccessGate', { accessGate: gate })
    expect([listed.kickedActors, listed.audioCue]).toEqual([['max', 'vic'], 'lock_alarm'])
    // An open gate lets everybody stay except those who are revoked, so bob alone has to go.
    const open = { ...gate, mode: 'open', revokedActorIds: ['bob'] }
    expect(give(world, 'ada', 'SetAccessGate', { accessGate: open }).kickedActors).toEqual(['bob'])
  })

  it('keeps a history of 500 lines with new hours only', () => {
    const line = place(world, 'bob', 'p').auditEntry!
    // One entry repeated 800 times is enough, since just the length of the log matters here.
    const long = { ...world, auditLog: Array.from({ length: 800 }, () => line) }
    const schedule = { timezone: 'UTC', windows: [] }
    expect(give(long, 'ada', 'SetWorldSchedule', { schedule }).state.auditLog).toHaveLength(500)
    // Placing a piece shortens nothing: 800 entries become 801. A query without a limit gives 50
    // of them.
    expect(place(long, 'bob', 'q').state.auditLog).toHaveLength(801)
    expect(queryAuditLog(long, { targetId: 'p' })).toHaveLength(50)
  })
})

it('bans somebody and takes back what they did', () => {
  let state = place(world, 'ada', 'hers', { pieceKind: 'chest', lockedChest: false }).state
  const item = { pieceId: 'hers', itemId: 'ore', itemName: 'Ore' }
  state = give(state, 'ada', 'ChestPut', { ...item, qty: 5 }).state
  // Ownership is switched off so that bob can break ada's chest at all. The state kept as before
  // is what the rollback has to bring back.
  state = withManifest({ autoOwnership: false }, state)
  const before = state
  state = place(state, 'bob', 'old', {}).state
  // Moves the placing of 'old' to one millisecond before the window of 600,000 ms begins, so that
  // the rollback must leave it alone.
  state = { ...state, auditLog: state.auditLog.with(-1, { ...state.auditLog.at(-1)!, wallTimeMs: now - 600_001 }) }
  state = place(state, 'bob', 'new').state
  state = give(state, 'bob', 'ChestTake', { ...item, qty: 3 }).state
  state = give(state, 'bob', 'BreakPiece', { pieceId: 'hers' }).state

  // A moderator may ban and undo in one go, as below, but may not roll back on its own.
  expect(give(state, 'max', 'UndoActorActions', { targetActorId: 'bob', windowMs: 1 }).ok).toBe(false)
  expect(give(state, 'max', 'BanActor', { targetActorId: 'ada', reason: '' }).reason).toBe(
    'Cannot ban the World Owner.',
  )
  const ban = { targetActorId: 'bob', reason: 'Broke things', undoWindowMs: 600_000 }
  const result = give(state, 'max', 'BanActor', ban)
  // The three are placing 'new', taking the ore and breaking the chest. Placing 'old' is too long
  // ago.
  expect([result.undoCount, result.auditEntry?.summary]).toEqual([3, 'max banned bob and undid 3 actions'])
  expect([...result.state.pieces.keys()].sort()).toEqual(['hers', 'old'])
  // The chest was broken with 2 ore left in it. Undoing the break and then the taking brings it
  // back to 5, and bob's 3 are gone from his inventory.
  expect(result.state.chests).toEqual(before.chests)
  expect(result.state.players.get('bob')).toMatchObject({ connected: false, inventory: [] })
  // What has been undone once is not undone again, so a second rollback over the same time finds
  // nothing.
  expect(give(result.state, 'ada', 'UndoActorActions', { targetActorId: 'bob', windowMs: 600_000 }).undoCount).toBe(0)
})

it('lets managers give roles, but not their own world away', () => {
  const role = (by: Person, targetActorId: string, role: string) => give(world, by, 'SetRole', { targetActorId, role })
  expect(role('cleo', 'bob', 'moderator').state.players.get('bob')?.role).toBe('moderator')
  // Three different reasons: max is no manager, ada's own role is fixed, and eve is no member.
  expect([
    role('max', 'bob', 'visitor').ok,
    role('cleo', 'ada', 'visitor').ok,
    role('ada', 'eve', 'visitor').reason,
  ]).toEqual([false, false, 'Member not found.'])
  expect(said(role('ada', 'bob', 'owner'))).toEqual([false, 'Cannot promote another member to Owner.', undefined])
})

it('gives everybody the items of a new mod pack once', () => {
  const { state } = give(world, 'ada', 'SetModPack', { modPackId: 'low-grav-mars' })
  const again = give(state, 'ada', 'SetModPack', { modPackId: 'low-grav-mars' }).state
  // The first change hands out stacks of 1 and 2. Choosing the same pack again must not add to
  // them.
  expect(again.players.get('bob')?.inventory.map(({ qty }) => qty)).toEqual([1, 2])
  // An unknown pack is no refusal: the world falls back to the default one.
  expect(give(state, 'ada', 'SetModPack', { modPackId: 'unknown' }).state.manifest.modPackId).toBe('vanilla-mars')
})

it("lets a stream's chat change even a locked world, but not all the time", () => {
  // Eve, who is no member, passes the message on. The sender is the viewer whose waiting time
  // counts, and later is in milliseconds after now.
  const trigger = (state: WorldState, trigger: string, sender: string, later = 0) => {
    const event = { source: 'twitch', channel: 'ada', sender, text: trigger, trigger }
    return give(state, 'eve', 'TriggerStreamEvent', event, now + later)
  }
  const locked = withManifest({ accessState: 'locked' })
  const { state, auditEntry } = trigger(locked, '!drop', 'Viewer')
  // The new piece takes its id from the command's id and belongs to the world's owner, not to the
  // viewer or to eve.
  expect(state.pieces.get('drop-c')).toMatchObject({ x: 3.5, y: 0, z: 0, ownerActorId: 'ada', colorHex: '#38e8ff' })
  expect(state.chests.get('drop-c')?.items).toHaveLength(2)
  expect(auditEntry).toMatchObject({ actorId: 'stream:Viewer', summary: 'Viewer dropped a Supply Crate at (3.5, 0)' })
  expect(state.streamChat).toHaveLength(1)

  // There are two waiting times. One holds the trigger back for everybody, the other holds a
  // viewer back for every trigger and ends at exactly 8000 ms. Writing the name in capitals does
  // not get round it.
  expect(trigger(state, '!drop', 'Other', 3999).reason).toBe('Cooldown active for !drop')
  expect(trigger(state, '!night', 'VIEWER', 7999).reason).toBe('User cooldown active for VIEWER')
  expect(trigger(state, '!night', 'VIEWER', 8000).state.manifest.nightMode).toBe(true)
  // Another viewer with another trigger need not wait at all, even in the same millisecond as the
  // crate.
  expect(trigger(state, '!lowgrav', 'Other').state.manifest.modPackId).toBe('low-grav-mars')
  expect(trigger(state, '!solar', 'Other').state.pieces.get('stream-solar-c')).toMatchObject({ x: -4, z: -7 })
  const paused = give(state, 'ada', 'SetTriggersPaused', { paused: true }).state
  expect(trigger(paused, '!night', 'Other').reason).toBe('Stream triggers are currently paused (Panic Pause).')
})
