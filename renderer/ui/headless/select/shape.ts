import type { ComponentChildren, VNode } from 'preact'
import { tagged } from '#platform/page/index.ts'
import type { AnchoredPopupMessages } from '../overlay/anchored-popup.ts'
import type { PressRelease } from '../overlay/list-pointer.ts'
import type { ListPopupModel, ListPopupParts, ListPopupProps } from '../overlay/list-popup.tsx'
import type { InteractionType } from '../pointer.ts'

export interface SelectItem {
  readonly value: string
  readonly label: string
  readonly disabled?: boolean
}

/** Why a select opens or closes. */
export type OpenChangeReason =
  | 'trigger-press'
  | 'list-navigation'
  | 'item-press'
  | 'outside-press'
  | 'escape-key'
  | 'focus-out'
  | 'close-press'
  | 'cancel-open'
  | 'window-resize'
  | 'none'

export interface SelectShape {
  props: SelectProps
  model: SelectModel
  messages: {
    PressedTrigger: { by: InteractionType }
    ReleasedPress: { release: PressRelease }
    PressedTriggerKey: { key: string }
    ClickedLabel: {}

    /** In the popup. */
    PressedKey: { key: string }
    ReleasedSpace: {}
    TabbedBack: {}
    CompletedWaitBeforeResetTyping: {}
    PointedAt: { value: string | null }
    ClickedItem: { value: string; by: InteractionType }
    PressedDismiss: {}

    /** The hidden field that a form sees. */
    FocusedInput: {}
    Autofilled: { text: string }
  } & SelectPortMessages
  events: {
    /** Ask the owner for another `open`. */
    RequestedOpen: { reason: OpenChangeReason }
    RequestedClose: { reason: OpenChangeReason }
    /** Asks the owner for another `value`; also when it is the same. */
    Picked: { value: string }
    /** The same with `values`: one more, at the end, or one less. */
    PickedValues: { values: readonly string[] }
    /** The popup has come to rest. */
    Settled: { open: boolean }
  }
}

export interface SelectModel extends ListPopupModel {
  /** There was no room for the list over the button, this time. */
  readonly fellBack: boolean
  /** The list can be scrolled this way. */
  readonly scrollUp: boolean
  readonly scrollDown: boolean
}

export interface SelectPortMessages extends AnchoredPopupMessages {
  FellBack: {}
  ChangedScrollArrows: { up: boolean; down: boolean }
  ScrolledByArrow: {}
  /** These two happen to a list that lies over the button. */
  FocusedTrigger: {}
  ResizedWindow: {}
}

export interface SelectProps extends ListPopupProps {
  /** In the order of the list. */
  items: ReadonlyArray<SelectItem>
  value?: string | null
  /** In place of `value`: any number of options is selected, and the list stays open while some are picked. */
  values?: readonly string[]
  /** Shown while nothing is selected. */
  placeholder?: string
  disabled?: boolean
  /** Opens, but picks nothing. */
  readOnly?: boolean
  required?: boolean
  /** For a form around it. */
  name?: string
  form?: string
  autoComplete?: string
  /** The button's. */
  id?: string
  /** The list lies over the button, with the selected option where the button shows it; true when left out. */
  alignItemWithTrigger?: boolean
  /** What screen readers call the hidden button that closes the list. */
  dismissLabel?: string
  children: (parts: SelectParts) => ComponentChildren
}

/** What the caller draws the select with, the button first. */
export interface SelectParts extends ListPopupParts {
  readonly alignedWithTrigger: boolean
  /** Nothing is selected, or only what stands for nothing: the empty text. */
  readonly placeholder: boolean
  /** A text that names the select. */
  readonly label: (element: VNode) => VNode
  /** Shows what is selected. */
  readonly trigger: (button: VNode) => VNode
  /** The labels of what is selected, unless the caller has drawn something else. */
  readonly value: (element: VNode) => VNode
  readonly icon: (element: VNode) => VNode
  /** Is placed beside the button and holds the popup; null while there is nothing to draw. */
  readonly positioner: (element: VNode) => VNode | null
  readonly popup: (element: VNode) => VNode
  /** What scrolls in the popup, when it isn't the popup itself. */
  readonly list: (element: VNode) => VNode
  readonly item: (element: VNode, value: string) => VNode
  /** The part of an option that is to lie over the button's text. */
  readonly itemText: (element: VNode) => VNode
  /** Scroll the list while the pointer rests on them; null while there is no more that way. */
  readonly scrollUpArrow: (element: VNode) => VNode | null
  readonly scrollDownArrow: (element: VNode) => VNode | null
  /** Marks a selected option; null for all others. */
  readonly itemIndicator: (element: VNode, value: string) => VNode | null
}

/** In the order in which they were picked. */
export const selectedValues = ({ value, values }: Pick<SelectProps, 'value' | 'values'>): readonly string[] =>
  values ?? (typeof value === 'string' ? [value] : [])

export const Msg = tagged<SelectShape['messages']>()
export const Event = tagged<SelectShape['events']>()
