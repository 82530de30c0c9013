import { AudioEngine } from './audio/audio-engine.ts'
import { WorldwrightClientController } from './client/controller.ts'
import { openFilePickers } from './file-pickers.ts'
import { startFrames } from './frame-loop.ts'
import { mountWorldwrightHud } from './hud/hud.tsx'
import { howToMove } from './hud/screen.tsx'
import { WorldwrightInputController } from './input/input-controller.ts'
import { followTouchStick } from './input/touch-stick.ts'
import { loadContentPack } from './load-content-pack.ts'
import { WorldwrightViewportRenderer } from './render/viewport-renderer.ts'

/** Starts the game in its page. It runs until the page is closed. */
export async function bootWorldwrightPage(): Promise<void> {
  const canvas = document.querySelector<HTMLCanvasElement>('#viewport')
  const hudRoot = document.querySelector('#hud-root')
  if (!canvas || !hudRoot) throw new Error('The page has no place for the game.')

  // All of this is waiting: for a server, a graphics card, a disk. So it happens side by side.
  const contentPack = loadContentPack()
  const renderer = new WorldwrightViewportRenderer(canvas)
  const game = new WorldwrightClientController(new AudioEngine())
  await Promise.all([
    renderer.init(contentPack.then(({ botGlbPath }) => botGlbPath)),
    game.init(renderer.status, contentPack),
  ])
  addEventListener('pagehide', () => game.hurrySaving())
  game.followOtherPages()

  const input = new WorldwrightInputController()
  input.attach({
    onPlace: () => game.placeSelectedPiece(input.state.yaw),
    onBreak: () => game.breakTargetedPiece(),
    onOpenChest: () => game.openNearestChest(),
    onInspect: () => void game.inspectTarget(game.state.targetedPieceId),
    onSelectSlot: (slot) => game.selectSlot(slot),
  })
  followTouchStick(input)
  mountWorldwrightHud(hudRoot, { game, input, ...openFilePickers(game) })
  startFrames({ game, input, renderer })
  // Nothing in the picture tells it. What has gone wrong meanwhile is more important.
  if (!game.state.toast) game.notify(howToMove)
}
