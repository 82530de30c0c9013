import type { WorldwrightClientController } from './client/controller.ts'
import { reportWorldwrightNonFatal } from './files/non-fatal.ts'
import type { WorldwrightInputController } from './input/input-controller.ts'
import type { WorldwrightViewportRenderer } from './render/viewport-renderer.ts'

interface Players {
  readonly game: WorldwrightClientController
  readonly input: WorldwrightInputController
  readonly renderer: WorldwrightViewportRenderer
}

/** After a pause the game goes on slowly, not with a leap. */
const [SHORTEST_STEP_S, LONGEST_STEP_S] = [0.001, 0.1]

/** Moves and draws the game with every picture of the screen. */
export function startFrames(players: Players): void {
  let last = performance.now()
  let hasFailed = false
  const next = (now: number) => {
    const seconds = Math.min(LONGEST_STEP_S, Math.max(SHORTEST_STEP_S, (now - last) / 1000))
    last = now
    try {
      playFrame(players, seconds, now)
    } catch (error) {
      // The next one may succeed. Each says the same, so the first is enough.
      if (!hasFailed) reportWorldwrightNonFatal('worldwright/frame', error)
      hasFailed = true
    }
    requestAnimationFrame(next)
  }
  requestAnimationFrame(next)
}

function playFrame({ game, input, renderer }: Players, seconds: number, now: number): void {
  input.pollGamepad(seconds)
  game.stepInput(seconds, input.state)
  const { identity, targetedPieceId, contentPack } = game.state
  const { yaw, pitch } = input.state
  const world = game.getRenderWorld(seconds, now)
  const { pendingPieceIds } = game
  renderer.renderWorld(
    { world, me: identity.actorId, yaw, pitch, targetedPieceId, pendingPieceIds, contentPack },
    seconds,
  )
  game.updateRendererStatus(renderer.status)
}
