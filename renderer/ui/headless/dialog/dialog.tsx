import type { ComponentChildren, VNode } from 'preact'
import { component, Port, set, share, type Tagged, tagged } from '#platform/page/index.ts'
import { OverlayBlocker } from '../overlay/blocker.tsx'
import type { OpeningMessages } from '../overlay/opening.ts'
import { topLayerPresence } from '../overlay/top-layer.tsx'
import { amend, amendDrawn, noSelectStyle, presentAttr } from '../parts.ts'
import { type InteractionType, pointerKind } from '../pointer.ts'
import { openStateAttrs, type TransitionStatus, transitionStatus } from '../transition.ts'
import { TrackDialog } from './track-dialog.ts'

/** Why a dialog closes. */
export type DialogCloseReason =
  'trigger-press' | 'outside-press' | 'escape-key' | 'close-press' | 'focus-out' | 'close-watcher'

/**
 * `true`: nothing else can be used or scrolled until it is closed. `trap-focus`: only the Tab key stays inside. `false`: it
 * stands beside the page, and closes when the focus leaves it.
 */
export type Modality = boolean | 'trap-focus'

interface DialogShape {
  props: {
    open: boolean
    /** True when left out. */
    modal?: Modality
    /** Above everything else on the page; true when left out. Otherwise it is never modal. */
    topLayer?: boolean
    /** Neither presses beside the dialog close it nor the focus that leaves it. */
    disablePointerDismissal?: boolean
    /** The button that it belongs to, when it wasn't opened by one of its own. */
    triggerId?: string | null
    /** How the owner has opened it, if it wasn't by a button. */
    openMethod?: InteractionType | null
    /** Keeps the closed dialog in the document. */
    keepMounted?: boolean
    /** Dims the page once more when it opens above another dialog. */
    forceRenderBackdrop?: boolean
    /** Whether the dialog around it knows of it; true when left out. */
    nested?: boolean
    /** Moves the focus inside on opening; true when left out. */
    initialFocus?: boolean
    /** Moves the focus back on closing; true when left out. */
    finalFocus?: boolean
    /** The popup's. */
    id?: string
    /** Keeps the popup at the end of its way out. */
    holdExit?: boolean
    children: (parts: DialogParts) => ComponentChildren
  }
  shared: { outer: { open: boolean } | null }
  model: {
    /** On the screen, until it has left it. */
    mounted: boolean
    /** The opening has been drawn once. */
    started: boolean
    /** How many dialogs are open above it. */
    nestedOpen: number
    /** The id of the button that has opened it. */
    trigger: string | null
    closeReason: DialogCloseReason | null
    openMethod: InteractionType | null
    closeMethod: InteractionType | null
  }
  messages: {
    /** `triggerId` is the button's own id, `key` the one that it has been given if it had none. */
    ClickedTrigger: { triggerId: string | null; key: string; by: InteractionType }
    ClickedClose: { by: InteractionType }
    ChangedNested: { count: number }
  } & DialogPortMessages
  events: {
    /** Ask the owner for another `open`. */
    RequestedOpen: { triggerId: string | null }
    RequestedClose: { reason: DialogCloseReason }
    /** The popup has come to rest. */
    Settled: { open: boolean }
  }
}

export interface DialogPortMessages extends OpeningMessages {
  PressedEscape: {}
  PressedOutside: { by: InteractionType }
  FocusedOutside: {}
  CancelledCloseWatcher: {}
}

/** What the caller draws the dialog with. */
export interface DialogParts {
  readonly open: boolean
  readonly mounted: boolean
  readonly transitionStatus: TransitionStatus
  readonly nested: boolean
  readonly nestedDialogs: number
  readonly openMethod: InteractionType | null
  readonly trigger: (button: VNode) => VNode
  /** Holds all that follows; null while there is nothing to draw. */
  readonly portal: (element: VNode) => VNode | null
  /** Dims the page; null above another dialog, which has done so already. */
  readonly backdrop: (element: VNode) => VNode | null
  /** Places the popup and scrolls it. */
  readonly viewport: (element: VNode) => VNode
  readonly popup: (element: VNode) => VNode
  readonly title: (heading: VNode) => VNode
  readonly description: (element: VNode) => VNode
  readonly close: (button: VNode) => VNode
  /** Gets the focus on opening. */
  readonly initialFocus: (element: VNode) => VNode
  /** Gets the focus on closing. */
  readonly finalFocus: (element: VNode) => VNode
}

