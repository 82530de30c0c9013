import type { ComponentChildren, VNode } from 'preact'
import type { Orientation } from '../lists/navigation.ts'
import { initialTypeahead, type TypeaheadState } from '../lists/typeahead.ts'
import { type Attributes, amend, presentAttr, separatorAttrs } from '../parts.ts'
import type { InteractionType } from '../pointer.ts'
import {
  type Align,
  type AnchoredPlacement,
  type AnchoredPositionProps,
  arrowStyle,
  buildPositionerArgs,
  positionerStyle,
  type Side,
} from '../position/placement.ts'
import { openStateAttrs, type TransitionStatus, transitionStatus } from '../transition.ts'
import type { AnchoredPopupArgs } from './anchored-popup.ts'
import { OverlayBlocker } from './blocker.tsx'
import { overlayInsetStyle, topLayerPresence } from './top-layer.tsx'

/** What the views of menus and selects have in common. */

export interface ListPopupModel {
  /** On the screen, until it has left it. */
  mounted: boolean
  /** The opening has been drawn once. */
  started: boolean
  openMethod: InteractionType | null
  closeMethod: InteractionType | null
  /** Closed because the focus had gone elsewhere. */
  focusLeft: boolean
  /** The value of the highlighted entry. */
  active: string | null
  activeByKey: boolean
  typeahead: TypeaheadState
  /** The space bar is down; it acts when it comes up. */
  spaceDown: boolean
  placement: AnchoredPlacement | null
}

export const closedListPopup: ListPopupModel = {
  mounted: false,
  started: false,
  openMethod: null,
  closeMethod: null,
  focusLeft: false,
  active: null,
  activeByKey: false,
  typeahead: initialTypeahead,
  spaceDown: false,
  placement: null,
}

export interface ListPopupProps extends AnchoredPositionProps {
  open: boolean
  /** Puts the rest of the page out of reach while open; true when left out. */
  modal?: boolean
  highlightItemOnHover?: boolean
  /** How the owner has opened it, if it wasn't by the button. */
  openMethod?: InteractionType
  /** Gives the focus back to the button on closing; true when left out. */
  finalFocus?: boolean
  /** Keeps the popup at the end of its way out. */
  holdExit?: boolean
}

export interface ListPopupParts {
  readonly open: boolean
  readonly mounted: boolean
  readonly transitionStatus: TransitionStatus
  /** On which side of the button it is; `none` when it lies over it. */
  readonly side: Side | 'none'
  readonly align: Align
  readonly highlighted: string | null
  readonly openMethod: InteractionType | null
  /** Covers the page below an open popup, for lists that dim it. */
  readonly backdrop: (element: VNode) => VNode
  readonly arrow: (element: VNode) => VNode
  readonly group: (element: VNode, key: string) => VNode
  readonly groupLabel: (element: VNode, key: string) => VNode
  readonly separator: (element: VNode) => VNode
  /** Gets the focus on closing, in place of the button. */
  readonly finalFocus: (element: VNode) => VNode
}

interface ListPopupHere {
  readonly model: ListPopupModel
  readonly props: ListPopupProps
  readonly id: (name: string) => string
  readonly popupId: string
  readonly orientation?: Orientation
  /** It lies over the button. */
  readonly isOver?: boolean
  /** Opened by a pointer that only rests on the button: the page stays as it is. */
  readonly byHover?: boolean
}

export function listPopup({ model, props, id, popupId, orientation, isOver = false, byHover = false }: ListPopupHere) {
  const { open, topLayer = true } = props
  const { active, placement } = model
  const mounted = open || model.mounted
  const opening = { open, started: model.started, ending: model.mounted, holdExit: props.holdExit }
  const openMethod = props.openMethod ?? model.openMethod
  const modal = topLayer && props.modal !== false && !byHover
  const placedSide = placement?.side ?? props.side ?? 'bottom'
  const side = isOver ? 'none' : placedSide
  const align = placement?.align ?? props.align ?? 'center'
  const arrowId = id('arrow')
  const itemId = (value: string) => id(`item-${value}`)
  const stateAttrs = { ...openStateAttrs(opening), 'data-side': side, 'data-align': align }

  const parts: ListPopupParts = {
    open,
    mounted,
    transitionStatus: transitionStatus(opening),
    side,
    align,
    highlighted: open ? active : null,
    openMethod: open ? openMethod : null,
    backdrop: (element) =>
      topLayerPresence(
        amend(element, () => ({
          role: 'presentation',
          ...openStateAttrs(opening),
          style: overlayInsetStyle(topLayer, open && !byHover),
        })),
        { topLayer, shown: mounted },
      ),
    arrow: (element) =>
      amend(element, () => ({
        id: arrowId,
        'aria-hidden': 'true',
        'data-uncentered': presentAttr(placement?.arrowUncentered),
        'data-side': side,
        'data-align': align,
        style: arrowStyle(placedSide),
      })),
    group: (element, key) => amend(element, () => ({ role: 'group', 'aria-labelledby': id(`group-label-${key}`) })),
    groupLabel: (element, key) => amend(element, () => ({ id: id(`group-label-${key}`) })),
    separator: (element) =>
      amend(element, () => separatorAttrs(orientation === 'horizontal' ? 'vertical' : 'horizontal')),
    finalFocus: (element) => amend(element, () => ({ 'data-final-focus': popupId })),
  }

  return {
    parts,
    /** For the popup, beside its role and handlers. */
    popupAttrs: { ...stateAttrs, id: popupId, tabIndex: -1 } satisfies Attributes,
    itemAttrs: (value: string, disabled = false): Attributes => {
      const isActive = open && value === active
      return {
        id: itemId(value),
        tabIndex: isActive ? 0 : -1,
        'aria-disabled': disabled ? 'true' : undefined,
        'data-disabled': presentAttr(disabled),
        'data-highlighted': presentAttr(isActive),
        'data-value': value,
      }
    },
    /** The popup's outermost element, still without its port. */
    positioner: (element: VNode, further?: ComponentChildren) =>
      topLayerPresence(
        amend(element, ({ children }) => ({
          role: 'presentation',
          ...stateAttrs,
          'data-anchor-hidden': presentAttr(placement?.anchorHidden),
          inert: !open,
          style: positionerStyle(props.positionMethod), // the port adds to it, so it must stay the same
          children: [modal && <OverlayBlocker key="blocker" active={open} />, further, children as ComponentChildren],
        })),
        { topLayer, shown: true },
      ),
    /** For the port. */
    args: (triggerId: string): AnchoredPopupArgs => ({
      ...opening,
      position: buildPositionerArgs(props, {
        side: 'bottom',
        avoid: { fallbackAxisSide: 'none' },
        triggerId,
        arrowId,
      }),
      triggerId,
      popupId,
      modal,
      openMethod,
      closeMethod: model.closeMethod,
      active: active === null ? null : itemId(active),
      activeByKey: model.activeByKey,
      takesFocus: !byHover,
      finalFocus: props.finalFocus !== false,
      focusLeft: model.focusLeft,
    }),
  }
}
