import type { WorldwrightClientState } from '../client/state.ts'
import type { ParentGrantScope } from '../world/family.ts'
import type { Act } from './game-desk.ts'

/** What the player has typed. It outlives every change of the world. */
export interface TypedTexts {
  readonly seed: string
  readonly worldName: string
  readonly guestName: string
  readonly invite: string
  readonly classCode: string
  readonly parentContact: string
  readonly claimLabel: string
  /** Empty as long as the gate's own values are to be shown. */
  readonly gateTarget: string
  readonly gateTier: string
  readonly gateHandles: string
  readonly opensAt: string
  readonly closesAt: string
  readonly timeZone: string
  readonly warningMinutes: string
  readonly twitchChannel: string
  readonly chat: string
  readonly packName: string
  readonly packGravity: string
  readonly scriptName: string
  readonly scriptSource: string
}

export interface WorldwrightHudModel {
  readonly game: WorldwrightClientState
  readonly nowMs: number
  readonly texts: TypedTexts
  readonly isChild: boolean
  readonly parentScope: ParentGrantScope
  readonly hasTouchControls: boolean
  readonly isAdvancedOpen: boolean
  /** From 0, Sunday, to 6. */
  readonly openDays: readonly number[]
}

/** What is set with a click and kept by the screen itself. */
export type Choice = Partial<
  Pick<WorldwrightHudModel, 'isChild' | 'parentScope' | 'hasTouchControls' | 'isAdvancedOpen' | 'openDays'>
>

/** What views get: all that is to be shown, and the ways to change it. */
export interface Hud extends WorldwrightHudModel {
  type(field: keyof TypedTexts, value: string): void
  choose(choice: Choice): void
  /** Asks the game for something. What comes of it arrives with the game's next state. */
  act(act: Act): void
}

export const defaultModScriptSource = `function onChatTrigger(api, event) {
  api.emitNotice('Mod: ' + api.getSeed())
  api.spawnPiece({ kind: 'beacon', x: 4, y: 0, z: 4 })
}`

export function initialHudModel(game: WorldwrightClientState, nowMs: number): WorldwrightHudModel {
  const { contentPack, identity } = game
  return {
    game,
    nowMs,
    texts: {
      seed: contentPack.defaultSeed || 'MARS-42',
      worldName: contentPack.defaultWorldName || 'My Frontier Outpost',
      guestName: identity.displayName || 'Explorer',
      invite: '',
      classCode: '',
      parentContact: '',
      claimLabel: 'Safe Build Zone',
      gateTarget: '',
      gateTier: '',
      gateHandles: '',
      opensAt: '15:00',
      closesAt: '18:00',
      timeZone: '',
      warningMinutes: '5',
      twitchChannel: '',
      chat: '!drop supply crate!',
      packName: 'Lunar Drift',
      packGravity: '-8',
      scriptName: 'Beacon Drop',
      scriptSource: defaultModScriptSource,
    },
    isChild: false,
    parentScope: 'one_time_world',
    hasTouchControls: innerWidth <= 820 || 'ontouchstart' in window,
    isAdvancedOpen: false,
    openDays: [1, 2, 3, 4, 5],
  }
}
