import type { ComponentChildren, VNode } from 'preact'
import { tagged } from '#platform/page/index.ts'
import type { Orientation } from '../lists/navigation.ts'

/** What the caller draws the slider with. */
export interface SliderParts {
  readonly value: number
  readonly dragging: boolean
  readonly disabled: boolean
  readonly orientation: Orientation
  readonly root: (element: VNode) => VNode
  /** Shows the value. */
  readonly output: (element: VNode) => VNode
  /** Where the pointer moves the thumb; as long as the way that its middle goes, but for border and padding. */
  readonly control: (element: VNode) => VNode
  readonly track: (element: VNode) => VNode
  /** The part of the track up to the thumb, from `--slider-indicator-start` and as long as `--slider-indicator-size`. */
  readonly indicator: (element: VNode) => VNode
  /** Its middle is at `--slider-thumb-position`. The input takes the keys. */
  readonly thumb: (element: VNode, input: VNode) => VNode
}

export interface SliderShape {
  props: {
    value: number
    min?: number
    max?: number
    step?: number
    /** For Page Up and Page Down, and for arrows with Shift. */
    largeStep?: number
    orientation?: Orientation
    disabled?: boolean
    children: (parts: SliderParts) => ComponentChildren
  }
  shared: { above: { rtl: boolean } | null }
  model: {
    pressed: boolean
    /** The last value of the drag that is under way. */
    moved: number | null
    /** Keys have moved it since it was last pressed. */
    keyed: boolean
    rtl: boolean
  }
  messages: {
    PressedKey: { key: string; shift: boolean }
    /** The input has changed by itself, as screen readers make it. */
    UpdatedThumb: { value: string }
    FoundDirection: { rtl: boolean }
  } & SliderPointerMessages
  events: {
    /** Asks the owner for another `value`, also during a drag. */
    Moved: { value: number }
    /** The person is done with it. */
    Committed: { value: number }
  }
}

export interface SliderPointerMessages {
  PressedPointer: { fraction: number; onThumb: boolean }
  MovedPointer: { fraction: number }
  ReleasedPointer: {}
}

export const Msg = tagged<SliderShape['messages']>()
export const Event = tagged<SliderShape['events']>()
