import type { ComponentChildren, VNode } from 'preact'
import { tagged } from '#platform/page/index.ts'
import type { Orientation } from '../lists/navigation.ts'
import type { AnchoredPopupMessages } from '../overlay/anchored-popup.ts'
import type { PressRelease } from '../overlay/list-pointer.ts'
import type { ListPopupModel, ListPopupParts, ListPopupProps } from '../overlay/list-popup.tsx'
import type { InteractionType } from '../pointer.ts'
import type { Rect } from '../position/geometry.ts'

export interface MenuItem {
  readonly value: string
  readonly label: string
  readonly disabled?: boolean
  /** `item` when left out. A link is drawn with an `a` element, which the browser follows. */
  readonly kind?: 'item' | 'link' | 'checkbox' | 'radio'
  /** Of a checkbox or radio item; its owner keeps it. */
  readonly checked?: boolean
  /** Picking it closes the menu; when left out, only a plain item does so. */
  readonly closeOnClick?: boolean
}

/** Why a menu opens or closes. */
export type MenuOpenReason =
  | 'trigger-press'
  | 'trigger-hover'
  | 'list-navigation'
  | 'item-press'
  | 'outside-press'
  | 'escape-key'
  | 'focus-out'
  | 'sibling-open'
  | 'cancel-open'
  | 'none'

export interface MenuShape {
  props: MenuProps
  /** The menu in whose popup this one is drawn. */
  shared: { above: MenuAbove | null }
  model: ListPopupModel & {
    openReason: MenuOpenReason | null
    closeReason: MenuOpenReason | null
    /** Epoch ms. */
    openedAt: number
    /** Tells the style sheet to skip the animation. */
    instant: 'click' | 'dismiss' | null
    /** The element id of the button that it was opened with last. */
    triggerId: string | null
    /** The button under the pointer, if the menu opens by that. */
    hovered: HoveredTrigger | null
    /** In ms. */
    closeDelay: number
    /** The pointer has left the button and the popup. */
    isPointerAway: boolean
    /** It was opened as a context menu: at a point, or at its area when that is null. */
    context: { readonly point: Rect | null } | null
    submenus: ReadonlyArray<Submenu>
  }
  messages: {
    PressedTrigger: { triggerId: string; by: InteractionType }
    ReleasedPress: { release: PressRelease }
    /** Also Enter and the space bar on the item of a submenu. */
    PressedTriggerKey: { triggerId: string; key: string }
    EnteredTrigger: { trigger: HoveredTrigger }
    LeftTrigger: {}
    CompletedWaitBeforeHoverOpen: {}
    CompletedWaitBeforeHoverClose: {}

    /** The area of a context menu; there is no point when a key asked for it. */
    PressedContextTrigger: { triggerId: string; by: InteractionType; point: Rect | null }
    ReleasedContextPointer: { outside: boolean }

    /** In the popup. */
    PressedKey: { key: string; rtl: boolean }
    ReleasedSpace: {}
    CompletedWaitBeforeResetTyping: {}
    PointedAt: { value: string | null }
    ClickedItem: { value: string; by: InteractionType }
    ChangedInput: { text: string }
    ClickedClear: {}

    /** Menus in menus. */
    ChangedSubmenus: { submenus: ReadonlyArray<Submenu> }
    LeftByMenuAbove: { reason: MenuOpenReason }
  } & MenuPortMessages &
    ToMenuAboveMessages
  events: {
    /** Ask the owner for another `open`; with another button while open, the menu moves there. */
    RequestedOpen: { reason: MenuOpenReason; triggerId: string | null }
    RequestedClose: { reason: MenuOpenReason }
    /** `checked` is what a checkbox or radio item should become. */
    Picked: { value: string; checked?: boolean }
    Highlighted: { value: string | null; reason: 'keyboard' | 'pointer' | 'none' }
    /** Asks the owner for another `query`. */
    RequestedQuery: { query: string; reason: 'input-change' | 'input-clear' | 'clear-press' | 'none' }
    /** The popup has come to rest. */
    Settled: { open: boolean }
  }
}

