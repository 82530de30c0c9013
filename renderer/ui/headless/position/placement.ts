import type { Edge, Edges, Rect } from './geometry.ts'

export type Align = 'start' | 'center' | 'end'
export type Side = Edge | 'inline-start' | 'inline-end'

/** Where a popup is to appear beside its anchor, as the callers of menus and selects say it. */
export interface AnchoredPositionProps {
  readonly side?: Side
  readonly align?: Align
  /** Between anchor and popup, in pixels. */
  readonly sideOffset?: number
  readonly alignOffset?: number
  /** What to do where there is too little room; each field has a default of its own. */
  readonly collisionAvoidance?: Partial<CollisionAvoidance>
  /** The area that the popup stays in: what is visible around it, an element's, or a given one. */
  readonly collisionBoundary?: Boundary
  /** Kept free along the edges of that area. */
  readonly collisionPadding?: number | Partial<Edges>
  /** Stay in view even when the anchor has left it. */
  readonly sticky?: boolean
  readonly arrowPadding?: number
  readonly positionMethod?: 'absolute' | 'fixed'
  /** Stay where the popup has opened. */
  readonly disableAnchorTracking?: boolean
  /** An element's id or a rectangle in the window, in place of the trigger. */
  readonly anchor?: string | Rect
  readonly topLayer?: boolean
}

export type Boundary = 'clipping-ancestors' | { readonly id: string } | Rect

export interface CollisionAvoidance {
  /** Appear on the other side, or move over the anchor. */
  readonly side: 'flip' | 'shift' | 'none'
  /** Line up with the anchor's other end, or move along it. */
  readonly align: 'flip' | 'shift' | 'none'
  /** Which of the two remaining sides to try first; `none` tries neither. */
  readonly fallbackAxisSide: 'start' | 'end' | 'none'
}

/** All of it settled. */
export interface PlacementOptions {
  readonly side: Side
  readonly align: Align
  readonly sideOffset: number
  readonly alignOffset: number
  readonly avoid: CollisionAvoidance
  readonly padding: Edges
  readonly sticky: boolean
  readonly arrowPadding: number
}

/** What `trackAnchoredPosition` needs. */
export interface PositionerArgs {
  /** Another finds its place; only sizes and the room are told to the style sheet. */
  readonly placedElsewhere?: boolean
  readonly options: PlacementOptions
  readonly method: 'absolute' | 'fixed'
  readonly boundary: Boundary
  readonly anchor: string | Rect
  readonly followsAnchor: boolean
  readonly arrowId: string
  readonly topLayer: boolean
}

export interface PositionerDefaults {
  readonly side: Edge
  readonly avoid?: Partial<CollisionAvoidance>
  readonly triggerId: string
  readonly arrowId: string
}

export function buildPositionerArgs(props: AnchoredPositionProps, defaults: PositionerDefaults): PositionerArgs {
  const { collisionPadding = 5 } = props
  const [every, given] = typeof collisionPadding === 'number' ? [collisionPadding, {}] : [0, collisionPadding]
  return {
    options: {
      side: props.side ?? defaults.side,
      align: props.align ?? 'center',
      sideOffset: props.sideOffset ?? 0,
      alignOffset: props.alignOffset ?? 0,
      avoid: { side: 'flip', align: 'flip', fallbackAxisSide: 'end', ...(props.collisionAvoidance ?? defaults.avoid) },
      padding: { top: every, right: every, bottom: every, left: every, ...given },
      sticky: props.sticky ?? false,
      arrowPadding: props.arrowPadding ?? 5,
    },
    method: props.positionMethod ?? 'absolute',
    boundary: props.collisionBoundary ?? 'clipping-ancestors',
    anchor: props.anchor ?? defaults.triggerId,
    followsAnchor: !props.disableAnchorTracking,
    arrowId: defaults.arrowId,
    topLayer: props.topLayer ?? true,
  }
}

/** What the page finds in the end, for the widget's attributes. */
export interface AnchoredPlacement {
  readonly side: Side
  readonly align: Align
  /** The anchor has been scrolled out of sight. */
  readonly anchorHidden: boolean
  /** The arrow can't point to the anchor's centre. */
  readonly arrowUncentered: boolean
}

/** Until the first measurement. */
export const positionerStyle = (method: 'absolute' | 'fixed' = 'absolute'): string =>
  `position:${method};inset:auto;margin:0;--available-width:100vw;--available-height:100vh`

export const arrowStyle = (side: Side): string =>
  side === 'top' || side === 'bottom'
    ? 'position:absolute;left:var(--ui-kit-arrow-x)'
    : 'position:absolute;top:var(--ui-kit-arrow-y)'
