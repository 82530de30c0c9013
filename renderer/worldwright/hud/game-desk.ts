import { Context } from 'effect'
import type { WorldwrightClientController } from '../client/controller.ts'
import type { WorldwrightInputController } from '../input/input-controller.ts'

interface Desk {
  readonly game: WorldwrightClientController
  readonly input: WorldwrightInputController
  /** Lets the player choose a file with a world. */
  importWorld(): void
  /** And one with a model. */
  pickModel(): void
}

/** All that the screen's controls can set going. */
export class GameDesk extends Context.Service<GameDesk, Desk>()('@vantrelinc/worldwright/GameDesk') {}

export type Act = (desk: Desk) => unknown