export interface MenuPortMessages extends AnchoredPopupMessages {
  TabbedOut: {}
  LeftHoverArea: {}
  ReturnedToHoverArea: {}
}

export interface HoveredTrigger {
  readonly id: string
  /** In ms. */
  readonly delay: number
  readonly closeDelay: number
}

/** What a submenu knows of the menu that it belongs to. */
export interface MenuAbove {
  readonly open: boolean
  readonly closeReason: MenuOpenReason | null
  /** The value of the highlighted item. */
  readonly active: string | null
  readonly orientation: Orientation
  readonly topLayer: boolean
  readonly disabled: boolean
  readonly disabledItems: ReadonlyArray<string>
}

/** What a menu knows of a submenu: the item that opens it, and whether it is open. */
export interface Submenu {
  readonly item: string
  readonly open: boolean
}

export interface ToMenuAboveMessages {
  /** What closes a submenu closes the whole chain. */
  ClosedBySubmenu: { reason: MenuOpenReason; by: InteractionType | null }
}

export interface MenuProps extends ListPopupProps {
  /** In the order of the popup. */
  items: ReadonlyArray<MenuItem>
  disabled?: boolean
  /** From the last item on to the first; true when left out. */
  loopFocus?: boolean
  orientation?: Orientation
  /** Also opens when the pointer rests on the button; when left out, only a submenu does. */
  openOnHover?: boolean
  /** Before it opens so, in ms. */
  delay?: number
  /** Before it closes again when the pointer has left, in ms. */
  closeDelay?: number
  /** The popup's. */
  id?: string
  /** The element id of the button that it stands at, where the owner decides that. */
  triggerId?: string
  /** Makes it a submenu: the value of the item that opens it, in the menu whose popup it is drawn in. */
  parentItem?: string
  /** In a submenu, Escape closes the whole chain. */
  closeParentOnEsc?: boolean

  /** What stands in the filter field, if there is one. */
  query?: string
  /** Which part of a label has to match; null leaves the filtering to the owner. `contains` when left out. */
  filter?: 'contains' | 'startsWith' | 'endsWith' | null
  locale?: string
  /** Highlights the first match as one types; `always` also without a text. */
  autoHighlight?: boolean | 'always'
  children: (parts: MenuParts) => ComponentChildren
}

/** What the caller draws the menu with, the buttons first. */
export interface MenuParts extends ListPopupParts {
  /** It is a submenu. */
  readonly nested: boolean
  /** There is a text in the filter field that no item matches. */
  readonly nothingMatches: boolean
  /** A menu may have several buttons and moves between them. */
  readonly trigger: (button: VNode, options?: TriggerOptions) => VNode
  /** Takes what `item` of the menu above has returned. */
  readonly submenuTrigger: (item: VNode) => VNode
  /** An area where the right mouse button, a long touch or the context-menu key opens the menu. */
  readonly contextTrigger: (area: VNode) => VNode
  /** Is placed beside the button and holds the popup; null while there is nothing to draw. */
  readonly positioner: (element: VNode) => VNode | null
  readonly popup: (element: VNode) => VNode
  /** Goes around what differs between the buttons of one menu, so that one content can turn into the other. */
  readonly viewport: (element: VNode) => VNode
  /** Goes around the items where the popup holds more than those, such as the filter field. */
  readonly list: (element: VNode) => VNode
  readonly item: (element: VNode, value: string) => VNode
  /** Shows that a checkbox or radio item is checked; null while it isn't, unless it is to stay. */
  readonly itemIndicator: (element: VNode, value: string, keepMounted?: boolean) => VNode | null
  readonly radioGroup: (element: VNode) => VNode
  /** The filter field. */
  readonly input: (field: VNode) => VNode
  /** A button that empties it; null while it is empty. */
  readonly clear: (button: VNode) => VNode | null
  /** Says that nothing matches; null otherwise. */
  readonly empty: (element: VNode) => VNode | null
}

/** Where a button of several goes its own way. */
export interface TriggerOptions {
  readonly openOnHover?: boolean
  readonly delay?: number
  readonly closeDelay?: number
}

export const Msg = tagged<MenuShape['messages']>()
export const Event = tagged<MenuShape['events']>()
