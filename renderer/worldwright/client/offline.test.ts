/*
 * Plays whole sessions on a page that has no game server, and checks what the player would see:
 * pieces, notices and the worlds kept. Each test calls openPage before startPlaying, because the
 * page brings the storage that the game starts from; handing that storage to a second openPage
 * stands for a restart. Time passes only as far as stepInput is told, so walks and jumps come out
 * the same on each run.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { buildWorldArchive } from '../files/world-archive.ts'
import { worldStateToSnapshot } from '../world/snapshot.ts'
import { openPage, startPlaying } from './playing.fixture.ts'

// Vitest runs a function that beforeEach returns as a clean-up, and a spy is a function. The void
// keeps it from being returned.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))
afterEach(() => {
  // Vitest undoes stubbed globals and spies separately, so it takes both calls.
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const builtPage = 'https://app.vantrel.localhost/worldwright/index.html'
/**
 * The input of a player who does nothing. Tests spread it and name only what differs.
 */
const still = { moveX: 0, moveZ: 0, jump: false, yaw: 0, pitch: 0 }

it('builds in the first world, and finds it again at the next start', async () => {
  const kept = openPage(builtPage)
  const { game, cues, notices } = await startPlaying()
  const { manifest } = game.state.world
  expect(manifest).toMatchObject({ name: 'Mars-42 Outpost', inviteCode: 'MESAQ58', remixedFrom: 'mars-42-frontier' })

  game.selectSlot(9)
  game.placeSelectedPiece(0)
  // A Map keeps the order of insertion, so the last piece is the newest.
  expect([...game.state.world.pieces.values()].at(-1)).toMatchObject({ kind: 'battery_pedestal', x: 0, z: 0.5 })
  expect([cues, notices.at(-1)]).toEqual([['place'], 'Explorer placed battery_pedestal'])
  game.stepInput(0.5, { ...still, moveX: 1 })
  // The world is saved some time after the change, so the test waits for the storage before it
  // starts again.
  await vi.waitFor(() => expect(kept[`ww:worlds:${manifest.worldId}`]).toContain('battery_pedestal'))

  openPage(builtPage, kept)
  const next = await startPlaying()
  expect(next.game.state.world.manifest.worldId).toBe(manifest.worldId)
  // The two pieces that the world begins with, and the pedestal.
  expect(next.game.state.world.pieces.size).toBe(3)
  await vi.waitFor(() => expect(next.game.state.localWorlds).toHaveLength(1))
})

it('says why something does not work', async () => {
  openPage(builtPage)
  const { game, notices, me } = await startPlaying()
  game.stepInput(0.25, { ...still, yaw: 2, moveZ: -1 }) // away from everything
  // Ten steps of 0.25 make 2.5 seconds of walking, after which no piece is targeted and the player
  // stands on the ground.
  for (let step = 0; step < 10; step++) game.stepInput(0.25, { ...still, moveX: 1, moveZ: 1 })
  expect([game.state.targetedPieceId, me()?.grounded]).toEqual([undefined, true])
  game.breakTargetedPiece()
  expect(notices.at(-1)).toBe('Walk near a block or chest to break it')
  // Opening a chest doesn't depend on the targeted piece: it works from the very spot where
  // breaking has just failed.
  game.openNearestChest()
  expect(game.state).toMatchObject({ openPanel: 'chest', activeChestId: 'm42-chest-public' })
  game.chestTake('m42-chest-public', 'mars_ore', 99)
  expect(notices.at(-1)).toBe('Not enough items in chest.')

  // Nobody waits for a server that never comes.
  await game.shareWorldToCloud()
  expect([game.state.mode, notices.at(-1)]).toEqual([
    'offline',
    "This window has no game server. Open a server's page, or join one by its address.",
  ])
  // The code of this page's own world. It is read as an invite code and so gets as far as asking
  // the server.
  await game.joinLanOrInvite('MESAQ58')
  expect(notices.at(-1)).toBe("Can't reach the server. You're still offline.")
  await game.joinLanOrInvite('hello there')
  expect(notices.at(-1)).toBe('This is no invite, and no address')
  await game.importZipFile(new Blob(['no archive']))
  expect(notices.at(-1)).toMatch(/^Import failed: Invalid .gxworld.zip archive/)
})

it("lets a friend play on in a file, but not break what isn't theirs", async () => {
  const kept = openPage(builtPage)
  const ada = await startPlaying()
  ada.game.placeSelectedPiece(0)
  await vi.waitFor(() => expect(Object.values(kept).join()).toContain('hab_wall'))
  const file = new Blob([buildWorldArchive(worldStateToSnapshot(ada.game.state.world))])

  // No storage is handed over, so Bob starts as somebody new with a first world of his own. That
  // one and the import make two.
  openPage(builtPage)
  const bob = await startPlaying()
  await bob.game.importZipFile(file)
  expect(bob.notices).toContain('Imported Mars-42 Outpost')
  expect(bob.game.state.localWorlds).toHaveLength(2)
  const before = bob.me()
  bob.game.stepInput(0.1, { ...still, moveX: 1 })
  expect(bob.me()?.x).toBeGreaterThan(before?.x ?? 0)
  // Ada's player comes along in the file, but may not count as connected on Bob's page.
  expect([...bob.game.state.world.players.values()].filter(({ connected }) => connected)).toEqual([bob.me()])

  const pieces = bob.game.state.world.pieces.size
  bob.game.breakTargetedPiece()
  expect([bob.game.state.world.pieces.size, bob.notices.at(-1)]).toEqual([pieces, 'Protected by Explorer'])
  // The protection covers what Explorer has built, not the ground: Bob may still add a piece.
  bob.game.placeSelectedPiece(1)
  expect(bob.game.state.world.pieces.size).toBe(pieces + 1)
})

