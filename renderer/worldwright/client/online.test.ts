/*
 * Runs pages against a game server that is started anew for each test, and compares what the
 * players and the server hold afterwards. play opens a page at the server's address; share and
 * joinByLink build on it to bring an owner and a guest online. Pages are opened one after another
 * in the same process, so openPage has to come right before the startPlaying that belongs to it.
 * Changes travel over real connections, which is why most checks wait with vi.waitFor.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { buildWorldArchive } from '../files/world-archive.ts'
import { worldStateToSnapshot } from '../world/snapshot.ts'
import { type GameServer, openPage, startPlaying, startServer } from './playing.fixture.ts'

let server: GameServer
/**
 * Whatever is put in here is disposed of after the test, also when the test fails.
 */
const games: { dispose(): void }[] = []

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // importActual gets the real undici, whose EventSource then stands in as the global one. It is
  // set for each test, because unstubAllGlobals takes it away again.
  const { EventSource } = await vi.importActual<{ EventSource: unknown }>('undici')
  vi.stubGlobal('EventSource', EventSource)
  server = await startServer()
})
afterEach(async () => {
  // splice(0) empties the list as it hands out the games, so none is left for the next test. They
  // go before the server does, or they would take its end for an outage and try to reconnect.
  for (const game of games.splice(0)) game.dispose()
  await server.close()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const still = { moveX: 0, moveZ: 0, jump: false, yaw: 0, pitch: 0 }

/**
 * A path other than "/" opens an invite or a parent's page; kept is the storage of an earlier
 * page.
 */
async function play(path = '/', kept?: Record<string, string>) {
  openPage(server.url + path, kept)
  const player = await startPlaying()
  games.push(player.game)
  const { game } = player
  const isOnline = () => vi.waitFor(() => expect(game.state.mode).toBe('online'))
  // A function, because the world changes: a plain number would stay at the count of this moment.
  return { ...player, isOnline, pieces: () => game.state.world.pieces.size }
}

async function share() {
  const owner = await play()
  await owner.game.shareWorldToCloud()
  await owner.isOnline()
  // Read only once the owner is online, so it is the id under which the server plays the world.
  return { ...owner, worldId: owner.game.state.world.manifest.worldId }
}

async function joinByLink(inviteUrl = '') {
  // Only the path of the link is used, and play puts it behind the address of this test's server.
  const guest = await play(new URL(inviteUrl).pathname)
  // submitGuestJoin returns at once without a pending invite, so the page must have looked up its
  // code first.
  await vi.waitFor(() => expect(guest.game.state.pendingInvite?.name).toBe('Mars-42 Outpost'))
  await guest.game.submitGuestJoin('Bob', false)
  await guest.isOnline()
  return guest
}

it('shares a world, and a friend who comes by its link sees everything', async () => {
  const ada = await share()
  const bob = await joinByLink(ada.game.state.inviteUrl)
  const bobAtAdas = () => ada.game.state.world.players.get(bob.game.state.identity.actorId)
  await vi.waitFor(() => expect(bobAtAdas()).toMatchObject({ displayName: 'Bob', role: 'builder', connected: true }))

  // Twelve steps of 1/30 make 0.4 seconds, and at 7.5 metres a second that is the 3 expected
  // below.
  for (let step = 0; step < 12; step++) bob.game.stepInput(1 / 30, { ...still, moveX: 1 })
  expect(bob.me()?.x).toBeCloseTo(3, 1)
  // Each try steps Bob's game once more, so time goes on for him until his place has reached Ada.
  // What she holds has to match exactly, what she sees drawn only nearly.
  await vi.waitFor(() => {
    bob.game.stepInput(0.1, still)
    expect(bobAtAdas()?.x).toBe(bob.me()?.x)
    const drawn = ada.game.getRenderWorld(0).players.get(bob.game.state.identity.actorId)
    expect(drawn?.x).toBeCloseTo(3, 1)
  })

  bob.game.placeSelectedPiece(0)
  expect([bob.pieces(), bob.game.pendingPieceIds.size]).toEqual([3, 1]) // before the server has answered
  await vi.waitFor(() => expect([ada.pieces(), bob.game.pendingPieceIds.size]).toEqual([3, 0]))
  // Bob joined as a builder, so the request is turned down and he is told why.
  bob.game.toggleWorldLock()
  await vi.waitFor(() => expect(bob.notices).toContain('Only Owner or Co-Owner can lock or open the world.'))

  // The ban also takes back the one piece that Bob placed: three become two. His walk and the
  // refused lock don't count as actions.
  ada.game.banAndUndoActor(bob.game.state.identity.actorId)
  await vi.waitFor(() => expect(bob.game.state).toMatchObject({ mode: 'offline', kickedReason: expect.any(String) }))
  await vi.waitFor(() => expect([ada.pieces(), ada.notices]).toEqual([2, expect.arrayContaining(['Undid 1 action'])]))
  bob.game.dismissKicked()
  expect(bob.game.state.lockBanner).toBeUndefined()
})

it.each(['shareWorldToCloud', 'hostWorldOnLan', 'promoteLanToCloud'] as const)(
  'brings the server what is built while the world is on its way there: %s',
  async (give) => {
    const { game, isOnline, pieces } = await play()
    // A world can only be promoted from a LAN host, so it is hosted first. The requests that this
    // makes are left out by slicing at before.
    if (give === 'promoteLanToCloud') {
      await game.hostWorldOnLan()
      await isOnline()
    }
    const before = server.requests.length
    // Not awaited: the piece below is placed while the snapshot is on its way and therefore isn't
    // in it.
    const given = game[give]()
    game.placeSelectedPiece(0)
    await Promise.all([given, game[give]()]) // an impatient second click
    await isOnline()
    await vi.waitFor(() => expect(pieces()).toBe(3))
    const asked = server.requests.slice(before)
    // One snapshot shows that the second click sent nothing, and one reconcile that the late piece
    // followed on its own.
    expect(asked.filter(({ body }) => body?.snapshot)).toHaveLength(1)
    expect(asked.filter(({ route }) => route.endsWith('/reconcile'))).toHaveLength(1)
  },
)

it('shows a ticket only to the server that gave it', async () => {
  const ada = await share()
  const bob = await joinByLink(ada.game.state.inviteUrl)
  const ticketsAt = ({ greetings }: GameServer) => greetings.map(({ seatTicket }) => Boolean(seatTicket))
  // Ada shared the world herself and has no ticket. Bob was given his when he accepted the invite.
  expect(ticketsAt(server)).toEqual([false, true])

  const stranger = await startServer()
  await bob.game.joinLanOrInvite(stranger.url)
  expect(bob.notices.at(-1)).toBe('LAN host not found') // it plays nothing yet
  openPage(stranger.url)
  const eve = await startPlaying()
  await eve.game.shareWorldToCloud()
  await bob.game.joinLanOrInvite(stranger.url)
  // Neither Eve nor Bob shows one here, although Bob still holds the ticket of the first server.
  await vi.waitFor(() => expect(ticketsAt(stranger)).toEqual([false, false]))
  // Both games have to let go of this server before it closes. Eve's was never put into games, so
  // nothing else would dispose of it.
  eve.game.dispose()
  bob.game.dispose()
  await stranger.close()
})

it('enters a world by the address of its server, from any page', async () => {
  const { worldId } = await share()
  openPage('https://app.vantrel.localhost/worldwright/index.html')
  const guest = await startPlaying()
  games.push(guest.game)
  await guest.game.joinLanOrInvite(new URL(server.url).host)
  await vi.waitFor(() => expect(guest.game.state).toMatchObject({ mode: 'online', isLanSession: true }))
  expect(guest.game.state.world.manifest.worldId).toBe(worldId)
  await guest.game.createManualBackup()
  expect(guest.game.state.worldBackups).toMatchObject([{ reason: 'manual', pieceCount: 2 }])
})

it('shows a restored backup also to who plays alone, or they would build on in the state before it', async () => {
  const { game, worldId, isOnline, pieces } = await share()
  await game.createManualBackup()
  game.placeSelectedPiece(0)
  // No pending pieces means that the server has the third one too, so the backup is now older than
  // both sides.
  await vi.waitFor(() => expect(game.pendingPieceIds.size).toBe(0))
  await game.openLocalWorld(worldId)
  expect([game.state.mode, pieces()]).toEqual(['offline', 3])
  await game.refreshBackups()
  const backupId = game.state.worldBackups[0]?.backupId ?? ''
  // With true the world stays as it is, with three pieces. Only the call without it brings back
  // the two of the backup, and the page has to show them although it plays offline.
  await game.restoreBackup(backupId, true)
  expect(pieces()).toBe(3)
  await game.restoreBackup(backupId)
  expect(pieces()).toBe(2)
  // After the restore the page can still join the server's world.
  await game.joinLanOrInvite(new URL(server.url).host)
  await isOnline()
})

it('plays on while the server is away, and brings it what was done', async () => {
  const ada = await share()
  await server.stop()
  await vi.waitFor(() => expect(ada.game.state.mode).toBe('reconnecting'))
  const [x = 0] = [ada.me()?.x]
  ada.game.stepInput(0.2, { ...still, moveX: 1 })
  expect(ada.game.getRenderWorld(0).players.get(ada.game.state.identity.actorId)?.x).toBeGreaterThan(x)
  // Three directions give three places; the same piece twice in one place would be refused.
  for (const yaw of [0, 1, 2]) ada.game.placeSelectedPiece(yaw)

  await server.start()
  await vi.waitFor(() => expect(ada.notices).toContain('Synced 3 offline edits'))
  // Two from the start and three from the outage: each arrives once.
  expect(ada.pieces()).toBe(5)
  // Nothing was built between the sync and this drop, so rejoining may not send the edits again.
  // The count of reconcile requests below stays at one.
  ada.game.simulateDropAndRejoin()
  await vi.waitFor(() => expect(ada.notices.at(-1)).toBe('Rejoined'))
  await vi.waitFor(() => expect(ada.game.state.mode).toBe('online'))
  expect(server.requests.filter(({ route }) => route.endsWith('/reconcile'))).toHaveLength(1)
})

it('notices by itself that the network has gone, and loses nothing of what was built since', async () => {
  const ada = await share()
  // Only timeouts are faked, and they also move on with real time, so connections and vi.waitFor
  // keep working.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  // Gives the real timers back even if an expectation fails halfway.
  onTestFinished(() => void vi.useRealTimers())
  const lost: string[] = []
  // Frames are collected instead of sent while the socket stays open, so no close event tells the
  // page that anything is wrong.
  const network = vi.spyOn(WebSocket.prototype, 'send').mockImplementation((frame) => void lost.push(String(frame)))
  for (const yaw of [0, 1, 2]) ada.game.placeSelectedPiece(yaw)
  ada.game.chestTake('m42-chest-public', 'mars_ore')
  // These two jumps bracket the page's patience: after nine seconds of silence it still counts as
  // online, after ten it doesn't.
  vi.advanceTimersByTime(9000)
  expect(ada.game.state.mode).toBe('online')
  vi.advanceTimersByTime(1000)
  expect([ada.game.state.mode, ada.pieces()]).toEqual(['reconnecting', 5])
  // Of the first one, only the answer was lost.
  const [reached] = lost.map((frame) => JSON.parse(frame)).filter(({ type }) => type === 'Command')
  // The server carries out the first lost command as if it had arrived, while the page still takes
  // it for unanswered.
  server.act(ada.worldId, reached.command)
  network.mockRestore()

  await vi.waitFor(() => expect(ada.notices).toContain('Synced 2 offline edits'), 5000)
  // The piece that the server had already isn't placed a second time: two and three make five.
  expect(ada.pieces()).toBe(5)
})

it('keeps what was built in the file of a world when its server is joined later', async () => {
  const ada = await share()
  const file = new Blob([buildWorldArchive(worldStateToSnapshot(ada.game.state.world))])
  openPage('https://app.vantrel.localhost/worldwright/index.html')
  const { game } = await startPlaying()
  games.push(game)
  await game.importZipFile(file)
  // The file holds two pieces like the server's world, so this third one exists only on this page.
  game.placeSelectedPiece(0)
  await game.joinLanOrInvite(new URL(server.url).host)
  // Joining shows the server's two pieces. The version with three isn't merged but kept beside it
  // under a name of its own.
  await vi.waitFor(() => expect(game.state).toMatchObject({ mode: 'online', world: { pieces: { size: 2 } } }))
  await vi.waitFor(() => {
    const kept = game.state.localWorlds.find(({ snapshot }) => snapshot.manifest.name.endsWith('(before joining)'))
    expect(kept?.snapshot.pieces).toHaveLength(3)
  })
})

it('brings the server what was built alone in its world, also after a restart', async () => {
  const { worldId } = await share()
  const kept = openPage(`${server.url}/`)
  const guest = await startPlaying()
  await guest.game.joinLanOrInvite(new URL(server.url).host)
  await vi.waitFor(() => expect(guest.game.state.mode).toBe('online'))
  // The note that this world belongs to a server has to be in the storage before the game ends,
  // because the next start has only the storage to go by.
  await vi.waitFor(() => expect(kept['ww:meta:server_world_ids']).toContain(worldId))
  guest.game.dispose()

  openPage('https://app.vantrel.localhost/worldwright/index.html', kept)
  const { game, notices } = await startPlaying()
  games.push(game)
  // After the restart the page is in the same world without a connection, so what follows is built
  // alone.
  expect([game.state.mode, game.state.world.manifest.worldId]).toEqual(['offline', worldId])
  game.placeSelectedPiece(0)
  await game.joinLanOrInvite(new URL(server.url).host)
  // The single edit is sent on joining, and the world has its third piece.
  await vi.waitFor(() => expect(notices).toContain('Synced 1 offline edit'))
  expect(game.state.world.pieces.size).toBe(3)
})

it.each(['use_server', 'fork_copy'] as const)(
  'asks what counts when both have changed the world: %s',
  async (choice) => {
    const ada = await share()
    await server.stop()
    await vi.waitFor(() => expect(ada.game.state.mode).toBe('reconnecting'))
    ada.game.chestTake('m42-chest-public', 'mars_ore')
    ada.game.placeSelectedPiece(0)
    const owner = { actorId: ada.game.state.identity.actorId }
    // act changes the world while the server is stopped. Ada has taken ore from this chest in the
    // meantime, so her edit no longer fits; the piece that she placed still does.
    server.act(ada.worldId, { kind: 'BreakPiece', pieceId: 'm42-chest-public', ...owner })
    await server.start()
    await vi.waitFor(() => expect(ada.game.state.outageConflict?.conflicts).toHaveLength(1))
    expect(ada.notices).toContain('1 offline edit conflict detected. Keep server or fork copy.')

    await ada.game.resolveOutageConflict(choice)
    expect(ada.game.state.outageConflict).toBeUndefined()
    await ada.isOnline()
    const { manifest, pieces } = ada.game.state.world
    const isCopy = choice === 'fork_copy'
    // Both choices end with two pieces: two from the start, less the broken chest, plus the one
    // placed. Only the copy gets a new world id.
    expect([manifest.worldId !== ada.worldId, pieces.size]).toEqual([isCopy, 2])
  },
)

it('drops only edits that no longer fit, and asks again when there are more of them by then', async () => {
  const ada = await share()
  ada.game.selectSlot(2)
  ada.game.placeSelectedPiece(0)
  await vi.waitFor(() => expect(ada.notices).toContain('Explorer placed chest'))
  // Besides the chest that the world begins with there is just the one that Ada has placed.
  const own = [...ada.game.state.world.chests.keys()].find((id) => id !== 'm42-chest-public')!
  await server.stop()
  await vi.waitFor(() => expect(ada.game.state.mode).toBe('reconnecting'))
  ada.game.chestTake('m42-chest-public', 'mars_ore')
  // Depends on her own chest, which still exists when the server comes back. This edit turns into
  // a conflict only once that chest is destroyed too.
  ada.game.chestPut(own, 'battery_cell', 'Battery Cell')
  ada.game.selectSlot(0)
  for (const yaw of [0, 1, 2]) ada.game.placeSelectedPiece(yaw)
  const destroy = (pieceId: string) =>
    server.act(ada.worldId, { kind: 'BreakPiece', pieceId, actorId: ada.game.state.identity.actorId })
  destroy('m42-chest-public')
  await server.start()
  const conflicts = () => ada.game.state.outageConflict?.conflicts.length
  await vi.waitFor(() => expect(conflicts()).toBe(1))
  // Happens after Ada was shown one conflict. Her answer was given for that one alone, so it may
  // not drop the second edit unasked: the first call ends with two conflicts, and the next one
  // settles them.
  destroy(own)
  await ada.game.resolveOutageConflict('use_server')
  expect(conflicts()).toBe(2)
  await ada.game.resolveOutageConflict('use_server')
  expect(conflicts()).toBeUndefined()
  // Two from the start, her chest and three blocks make six; both chests are gone, which leaves
  // four.
  await vi.waitFor(() => expect(ada.pieces()).toBe(4))
})

it('lets a child in when a parent allows it', async () => {
  const ada = await share()
  const child = await play(new URL(ada.game.state.inviteUrl ?? '').pathname)
  await vi.waitFor(() => expect(child.game.state.pendingInvite).toBeDefined())
  await child.game.submitGuestJoin('Kim', true, 'parent@example.org')
  // The request is in the state as soon as submitGuestJoin is done, so there is nothing to wait
  // for. Without an address new URL would throw and the test would fail.
  const { parentApprovalUrl = '' } = child.game.state.waitingParentRequest ?? {}

  const parent = await play(new URL(parentApprovalUrl).pathname)
  await vi.waitFor(() => expect(parent.game.state.parentReviewRequest?.childName).toBe('Kim'))
  openPage(server.url)
  await parent.game.submitParentDecision('approved')
  expect(parent.game.state.parentReviewDone).toBe('Approved. Kim can join now.')
  // The child's page does nothing more by itself in this test: the parent's answer alone brings it
  // online.
  await child.isOnline()
  expect(child.notices).toContain('Parent approved. Joining now.')
  // A grant that is taken back stays in the list and is marked with the time.
  await parent.game.revokeParentGrant(parent.game.state.parentReviewGrant?.grantId ?? '')
  expect(parent.game.state.familyGrants).toMatchObject([{ revokedAtMs: expect.any(Number) }])
})

it('brings content of its own to the server', async () => {
  const { game, notices } = await share()
  await game.uploadCustomModPack(' Lunar Drift!! ', -8)
  // The id is made from the name in lower case, with a hyphen for the space and without the
  // exclamation marks. The name itself is only trimmed.
  expect(game.state.world.manifest).toMatchObject({ modPackId: 'pack-lunar-drift' })
  expect(game.getActiveMod()).toMatchObject({ name: 'Lunar Drift!!', jumpVelocity: 11.2 })
  await game.uploadModScript('Empty', ' ')
  expect(notices.at(-1)).toBe('Mod script source must not be empty')
  await game.uploadCustomAsset(new File(['glTF'], 'bot.glb'))
  // "glTF" has four characters of one byte each, hence the size of 4.
  expect([notices.at(-1), game.state.world.manifest.customAssets?.[0]?.sizeBytes]).toEqual(['Uploaded bot.glb', 4])
})
