/*
 * Shows a row of icon buttons and, for each, a hint of which at most one is open. Pointer, focus,
 * touch and click handlers in the view send messages; the update functions turn them into a model
 * that remembers which tile is hovered, focused, pressed or held, and derive `openId` from that.
 * Hover and long press share one delayed command, `WaitForHint`, whose `HintDue` is checked
 * against the model when it arrives. A click leaves the component as the `Selected` event, unless
 * it ends a press that was meant for the hint.
 */
import { Effect } from 'effect'
import { cancel, command, component, onDocument, set, tagged } from '#platform/page/index.ts'
import { isFocusVisible } from '../../headless/document/focus.ts'
import { onHover } from '../../headless/pointer.ts'
import type { IconName } from '../../icons/icon-paths.ts'
import { GlyphTile } from './glyph-tile.tsx'
import { HintTriad } from './hint-triad.tsx'

export interface HintTile {
  readonly id: string
  readonly icon: IconName
  readonly name: string
  readonly sentence: string
  readonly disabled?: boolean
}

interface HintTilesShape {
  props: {
    /** What they have in common, for screen readers. */
    label: string
    items: ReadonlyArray<HintTile>
    activeId?: string
    activeAs?: 'current' | 'pressed'
    /** Where the hints show. */
    placement?: 'below' | 'above' | 'beside'
    size?: 'tile' | 'dock'
    /** How long the pointer rests on a tile before its hint shows, in ms. */
    hoverDelay?: number
    /** How long a finger presses for the hint instead of the tile, in ms. */
    longPress?: number
    testId?: string
  }
  model: {
    openId: string | null
    focusedId: string | null
    hoveredId: string | null
    pressingId: string | null
    /** Was pressed for its hint: the click that ends the press isn't meant. */
    heldId: string | null
  }
  messages: {
    PointerEntered: { id: string }
    PointerLeft: { id: string }
    Focused: { id: string }
    Blurred: { id: string }
    PressStarted: { id: string }
    PressEnded: { id: string }
    HintDue: { id: string }
    Clicked: { id: string }
    Dismissed: {}
  }
  events: { Selected: { id: string } }
}
const Msg = tagged<HintTilesShape['messages']>()
const Event = tagged<HintTilesShape['events']>()

/**
 * The id travels with the wait, so that `HintDue` can tell whether its tile is still the one in
 * question. A negative delay counts as 0.
 */
const WaitForHint = command(
  'ui/HintTiles/WaitForHint',
  ({ id, delay }: { id: string; delay: number }) => Effect.as(Effect.sleep(Math.max(0, delay)), Msg.HintDue({ id })),
  { mode: 'switch' },
)