const Msg = tagged<DialogShape['messages']>()
const Event = tagged<DialogShape['events']>()

/** Dialogs inside a dialog tell it how many of them are open. */
const Nest = share<{ open: boolean }, number>('Dialog')

const portalStyle =
  'max-width:none;max-height:none;margin:0;padding:0;border:0;overflow:visible;background:transparent;color:inherit'

const inTopLayer = 'position:fixed;inset:0;width:auto;height:0'
const inPlace = 'position:static;inset:auto;width:auto;height:auto'

/** A popup above everything else, which usually has to be dealt with before the page can be used again. */
export const Dialog = component<DialogShape>('Dialog', {
  init: () => ({
    mounted: false,
    started: false,
    nestedOpen: 0,
    trigger: null,
    closeReason: null,
    openMethod: null,
    closeMethod: null,
  }),
  reads: { outer: Nest },
  reports: [[Nest, ({ nestedOpen }, { open, nested }) => (open && nested !== false ? 1 + nestedOpen : 0)]],
  shares: {
    as: Nest,
    value: (_, { open }) => ({ open }),
    collect: (counts: ReadonlyArray<number>) =>
      Msg.ChangedNested({ count: counts.reduce((sum, count) => sum + count, 0) }),
  },
  update: {
    ClickedTrigger: (model, { triggerId, key, by }, props) => {
      const current = props.triggerId ?? model.trigger
      if (props.open && (current === null || current === key)) return requestClose(model, 'trigger-press', by)
      return [set(model, { trigger: key, closeReason: null, openMethod: by }), Event.RequestedOpen({ triggerId })]
    },
    ClickedClose: (model, { by }, { open }) => (open ? requestClose(model, 'close-press', by) : model),
    PressedEscape: (model, _, props) =>
      isTopmost(model, props) ? requestClose(model, 'escape-key', 'keyboard') : model,
    PressedOutside: (model, { by }, props) =>
      isTopmost(model, props) && !props.disablePointerDismissal ? requestClose(model, 'outside-press', by) : model,
    FocusedOutside: (model, _, props) =>
      isTopmost(model, props) && modalityOf(props) === false && !props.disablePointerDismissal
        ? requestClose(model, 'focus-out', null)
        : model,
    CancelledCloseWatcher: (model, _, props) =>
      isTopmost(model, props) ? requestClose(model, 'close-watcher', null) : model,
    ChangedNested: (model, { count }) => set(model, { nestedOpen: count }),
    ShowedPopup: (model) => set(model, { mounted: true, closeReason: null, closeMethod: null }),
    RenderedFirstFrame: (model, _, { open }) => (open ? set(model, { started: true }) : model),
    FinishedTransition: (model, { open }, props) => {
      if (open !== props.open) return model
      if (open) return [model, Event.Settled({ open })]
      if (!model.mounted || props.holdExit) return model
      return [set(model, { mounted: false, started: false, openMethod: null }), Event.Settled({ open })]
    },
  },
  view: ({ model, props, send, id }) => {
    const { open, outer } = props
    const { nestedOpen } = model
    const opening = { open, started: model.started, ending: model.mounted, holdExit: props.holdExit }
    const mounted = open || model.mounted
    const openMethod = props.openMethod ?? model.openMethod
    const popupId = props.id ?? id('popup')
    const modality = modalityOf(props)
    const stateAttrs = {
      ...openStateAttrs(opening),
      'data-nested': presentAttr(outer !== null),
      'data-nested-dialog-open': presentAttr(nestedOpen > 0),
    }
    const currentTrigger = props.triggerId ?? model.trigger
    let triggers = 0
    let popup: VNode | undefined
    let titleId: string | undefined
    let descriptionId: string | undefined

    const drawn = props.children({
      open,
      mounted,
      transitionStatus: transitionStatus(opening),
      nested: outer !== null,
      nestedDialogs: nestedOpen,
      openMethod: open ? openMethod : null,
      trigger: (button) =>
        amend(button, (own) => {
          const key = own.id ?? id(`trigger-${++triggers}`)
          const isCurrent = open && (currentTrigger ?? key) === key
          return {
            id: key,
            type: 'button',
            'aria-haspopup': 'dialog',
            'aria-expanded': isCurrent ? 'true' : 'false',
            'aria-controls': isCurrent ? popupId : undefined,
            'data-popup-open': presentAttr(isCurrent),
            onClick: (event: MouseEvent) =>
              send(Msg.ClickedTrigger({ triggerId: own.id ?? null, key, by: clickType(event) })),
          }
        }),
      portal: (element) => {
        if (!mounted && !props.keepMounted) return null
        const portal = amend(element, ({ children }) => ({
          style: `${props.topLayer === false ? inPlace : inTopLayer};${portalStyle}`,
          children: [
            modality === true && <OverlayBlocker key="blocker" active={open} />,
            children as ComponentChildren,
          ],
        }))
        return (
          <Port
            key={element.key}
            of={TrackDialog}
            args={{
              ...opening,
              modality,
              popupId,
              triggerId: currentTrigger,
              dismissible: !props.disablePointerDismissal,
              initialFocus: props.initialFocus !== false,
              finalFocus: props.finalFocus !== false,
              openMethod,
              closeMethod: model.closeMethod,
              closedFromOutside: model.closeReason === 'outside-press' || model.closeReason === 'focus-out',
            }}
            on={send}
          >
            {topLayerPresence(portal, { topLayer: props.topLayer, shown: mounted })}
          </Port>
        )
      },
      backdrop: (element) =>
        outer && !props.forceRenderBackdrop
          ? null
          : amend(element, () => ({
              ...openStateAttrs(opening),
              role: 'presentation',
              style: open ? noSelectStyle : `${noSelectStyle};pointer-events:none`,
            })),
      viewport: (element) =>
        amend(element, () => ({
          ...stateAttrs,
          role: 'presentation',
          style: open ? undefined : 'pointer-events:none',
        })),
      popup: (element) => {
        popup = amend(element, () => ({
          ...stateAttrs,
          id: popupId,
          role: 'dialog',
          'aria-modal': modality === false ? undefined : 'true',
          tabIndex: -1,
          inert: !open,
          style: `--nested-dialogs:${nestedOpen}`,
        }))
        return popup
      },
      title: (heading) =>
        amend(heading, (own) => {
          titleId = own.id ?? id('title')
          return { id: titleId }
        }),
      description: (element) =>
        amend(element, (own) => {
          descriptionId = own.id ?? id('description')
          return { id: descriptionId }
        }),
      close: (button) =>
        amend(button, () => ({
          type: 'button',
          onClick: (event: MouseEvent) => send(Msg.ClickedClose({ by: clickType(event) })),
        })),
      initialFocus: (element) => amend(element, () => ({ autofocus: props.initialFocus !== false })),
      finalFocus: (element) => amend(element, () => ({ 'data-final-focus': popupId })),
    })
    if (popup) amendDrawn(popup, { 'aria-labelledby': titleId, 'aria-describedby': descriptionId })
    return drawn
  },
})

type Model = DialogShape['model']

const modalityOf = ({
  modal = true,
  topLayer,
}: {
  readonly modal?: Modality
  readonly topLayer?: boolean
}): Modality => (topLayer === false ? false : modal)

const isTopmost = ({ nestedOpen }: Model, { open }: { readonly open: boolean }) => open && nestedOpen === 0

const requestClose = (
  model: Model,
  reason: DialogCloseReason,
  by: InteractionType | null,
): readonly [Model, Tagged<DialogShape['events']>] => [
  set(model, { closeReason: reason, closeMethod: by }),
  Event.RequestedClose({ reason }),
]

const clickType = (event: MouseEvent) => pointerKind((event as PointerEvent).pointerType)
