import type { ComponentChildren, VNode } from 'preact'
import { component, Port, port, set, type Tagged, tagged } from '#platform/page/index.ts'
import { setStyleProps } from './document/inline-style.ts'
import { amend, amendDrawn, ownElement, presentAttr } from './parts.ts'
import {
  followTransition,
  frameScheduler,
  openStateAttrs,
  type TransitionState,
  type TransitionStatus,
  transitionStatus,
} from './transition.ts'

/** What the caller draws the widget with. */
export interface CollapsibleParts {
  readonly open: boolean
  readonly disabled: boolean
  /** The panel is there: open, or on its way out. */
  readonly mounted: boolean
  readonly transitionStatus: TransitionStatus
  readonly root: (element: VNode) => VNode
  readonly trigger: (button: VNode) => VNode
  /** Null while there is nothing to draw. */
  readonly panel: (element: VNode) => VNode | null
}

interface CollapsibleShape {
  props: {
    open: boolean
    disabled?: boolean
    /** Keeps the closed panel in the document, hidden by its attribute or, with `css`, by the style sheet alone. */
    keepMounted?: boolean | 'css'
    /** Does so too, and lets the browser's search find what is in it: then it asks to be opened. */
    hiddenUntilFound?: boolean
    /** Keeps the panel at the end of its way out. */
    holdExit?: boolean
    children: (parts: CollapsibleParts) => ComponentChildren
  }
  model: {
    mounted: boolean
    started: boolean
    ending: boolean
    /** While the panel grows or shrinks. */
    size: PanelSize | null
  }
  messages: { ClickedTrigger: {} } & PanelMessages
  events: {
    /** Asks the owner for another `open`. */
    Toggled: { open: boolean }
    /** The panel has come to rest. */
    Settled: { open: boolean }
  }
}

interface PanelMessages {
  MeasuredPanel: { size: PanelSize }
  RenderedFirstFrame: {}
  RenderedSize: {}
  FinishedTransition: { open: boolean }
  MatchedFind: {}
}

/** In pixels. */
interface PanelSize {
  readonly height: number
  readonly width: number
}

const Msg = tagged<CollapsibleShape['messages']>()
const Event = tagged<CollapsibleShape['events']>()

/**
 * A button and a panel that it opens and closes. The panel grows to its own size, which the style sheet finds in
 * `--collapsible-panel-height` and `--collapsible-panel-width`.
 */