/** Icons to choose from, each of which explains itself: under the pointer, with the keyboard, or to a finger that stays. */
export const HintTiles = component<HintTilesShape>('HintTiles', {
  init: () => ({ openId: null, focusedId: null, hoveredId: null, pressingId: null, heldId: null }),
  update: {
    // Leaves `openId` alone until the wait is over: with the hint of a focused tile b open,
    // entering a keeps b for 300 ms by default and then shows a.
    PointerEntered: (model, { id }, { hoverDelay: delay = 300 }) => [
      set(model, { hoveredId: id }),
      WaitForHint({ id, delay }),
    ],
    // Ignores a tile that is no longer the hovered one, so a late leave of a can't undo the
    // entering of b. Otherwise the hint goes back to the focused tile, or closes if there is none.
    PointerLeft: (model, { id }) =>
      model.hoveredId === id ? [set(model, { hoveredId: null, openId: model.focusedId }), cancel(WaitForHint)] : model,
    // The keyboard needs no delay. The cancellation keeps a hover that is still waiting from
    // taking over the hint.
    Focused: (model, { id }) => [set(model, { focusedId: id, openId: id }), cancel(WaitForHint)],
    // Closes the hint only if it is that of the blurred tile; one opened by the pointer on another
    // tile stays.
    Blurred: (model, { id }) =>
      model.focusedId === id
        ? set(model, { focusedId: null, openId: model.openId === id ? null : model.openId })
        : model,
    // Clearing `heldId` makes each press start anew. Otherwise a long press that ended without a
    // click, such as a cancelled one, would swallow the next tap.
    PressStarted: (model, { id }, { longPress: delay = 500 }) => [
      set(model, { pressingId: id, heldId: null, openId: null }),
      WaitForHint({ id, delay }),
    ],
    // Keeps `openId` and `heldId`: the hint stays readable after the finger lifts, and the click
    // that follows the release can still be recognised.
    PressEnded: (model, { id }) =>
      model.pressingId === id ? [set(model, { pressingId: null }), cancel(WaitForHint)] : model,
    // The press is checked before the hover because only it sets `heldId`, and a tile may be both
    // at once. If neither fits any more, the message is dropped.
    HintDue: (model, { id }) => {
      if (model.pressingId === id) return set(model, { openId: id, heldId: id })
      return model.hoveredId === id ? set(model, { openId: id }) : model
    },
    // A held tile uses up one click and keeps its hint; the next click selects. Selecting closes
    // the hint and stops a wait that could reopen it.
    Clicked: (model, { id }) =>
      model.heldId === id
        ? set(model, { heldId: null })
        : [set(model, { openId: null, heldId: null }), cancel(WaitForHint), Event.Selected({ id })],
    Dismissed: (model) => [set(model, { openId: null }), cancel(WaitForHint)],
  },
  // Hints under the pointer or at the focus close through `PointerLeft` and `Blurred`, so the
  // listener exists only for the remaining case. Capturing lets it notice the press before
  // handlers further down could stop it.
  subscriptions: ({ openId, hoveredId, focusedId }) => [
    // A finger has opened it: nothing else will tell that it has gone on.
    openId !== null &&
      openId !== hoveredId &&
      openId !== focusedId &&
      onDocument('pointerdown', () => Msg.Dismissed(), { capture: true }),
  ],
  view: ({ model: { openId }, props, send }) => {
    const { label, items, placement = 'below', testId } = props
    // Builds the ids by which each tile refers to its hint, so two groups on one page with the
    // same item ids need different test ids.
    const prefix = testId ?? 'hint-tiles'
    return (
      // biome-ignore lint/a11y/useSemanticElements: no fields of a form
      <div class="vx-hint-tiles" role="group" aria-label={label} data-placement={placement} data-testid={testId}>
        <div class="vx-hint-tiles-row">
          {items.map(({ id, icon, name, disabled }) => (
            <GlyphTile
              key={`tile-${id}`}
              icon={icon}
              label={name}
              active={id === props.activeId}
              activeAs={props.activeAs}
              disabled={disabled}
              size={props.size}
              describedBy={`${prefix}-hint-${id}`}
              testId={`${prefix}-tile-${id}`}
              onPress={() => send(Msg.Clicked({ id }))}
              attrs={{
                ...onHover(
                  () => send(Msg.PointerEntered({ id })),
                  () => send(Msg.PointerLeft({ id })),
                ),
                onPointerDown: ({ pointerType }) => {
                  // A mouse has hover for its hints, so it starts no press, and the `PressEnded`
                  // that it still sends finds no `pressingId` to match.
                  if (pointerType === 'touch' || pointerType === 'pen') send(Msg.PressStarted({ id }))
                },
                onPointerUp: () => send(Msg.PressEnded({ id })),
                onPointerCancel: () => send(Msg.PressEnded({ id })),
                onFocus: ({ currentTarget }) => {
                  // Focus that isn't visible opens no hint; the later `Blurred` then finds another
                  // `focusedId` and changes nothing.
                  if (isFocusVisible(currentTarget)) send(Msg.Focused({ id }))
                },
                onBlur: () => send(Msg.Blurred({ id })),
                onKeyDown: (event) => {
                  // Escape is used up only while a hint is open. Otherwise it goes on untouched to
                  // whatever surrounds the tiles.
                  if (event.key !== 'Escape' || event.defaultPrevented || openId === null) return
                  event.preventDefault()
                  send(Msg.Dismissed())
                },
              }}
            />
          ))}
        </div>
        <div class="vx-hint-slot">
          {items.map(({ id, icon, name, sentence }) => (
            <HintTriad
              key={`hint-${id}`}
              id={`${prefix}-hint-${id}`}
              testId={`${prefix}-hint-${id}`}
              icon={icon}
              name={name}
              sentence={sentence}
              open={id === openId}
            />
          ))}
        </div>
      </div>
    )
  },
})
