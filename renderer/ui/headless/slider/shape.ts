import type { ComponentChildren, VNode } from 'preact'
import { tagged } from '#platform/page/index.ts'
import type { Orientation } from '../lists/navigation.ts'
import type { ThumbCollision } from './thumbs.ts'

/** One number, or one for each thumb. */
export type SliderValue = number | readonly number[]

/** What the caller draws the slider with. */
export interface SliderParts {
  /** One for each thumb, from the lowest up. */
  readonly values: readonly number[]
  /** The thumb that has the focus, or -1. */
  readonly activeThumbIndex: number
  readonly dragging: boolean
  readonly disabled: boolean
  readonly orientation: Orientation
  readonly root: (element: VNode) => VNode
  /** Shows the value. */
  readonly output: (element: VNode) => VNode
  /** Where the pointer moves the thumbs; as long as the way that its middle goes, but for border and padding. */
  readonly control: (element: VNode) => VNode
  readonly track: (element: VNode) => VNode
  /** The part of the track up to the only thumb or between the outer ones, from `--slider-indicator-start` and as long as `--slider-indicator-size`. */
  readonly indicator: (element: VNode) => VNode
  /** Its middle is at `--slider-thumb-position`. The input takes the keys. Of several, each needs its index. */
  readonly thumb: (element: VNode, input: VNode, index?: number) => VNode
}

export interface SliderShape {
  props: {
    value: SliderValue
    min?: number
    max?: number
    step?: number
    /** For Page Up and Page Down, and for arrows with Shift. */
    largeStep?: number
    /** Neighbouring thumbs are at least so far apart. */
    minStepsBetweenValues?: number
    thumbCollisionBehavior?: ThumbCollision
    orientation?: Orientation
    disabled?: boolean
    children: (parts: SliderParts) => ComponentChildren
  }
  shared: { above: { rtl: boolean } | null }
  model: {
    /** The thumb that has the focus, or -1. */
    active: number
    /** The thumb that is being dragged, or -1. */
    pressed: number
    /** When that began. */
    pressedValues: readonly number[]
    /** The last value of the drag that is under way. */
    moved: SliderValue | null
    /** Keys have moved it since it was last pressed. */
    keyed: boolean
    rtl: boolean
  }
  messages: {
    PressedKey: { index: number; key: string; shift: boolean }
    /** The input has changed by itself, as screen readers make it. */
    UpdatedThumb: { index: number; value: string }
    FocusedThumb: { index: number }
    BlurredThumb: { index: number }
    FoundDirection: { rtl: boolean }
  } & SliderPointerMessages
  events: {
    /** Asks the owner for another `value`, also during a drag. */
    Moved: { value: SliderValue }
    /** The person is done with it. */
    Committed: { value: SliderValue }
  }
}

export interface SliderPointerMessages {
  PressedPointer: { index: number; fraction: number; onThumb: boolean }
  MovedPointer: { fraction: number }
  ReleasedPointer: {}
}

export const Msg = tagged<SliderShape['messages']>()
export const Event = tagged<SliderShape['events']>()