export const Collapsible = component<CollapsibleShape>('Collapsible', {
  init: ({ open }) => ({ mounted: open, started: open, ending: false, size: null }),
  update: {
    ClickedTrigger: (model, _, { open, disabled }) => (disabled ? model : [model, Event.Toggled({ open: !open })]),
    // What the browser scrolls to has to stand there.
    MatchedFind: (model, _, { open, disabled }) =>
      open || disabled ? model : [set(model, { started: true }), Event.Toggled({ open: true })],
    MeasuredPanel: (model, { size }) => set(model, { size, mounted: true, ending: false }),
    RenderedFirstFrame: (model, _, { open }) => (open ? set(model, { started: true }) : model),
    RenderedSize: (model, _, { open }) => (!open && model.mounted ? set(model, { ending: true }) : model),
    FinishedTransition: (model, { open }, props) => {
      if (open !== props.open) return model
      if (open) return [set(model, { size: null }), Event.Settled({ open })]
      if (!model.ending || props.holdExit) return model
      return [set(model, { mounted: false, started: false, ending: false, size: null }), Event.Settled({ open })]
    },
  },
  view: ({ model, props, send, id }) => {
    const { open, disabled = false, hiddenUntilFound, keepMounted, holdExit } = props
    const { started, ending, size } = model
    const state = { open, started, ending, holdExit }
    const stateAttrs = { ...openStateAttrs(state), 'data-disabled': presentAttr(disabled) }
    const mounted = open || model.mounted
    const triggers: Array<VNode> = []
    let panelId: string | undefined

    const drawn = props.children({
      open,
      disabled,
      mounted,
      transitionStatus: transitionStatus(state),
      root: (element) => amend(element, () => stateAttrs),
      trigger: (button) => {
        const trigger = amend(button, () => ({
          type: 'button',
          disabled,
          'aria-expanded': open ? 'true' : 'false',
          'aria-disabled': undefined,
          'data-panel-open': presentAttr(open),
          'data-disabled': stateAttrs['data-disabled'],
          'data-starting-style': stateAttrs['data-starting-style'],
          'data-ending-style': stateAttrs['data-ending-style'],
          onClick: () => send(Msg.ClickedTrigger()),
        }))
        triggers.push(trigger)
        return trigger
      },
      panel: (element) => {
        if (!mounted && !keepMounted && !hiddenUntilFound) return null
        const panel = amend(element, (own) => ({
          ...stateAttrs,
          id: own.id ?? id('panel'),
          hidden: mounted ? false : hiddenUntilFound ? 'until-found' : keepMounted !== 'css',
          // What is inert isn't searched.
          inert: !open && (mounted || !hiddenUntilFound),
          style: `--collapsible-panel-height:${length(size?.height)};--collapsible-panel-width:${length(size?.width)}`,
        }))
        panelId = ownElement(panel).props.id
        return (
          <Port key={element.key} of={TrackPanel} args={state} on={send}>
            {panel}
          </Port>
        )
      },
    })
    if (open) for (const trigger of triggers) amendDrawn(trigger, { 'aria-controls': panelId })
    return drawn
  },
})

const length = (pixels: number | undefined) => (pixels === undefined ? 'auto' : `${pixels}px`)

/** Tells the component how far the panel's way in or out is. */
const TrackPanel = port<Tagged<PanelMessages>, TransitionState>('ui/Collapsible/TrackPanel', (panel, args, emit) => {
  let state = args
  let lastStep = 0
  const nextFrame = frameScheduler(panel.ownerDocument.defaultView)
  const follower = followTransition(
    panel,
    () => panel,
    nextFrame,
    (open) => emit(Msg.FinishedTransition({ open })),
  )

  /** The browser animates only from a look that it has painted. */
  const afterPainting = (step: () => void) => {
    const mine = ++lastStep
    nextFrame(() => nextFrame(() => mine === lastStep && step()))
  }
  const moveIn = () => {
    emit(Msg.MeasuredPanel({ size: contentSize(panel) }))
    afterPainting(() => state.open && !state.started && emit(Msg.RenderedFirstFrame()))
  }
  const moveOut = () => {
    emit(Msg.MeasuredPanel({ size: contentSize(panel) }))
    afterPainting(() => !state.open && emit(Msg.RenderedSize()))
  }

  /** The browser shows what it has found. Unless the owner opens the panel, it is hidden again. */
  const found = (event: Event) => {
    if (event.target !== panel) return
    emit(Msg.MatchedFind())
    setTimeout(() => nextFrame(() => !state.open && panel.isConnected && panel.setAttribute('hidden', 'until-found')))
  }
  panel.addEventListener('beforematch', found)

  if (state.open && !state.started) moveIn()
  return {
    change: (next, before) => {
      state = next
      if (next.open !== before.open) {
        if (!next.open) moveOut()
        else if (!next.started || next.ending) moveIn()
      }
      follower.follow(before, next)
    },
    detach: () => {
      panel.removeEventListener('beforematch', found)
      lastStep++
      follower.cancel()
    },
  }
})

/** The size that the panel would have without limits. Content that is aligned to another side would be cut off. */
function contentSize(panel: HTMLElement): PanelSize {
  const alignments = ['justify-content', 'align-items', 'align-content', 'justify-items']
  const restore = setStyleProps(panel, Object.fromEntries(alignments.map((name) => [name, 'initial'])), 'important')
  const size = { height: panel.scrollHeight, width: panel.scrollWidth }
  restore()
  return size
}
