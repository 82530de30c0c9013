import { type Inputs, set, type Tagged, type Tell, tell } from '#platform/page/index.ts'
import { initialTypeahead } from '../lists/typeahead.ts'
import type { InteractionType } from '../pointer.ts'
import { highlightedByFilter, shownItems } from './filter.tsx'
import { MenuAround, menuAbove, ToMenuAbove } from './nesting.ts'
import { Event, type MenuItem, type MenuOpenReason, type MenuShape } from './shape.ts'

/** The steps that most of a menu's handlers are made of. */

export type Model = MenuShape['model']
export type Props = Inputs<MenuShape>
export type Changed = readonly [Model, ...ReadonlyArray<Tagged<MenuShape['events']> | Tell | false>]

export interface Opening {
  readonly reason: MenuOpenReason
  readonly by: InteractionType
  readonly triggerId: string | null
  readonly now: number
  /** Of a menu opened by a key, highlight the last item instead of the first. */
  readonly fromEnd?: boolean
  readonly context?: Model['context']
}

/** Also moves an open menu to another button. */
export function open(model: Model, props: Props, opening: Opening): Changed {
  const { reason, by, triggerId, now, fromEnd = false, context = null } = opening
  const byKey = by === 'keyboard'
  const { autoHighlight } = props
  // A closed menu forgets what was sought, also when it opens again before it has gone.
  const isReopened = model.mounted && !props.open && !!props.query
  const query = isReopened ? '' : props.query
  const byFilter = query !== undefined && autoHighlight === 'always'
  const first = byFilter ? highlightedByFilter(props, query) : byKey ? firstItem(props, fromEnd) : null
  const [next, highlighted] = highlight(model, first, 'none', byKey)
  const opened = set(next, {
    openMethod: by,
    closeMethod: null,
    openReason: reason,
    closeReason: null,
    openedAt: now,
    focusLeft: false,
    typeahead: initialTypeahead,
    spaceDown: false,
    instant: byKey && reason === 'trigger-press' ? 'click' : null,
    triggerId,
    closeDelay: model.hovered?.closeDelay ?? 0,
    hovered: null,
    isPointerAway: false,
    context,
  })
  return [
    opened,
    highlighted,
    isReopened && Event.RequestedQuery({ query: '', reason: 'none' }),
    Event.RequestedOpen({ reason, triggerId }),
  ]
}

export function close(
  model: Model,
  props: Props,
  reason: MenuOpenReason,
  by: InteractionType | null,
  focusLeft = false,
): Changed {
  if (!props.open) return [model]
  const byTriggerKey = by === 'keyboard' && reason === 'trigger-press'
  const instant = reason === 'escape-key' || reason === 'none' ? 'dismiss' : byTriggerKey ? 'click' : null
  const closed = { closeMethod: by, closeReason: reason, focusLeft, spaceDown: false, instant, hovered: null } as const
  return [set(model, closed), Event.RequestedClose({ reason })]
}

/** Closes a submenu together with all menus above it. */
export function closeChain(model: Model, props: Props, reason: MenuOpenReason, by: InteractionType | null): Changed {
  if (!props.open) return [model]
  const isSubmenu = menuAbove(props) !== null
  return [
    ...close(model, props, reason, by),
    isSubmenu && tell(MenuAround, ToMenuAbove.ClosedBySubmenu({ reason, by })),
  ]
}

export function highlight(
  model: Model,
  value: string | null,
  reason: 'keyboard' | 'pointer' | 'none',
  byKey = reason === 'keyboard',
): readonly [Model, Tagged<MenuShape['events']> | false] {
  const next = set(model, { active: value, activeByKey: byKey })
  return [next, value !== model.active && Event.Highlighted({ value, reason })]
}

/** What a key that opens the menu leads to. */
export function firstItem(props: Props, fromEnd = false): string | null {
  const shown = shownItems(props)
  const items: ReadonlyArray<MenuItem> = fromEnd ? shown.toReversed() : shown
  return (items.find(({ disabled }) => !disabled) ?? items[0])?.value ?? null
}

/** The button that the menu stands at, as far as that is known. */
export const activeTrigger = (model: Model, props: Props): string | null => props.triggerId ?? model.triggerId
