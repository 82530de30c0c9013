import type { ComponentChildren, VNode } from 'preact'
import { tagged } from '#platform/page/index.ts'
import type { Orientation } from '../lists/navigation.ts'

export interface TabSpec {
  readonly value: string
  readonly disabled?: boolean
  /** Keeps its panel in the document, hidden, also before it is first shown. */
  readonly keepMounted?: boolean
}

/** On which side of the tab selected before the selected one lies. */
export type ActivationDirection = 'left' | 'right' | 'up' | 'down' | 'none'

/** What the caller draws the tabs with. */
export interface TabsParts {
  readonly value: string | null
  readonly orientation: Orientation
  readonly activationDirection: ActivationDirection
  readonly root: (element: VNode) => VNode
  readonly list: (element: VNode) => VNode
  /** Of a button or a link. */
  readonly tab: (element: VNode, value: string) => VNode
  /** Null, and not even built, while there is nothing to draw. */
  readonly panel: (build: () => VNode, value: string) => VNode | null
  /** Lies in the list. Its style tells where the selected tab is, as `--active-tab-left` and so on. */
  readonly indicator: (element: VNode) => VNode | null
}

export interface TabsShape {
  props: {
    value: string | null
    tabs: ReadonlyArray<TabSpec>
    orientation?: Orientation
    /** Arrow keys also select the tab that they lead to. */
    activateOnFocus?: boolean
    /** From the last tab on to the first; true when left out. */
    loopFocus?: boolean
    /** For tabs that don't say it themselves. */
    keepMounted?: boolean
    children: (parts: TabsParts) => ComponentChildren
  }
  shared: { above: { rtl: boolean } | null }
  model: {
    /** The one tab that the Tab key reaches. */
    highlighted: string | null
    /** One of the tabs has the focus. */
    focused: boolean
    /** Pressed with another button than the first, so not to be selected. */
    secondary: string | null
    /** The `value` that the rest of the model belongs to. */
    shown: string | null
    /** Their panels are on the way out. */
    leaving: ReadonlyArray<string>
    /** The shown panel has been drawn once. */
    started: boolean
    direction: ActivationDirection
    /** The indicator has a place. */
    indicator: boolean
    rtl: boolean
  }
  messages: {
    ClickedTab: { value: string }
    FocusedTab: { value: string }
    BlurredTab: {}
    PressedTab: { value: string; button: number }
    ReleasedPointer: {}
    PressedKey: { value: string; key: string }
    ChangedValue: {}
    MeasuredActiveTab: { sized: boolean }
    FoundDirection: { rtl: boolean }
  } & TabPanelMessages
  events: {
    /** Asks the owner for another `value`. */
    Selected: { value: string; activationDirection: ActivationDirection }
  }
}

export interface TabPanelMessages {
  RenderedFirstFrame: { value: string }
  FinishedTransition: { value: string }
}

export const Msg = tagged<TabsShape['messages']>()
export const Event = tagged<TabsShape['events']>()
