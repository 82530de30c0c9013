import type { ComponentChildren, VNode } from 'preact'
import { tagged } from '#platform/page/index.ts'
import type { Orientation } from '../lists/navigation.ts'
import type { AnchoredPopupMessages } from '../overlay/anchored-popup.ts'
import type { PressRelease } from '../overlay/list-pointer.ts'
import type { ListPopupModel, ListPopupParts, ListPopupProps } from '../overlay/list-popup.tsx'
import type { InteractionType } from '../pointer.ts'

export interface MenuItem {
  readonly value: string
  readonly label: string
  readonly disabled?: boolean
  /** Picking it closes the menu; true when left out. */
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
  | 'cancel-open'

export interface MenuShape {
  props: MenuProps
  model: ListPopupModel & {
    openReason: MenuOpenReason | null
    /** Epoch ms. */
    openedAt: number
    /** Tells the style sheet to skip the animation. */
    instant: 'click' | 'dismiss' | null
  }
  messages: {
    PressedTrigger: { by: InteractionType }
    ReleasedPress: { release: PressRelease }
    PressedTriggerKey: { key: string }
    EnteredTrigger: {}
    LeftTrigger: {}
    CompletedWaitBeforeHoverOpen: {}
    CompletedWaitBeforeHoverClose: {}

    /** In the popup. */
    PressedKey: { key: string; rtl: boolean }
    ReleasedSpace: {}
    CompletedWaitBeforeResetTyping: {}
    PointedAt: { value: string | null }
    ClickedItem: { value: string; by: InteractionType }
  } & MenuPortMessages
  events: {
    /** Ask the owner for another `open`. */
    RequestedOpen: { reason: MenuOpenReason }
    RequestedClose: { reason: MenuOpenReason }
    Picked: { value: string }
    Highlighted: { value: string | null; reason: 'keyboard' | 'pointer' | 'none' }
    /** The popup has come to rest. */
    Settled: { open: boolean }
  }
}

export interface MenuPortMessages extends AnchoredPopupMessages {
  TabbedOut: {}
  LeftHoverArea: {}
  ReturnedToHoverArea: {}
}

export interface MenuProps extends ListPopupProps {
  /** In the order of the popup. */
  items: ReadonlyArray<MenuItem>
  disabled?: boolean
  /** From the last item on to the first; true when left out. */
  loopFocus?: boolean
  orientation?: Orientation
  /** Also opens when the pointer rests on the button. */
  openOnHover?: boolean
  /** Before it opens so, in ms. */
  delay?: number
  /** Before it closes again when the pointer has left, in ms. */
  closeDelay?: number
  /** The popup's. */
  id?: string
  children: (parts: MenuParts) => ComponentChildren
}

/** What the caller draws the menu with, the button first. */
export interface MenuParts extends ListPopupParts {
  readonly trigger: (button: VNode) => VNode
  /** Is placed beside the button and holds the popup; null while there is nothing to draw. */
  readonly positioner: (element: VNode) => VNode | null
  readonly popup: (element: VNode) => VNode
  readonly item: (element: VNode, value: string) => VNode
}

export const Msg = tagged<MenuShape['messages']>()
export const Event = tagged<MenuShape['events']>()
