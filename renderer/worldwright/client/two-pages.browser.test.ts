/*
 * Plays a world in one controller while a second channel in the same page acts as another page.
 * Both directions are checked: a placed piece is announced, and a world saved and announced from
 * elsewhere is taken over.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { loadLocalWorld, saveLocalWorld } from '../files/world-store.ts'
import { WorldwrightClientController } from './controller.ts'

afterEach(() => vi.restoreAllMocks())

const silence = {
  play: () => ({ played: false }),
  startAmbientLoop() {},
  stopAmbientLoop() {},
  setStreamerSafeMode() {},
}
const noPicture = { backend: 'canvas2d', botGlbLoaded: false, botTriangles: 0, drawCalls: 0, triangles: 0 } as const

it('goes on from what was built in another page of the browser', async () => {
  const game = new WorldwrightClientController(silence)
  await game.init(noPicture)
  game.followOtherPages()
  const { worldId } = game.state.world.manifest

  const otherPage = new BroadcastChannel('worldwright/saved')
  // Listening starts before the piece is placed, or the message could be missed.
  const heard = new Promise((resolve) => {
    otherPage.onmessage = ({ data }) => resolve(data)
  })
  game.placeSelectedPiece(0)
  expect(await heard).toBe(worldId)

  const saved = await loadLocalWorld(worldId)
  const [piece] = saved?.pieces ?? []
  if (!saved || !piece) throw new Error('The world is not there.')
  // Saved before it is announced, because the game reads the store when it hears the id.
  await saveLocalWorld({ ...saved, pieces: [...saved.pieces, { ...piece, id: 'of-the-other-page' }] })
  otherPage.postMessage(worldId)
  await vi.waitFor(() => expect(game.state.world.pieces.has('of-the-other-page')).toBe(true))
  otherPage.close()
})
