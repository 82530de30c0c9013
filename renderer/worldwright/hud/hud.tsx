/*
 * Runs the loop between the game and the screen. The game's state comes in as Synced messages,
 * typing and choices change only the screen's own model, and what a player does to the game leaves
 * as an Acted message. Such an act is a function that runs in the Play command rather than in the
 * update, and gets the desk that the mount call provides as a layer.
 */
import { Effect, Layer } from 'effect'
import { command, component, type Mounted, mount, set, tagged } from '#platform/page/index.ts'
import type { WorldwrightClientState } from '../client/state.ts'
import { type Act, GameDesk } from './game-desk.ts'
import { type Choice, initialHudModel, type TypedTexts, type WorldwrightHudModel } from './hud-model.ts'
import { Screen } from './screen.tsx'

const AFTER_FIRST_PICTURES_MS = 500

interface HudShape {
  props: { game: WorldwrightClientState; startedAtMs: number }
  model: WorldwrightHudModel
  messages: {
    Synced: { game: WorldwrightClientState }
    Typed: { field: keyof TypedTexts; value: string }
    Chose: { choice: Choice }
    Acted: { act: Act }
  }
  events: {}
}
const Msg = tagged<HudShape['messages']>()

/**
 * The result of the act is dropped: if it returns a promise, the command doesn't wait for it.
 */
const Play = command('worldwright/Play', ({ act }: { act: Act }) =>
  GameDesk.use((desk) => Effect.sync(() => void act(desk))),
)

const WorldwrightHud = component<HudShape>('WorldwrightHud', {
  init: ({ game, startedAtMs }) => initialHudModel(game, startedAtMs),
  update: {
    // The clock is read together with the state, so both belong to the same moment.
    Synced: (model, { game }, _, { now }) => set(model, { game, nowMs: now }),
    // The other texts are copied over, as set would otherwise replace them all with this one.
    Typed: (model, { field, value }) => set(model, { texts: { ...model.texts, [field]: value } }),
    Chose: (model, { choice }) => set(model, choice),
    Acted: (model, { act }) => [model, Play({ act })],
  },
  view: ({ model, send }) => (
    <Screen
      {...model}
      type={(field, value) => send(Msg.Typed({ field, value }))}
      choose={(choice) => send(Msg.Chose({ choice }))}
      act={(act) => send(Msg.Acted({ act }))}
    />
  ),
})

/** Shows the screen over the picture, and keeps it in step with the game. */
export function mountWorldwrightHud(element: Element, desk: GameDesk['Service']): Mounted<HudShape> {
  const { game } = desk
  const props = { game: game.state, startedAtMs: Date.now() }
  const hud = mount(WorldwrightHud, element, props, Layer.succeed(GameDesk)(desk))
  // Each change passes the whole state on; the model's texts and choices aren't touched by it.
  game.subscribe((state) => hud.send(Msg.Synced({ game: state })))
  addEventListener('keydown', ({ key }) => key === 'Escape' && game.setPanel('none'))
  // The browser's first answer about time zones takes longer than all of the screen, and few people ask for it.
  const fillTimeZone = () => hud.send(Msg.Typed({ field: 'timeZone', value: ownTimeZone() }))
  setTimeout(fillTimeZone, AFTER_FIRST_PICTURES_MS)
  return hud
}

const ownTimeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'
