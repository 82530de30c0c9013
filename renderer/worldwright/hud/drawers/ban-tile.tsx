/*
 * Lets a manager ban an actor in two steps: the first press swaps the tile for a confirming
 * button, and pressing that one asks the game to ban and undo. The sole state is isAsking, held by
 * each tile for itself. Pressed sets it and moves focus to the button that carries the 'sure' ref;
 * Banned clears it.
 */
import { component, focus, set, tagged } from '#platform/page/index.ts'
import { SteadyGroup } from '../../../ui/primitives/steady-group.tsx'
import { Tile } from '../blocks.tsx'
import type { Hud } from '../hud-model.ts'

const UNDO_MINUTES = 10

interface BanShape {
  props: { hud: Hud; actorId: string; actorName: string; label: string }
  model: { isAsking: boolean }
  messages: { Pressed: {}; Banned: {} }
  events: {}
}
const Msg = tagged<BanShape['messages']>()

/** Shows somebody out, and takes back what they have just done. It looks like a bin for one piece, so it asks first. */
export const BanTile = component<BanShape>('BanTile', {
  init: () => ({ isAsking: false }),
  update: {
    Pressed: (model) => [set(model, { isAsking: true }), focus('sure')],
    Banned: (model) => set(model, { isAsking: false }),
  },
  view: ({ model, props: { hud, actorId, actorName, label }, send, ref }) =>
    model.isAsking ? (
      <SteadyGroup>
        <button
          type="button"
          class="ww-btn"
          ref={ref('sure')}
          onClick={() => {
            // act returns nothing to wait for, so Banned follows at once and the tile goes back to
            // its icon without knowing how the ban went.
            hud.act(({ game }) => game.banAndUndoActor(actorId, UNDO_MINUTES))
            send(Msg.Banned())
          }}
        >
          Ban {actorName} and undo?
        </button>
      </SteadyGroup>
    ) : (
      <Tile label={label} icon="trash" hint={`Ban and undo ${UNDO_MINUTES}m`} onPress={() => send(Msg.Pressed())} />
    ),
})
