/*
 * Turns the caller's elements into a tab list with its panels, while the selected value stays with
 * the owner. What happens on a tab goes as messages to tabsHandlers, and each drawing reads the
 * model through caughtUp, which takes the current props into account. While the caller's children
 * function runs, the drawn tabs and panel ids are collected by value. Only after it returns are
 * tabs linked to their panels, because a tab may be drawn before its panel.
 */
import { cloneElement, type VNode } from 'preact'
import { component, once, onDocument, Port } from '#platform/page/index.ts'
import { Direction, TrackDirection } from '../direction.tsx'
import { isListNavigationKey } from '../lists/navigation.ts'
import { amend, amendDrawn, ownElement, presentAttr } from '../parts.ts'
import { Msg, type TabSpec, type TabsShape } from './shape.ts'
import { TrackIndicator } from './track-indicator.ts'
import { TrackPanel } from './track-panel.ts'
import { caughtUp, tabRef, tabsHandlers } from './update.ts'

/** Panels of which one shows, and the tabs that choose it. */
export const Tabs = component<TabsShape>('Tabs', {
  // A selected tab that is disabled or missing leaves highlighted at null, and the view then looks
  // for another tab stop. With started true, the first panel is drawn without the starting style.
  init: ({ value, tabs }) => ({
    highlighted: tabs.some((tab) => tab.value === value && !tab.disabled) ? value : null,
    focused: false,
    secondary: null,
    shown: value,
    leaving: [],
    started: true,
    direction: 'none',
    indicator: false,
    rtl: false,
  }),
  update: tabsHandlers,
  reads: { above: Direction },
  // The key holds the value, so a further change gets a subscription of its own. The pointer is
  // followed on the whole document, because the button may be let go outside the tab.
  subscriptions: ({ shown, secondary }, { value }) => [
    value !== shown && once(`Tabs/ChangedValue:${value}`, Msg.ChangedValue()),
    secondary !== null && onDocument('pointerup', () => Msg.ReleasedPointer()),
    secondary !== null && onDocument('pointercancel', () => Msg.ReleasedPointer()),
  ],
  view: ({ model, props, send, id, ref }) => {
    const { value, tabs, orientation = 'horizontal', activateOnFocus } = props
    const { highlighted, leaving, started, direction, indicator } = caughtUp(model, props)
    const stateAttrs = { 'data-orientation': orientation, 'data-activation-direction': direction }
    // Ids are built from places rather than values: a value may contain spaces, which would split
    // aria-labelledby into several ids.
    const places = placesByValue(tabs)
    const placeOf = (part: string, value: string) => {
      const place = places.get(value)
      if (place !== undefined) return place
      throw new Error(`Tabs: a ${part} was drawn for ${JSON.stringify(value)}, which isn't in tabs`)
    }
    // The Tab key needs one way in: the highlighted tab, else the first that isn't disabled, else
    // the first of all. It is undefined only when there are no tabs.
    const tabStop = (tabs.find((tab) => tab.value === highlighted) ?? tabs.find((tab) => !tab.disabled) ?? tabs[0])
      ?.value
    const drawnTabs = new Map<string, VNode>()
    const drawnPanels = new Map<string, string | undefined>()

    const drawn = props.children({
      value,
      orientation,
      activationDirection: direction,
      root: (element) => amend(element, () => stateAttrs),
      list: (element) => (
        <Port key={element.key} of={TrackDirection} on={({ rtl }) => send(Msg.FoundDirection({ rtl }))}>
          {amend(element, () => ({
            ...stateAttrs,
            role: 'tablist',
            'aria-orientation': orientation === 'vertical' ? orientation : undefined,
          }))}
        </Port>
      ),
      tab: (element, tab) => {
        const place = placeOf('tab', tab)
        const disabled = tabs[place]!.disabled ?? false
        // Without a key of its own the tab is keyed by its value, so it keeps its element when the
        // order changes.
        const marked = cloneElement(element, { key: element.key ?? tab, ref: ref(tabRef(tab)) })
        const drawn = amend(marked, () => ({
          ...stateAttrs,
          id: id(`tab-${place}`),
          ...(ownElement(element).type === 'button' && { type: 'button' }),
          role: 'tab',
          tabIndex: tab === tabStop ? 0 : -1,
          disabled: undefined, // the focus may go there all the same
          'aria-disabled': disabled ? 'true' : undefined,
          'aria-selected': tab === value ? 'true' : 'false',
          'data-active': presentAttr(tab === value),
          'data-disabled': presentAttr(disabled),
          onClick: (event: MouseEvent) => {
            // Keeps a disabled link from being followed. The message is sent all the same, so the
            // handler has to deal with disabled tabs.
            if (disabled) event.preventDefault()
            send(Msg.ClickedTab({ value: tab }))
          },
          onFocus: () => send(Msg.FocusedTab({ value: tab })),
          onBlur: () => send(Msg.BlurredTab()),
          // A pointer goes down before the focus moves, so the handlers know the button by the
          // time FocusedTab comes. Without activateOnFocus the focus doesn't select, and the
          // button doesn't matter.
          onPointerDown: ({ button }: PointerEvent) => {
            if (activateOnFocus) send(Msg.PressedTab({ value: tab, button }))
          },
          onKeyDown: (event: KeyboardEvent) => {
            if (event.defaultPrevented) return
            // Arrow keys that run across the orientation are for isListNavigationKey to judge;
            // what it turns down may still be a click.
            if (isListNavigationKey(event, orientation)) {
              event.preventDefault()
              send(Msg.PressedKey({ value: tab, key: event.key }))
            } else clickByKey(event)
          },
          onKeyUp: (event: KeyboardEvent) => {
            if (event.key === ' ') event.preventDefault() // a button would be clicked once more
          },
        }))
        drawnTabs.set(tab, drawn)
        return drawn
      },
      panel: (build, tab) => {
        // Looked up before the early return, so a panel with an unknown value throws even while it
        // wouldn't be drawn.
        const place = placeOf('panel', tab)
        const isShown = tab === value
        const isLeaving = leaving.includes(tab)
        // The tab's own keepMounted comes first, so false there wins over true for all tabs.
        if (!isShown && !isLeaving && !(tabs[place]!.keepMounted ?? props.keepMounted)) return null
        const panel = amend(build(), (own) => ({
          ...stateAttrs,
          id: own.id ?? id(`panel-${place}`),
          role: 'tabpanel',
          'aria-labelledby': id(`tab-${place}`),
          hidden: !isShown && !isLeaving,
          inert: !isShown,
          tabIndex: isShown ? 0 : -1,
          'data-index': String(place),
          'data-hidden': presentAttr(!isShown && !isLeaving),
          'data-starting-style': presentAttr(isShown && !started),
          'data-ending-style': presentAttr(isLeaving),
        }))
        // Read back from the drawn panel, since the caller's element may have brought an id of its
        // own.
        drawnPanels.set(tab, ownElement(panel).props.id)
        return (
          <Port key={panel.key ?? tab} of={TrackPanel} args={{ value: tab, isShown, isLeaving, started }} on={send}>
            {panel}
          </Port>
        )
      },
      // With nothing selected there is no tab to measure. A value that isn't in tabs gives -1 as
      // the active place.
      indicator: (element) =>
        value === null ? null : (
          <Port
            key={element.key}
            of={TrackIndicator}
            args={{ tabs: tabs.map((_, place) => id(`tab-${place}`)), active: places.get(value) ?? -1 }}
            on={({ sized }) => send(Msg.MeasuredActiveTab({ sized }))}
          >
            {amend(element, () => ({ ...stateAttrs, role: 'presentation', hidden: !indicator }))}
          </Port>
        ),
    })
    // Goes through drawn panels only, so no tab points to an id that isn't in the document. This
    // has to happen before the drawing is returned.
    for (const [tab, panelId] of drawnPanels) {
      const element = drawnTabs.get(tab)
      // A panel may be drawn without its tab, and then there is nothing to link.
      if (element) amendDrawn(element, { 'aria-controls': panelId })
    }
    return drawn
  },
})