it('keeps what was built since an old archive was made', async () => {
  openPage(builtPage)
  const { game } = await startPlaying()
  const { worldId } = game.state.world.manifest
  game.placeSelectedPiece(0)
  // A function, so that each call packs the state of that moment. The old archive has one piece
  // less than the newest.
  const archive = () => new Blob([buildWorldArchive(worldStateToSnapshot(game.state.world))])
  const old = archive()
  game.placeSelectedPiece(1)
  const pieces = game.state.world.pieces.size
  const newest = archive()

  await game.importZipFile(old)
  // The second import may not put aside another copy, so the list below still has two entries.
  await game.importZipFile(old) // nothing has happened since
  const saved = () =>
    game.state.localWorlds.map((world) => [world.snapshot.manifest.name, world.snapshot.pieces.length])
  expect(saved()).toEqual([
    ['Mars-42 Outpost', pieces - 1],
    ['Mars-42 Outpost (before import)', pieces],
  ])
  // This archive holds all that the old one does and one piece more. It continues the world under
  // the same id, and nothing has to be put aside.
  await game.importZipFile(newest) // it goes on where the old one ends
  expect(saved()).toHaveLength(2)
  expect([game.state.world.manifest.worldId, game.state.world.pieces.size]).toEqual([worldId, pieces])
})

it('breaks what the player faces, not what is nearer behind them, and puts nothing twice into one place', async () => {
  openPage(builtPage)
  const { game, notices, me } = await startPlaying()
  game.stepInput(0.25, { ...still, yaw: 2, moveZ: -1 }) // away from everything
  for (let step = 0; step < 10; step++) game.stepInput(0.25, { ...still, moveX: 1, moveZ: 1 })
  // Read after the walk, so that the piece lands where the player looks now.
  const { yaw = 0 } = me() ?? {}
  game.placeSelectedPiece(yaw)
  game.placeSelectedPiece(yaw)
  expect(notices.at(-1)).toBe('The same stands there already')
  const inFront = [...game.state.world.pieces.values()].at(-1)
  game.selectSlot(2)
  // Half a turn away, so this piece lies behind the player. The target has to stay the one in
  // front until the player turns round.
  game.placeSelectedPiece(yaw + Math.PI)
  expect(game.state.targetedPieceId).toBe(inFront?.id)
  game.stepInput(0.25, { ...still, yaw: yaw + Math.PI })
  expect(game.state.targetedPieceId).not.toBe(inFront?.id)
})

it('draws a walk evenly, with more pictures than steps', async () => {
  openPage(builtPage)
  const { game } = await startPlaying()
  const drawn = Array.from({ length: 12 }, () => {
    // Walking towards smaller x, which is why each picture is subtracted from the one before it.
    game.stepInput(1 / 75, { ...still, moveX: -1 })
    return game.getRenderWorld(1 / 75).players.get(game.state.identity.actorId)?.x ?? Number.NaN
  })
  // At 7.5 metres a second each picture has to move by 7.5 / 75 = 0.1. A missing player gives NaN,
  // which fails the comparison. The first few pictures are left out.
  for (let at = 4; at < drawn.length; at++) expect((drawn[at - 1] ?? 0) - (drawn[at] ?? 0)).toBeCloseTo(7.5 / 75, 3)
})

it('lets the chat of a stream drop supplies, and people jump higher', async () => {
  openPage(builtPage)
  const { game, me } = await startPlaying()
  const jump = () => {
    // 120 steps of 1/30 make four seconds. Jump is pressed in the first step only, so the maximum
    // is the height of a single jump.
    const heights = Array.from({ length: 120 }, (_, step) => {
      game.stepInput(1 / 30, { ...still, jump: step === 0 })
      return me()?.y ?? 0
    })
    return Math.max(...heights)
  }
  const usual = jump()
  await game.sendDemoStreamChat('Ann', '!lowgrav')
  expect(jump()).toBeGreaterThan(usual * 4)

  // A blank sender gets the name MarsViewer, and the command counts in spite of the space, the
  // capitals and the word after it. "!dropping" only begins like it and drops nothing, so there is
  // one crate.
  await game.sendDemoStreamChat('', ' !DROP please ')
  await game.sendDemoStreamChat('Viewer', '!dropping')
  expect([...game.state.world.pieces.values()].filter(({ kind }) => kind === 'supply_crate')).toHaveLength(1)
  expect(game.state.world.streamChat.map(({ sender, triggeredEvent }) => [sender, triggeredEvent])).toEqual([
    ['Ann', '!lowgrav'],
    ['MarsViewer', '!drop'],
    ['Viewer', undefined],
  ])
})