/**
 * Values serve as keys for places, tabs and panels, so a duplicate throws instead of letting one
 * tab stand in for another. For files, log and tests the places are 0, 1 and 2.
 */
function placesByValue(tabs: ReadonlyArray<TabSpec>): ReadonlyMap<string, number> {
  const places = new Map<string, number>()
  for (const [place, { value }] of tabs.entries()) {
    if (places.has(value)) throw new Error(`Tabs: two tabs have the value ${JSON.stringify(value)}`)
    places.set(value, place)
  }
  return places
}

/** The space bar selects as it goes down, and Enter also on what is a link only by its looks. */
function clickByKey(event: KeyboardEvent) {
  const { key, currentTarget, repeat, ctrlKey, shiftKey, altKey, metaKey } = event
  const tab = currentTarget as HTMLElement
  // Enter on a button or on a link with href is left to the browser, which clicks by itself; a
  // second click here would double it.
  if (key !== ' ' && !(key === 'Enter' && tab.matches('a:not([href])'))) return
  // Comes before the next check, so that a held space bar or one on a disabled tab doesn't scroll
  // the page.
  event.preventDefault()
  if (repeat || tab.ariaDisabled === 'true') return
  const modifiers = { ctrlKey, shiftKey, altKey, metaKey }
  // A real click event takes the same way as the mouse, through onClick and any listeners further
  // out, and carries the modifiers along.
  tab.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, composed: true, ...modifiers }))
}
