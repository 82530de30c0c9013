/*
 * Draws the pane: header, tabs, inspector and the canvas on which the scene is attached. On each
 * drawing one frame is derived from the app's model and the last telemetry, and header, inspector
 * and scene all get that same frame, so they can't show different states. What people do goes to
 * the pane's own update through send, while closing the pane or opening another one goes to the
 * app through onMessage. Each focus is reached either by a tab or by the menu.
 */
import { type Here, Port } from '#platform/page/index.ts'
import { type Qwen4TelemetryFrame, type Qwen4VizFocus, qwen4ViewerFocusIds } from '#shared/contracts/qwen4-telemetry.ts'
import { modelHere } from '../../../app/model/local-model.ts'
import { AppMsg } from '../../../app/model/messages.ts'
import { PanelHeader } from '../../../ui/controls/rows/panel-header.tsx'
import { StyledTabs } from '../../../ui/controls/styled-tabs.tsx'
import type { StatusRingProps } from '../../../ui/primitives/status-ring.tsx'
import { ActionsMenu, placeActions } from './actions-menu.tsx'
import { AttachQwen4Scene } from './attach-scene.ts'
import { deriveQwen4TelemetryFrameFromAppModel } from './derive-frame.ts'
import { QWEN4_FOCUS_TEXTS } from './focus-texts.ts'
import { Qwen4Inspector } from './qwen4-inspector.tsx'
import { Msg, type Qwen4PaneShape } from './qwen4-shape.ts'
import { SidePane } from './side-pane.tsx'

type Shown = Here<Qwen4PaneShape>

/**
 * Keyed by phase, so the compiler asks for a word when a phase is added.
 */
const phaseLabels: Readonly<Record<Qwen4TelemetryFrame['phase'], string>> = {
  idle: 'Idle',
  booting: 'Starting',
  prefill: 'Reading',
  reasoning: 'Thinking',
  tool_call: 'Tool call',
  streaming: 'Writing',
  verifying: 'Checking',
  error: 'Failed',
}

/**
 * Only a failure gets a tone of its own. Each phase but idle and error counts as working, so a new
 * one would do so too.
 */
function ringOf(phase: Qwen4TelemetryFrame['phase']): StatusRingProps {
  const label = phaseLabels[phase]
  if (phase === 'error') return { state: 'semantic', tone: 'alert', label }
  return { state: phase === 'idle' ? 'idle' : 'working', label }
}

/** The others are in the menu, and have a tab while they show. */
const tabs: readonly Qwen4VizFocus[] = ['overview', 'hc_streams', 'hybrid_stack', 'moe_256', 'vision_mmproj']
/**
 * The tabs hand back a plain string. This check narrows it to a focus, and what fails it falls
 * back to the overview.
 */
const isFocus = (value: string): value is Qwen4VizFocus => qwen4ViewerFocusIds.some((id) => id === value)

/**
 * While the edge is dragged, SidePane tells the app each width, but only a committed one is sent
 * on as Resized, so the setting isn't saved for every step of the drag.
 */
export const Qwen4InferencePaneView = (here: Shown) => {
  const { model, props, send, id } = here
  const { accent, focus, isFrozen, selectedLayer } = model
  const { isPopout = false } = props
  // model.frame may still be null here. The seq that is passed is the pane's own, which goes on
  // growing when the host's count starts over.
  const frame = deriveQwen4TelemetryFrameFromAppModel(props.model, model.frame, model.seq, Date.now())
  const ring = ringOf(frame.phase)
  // Compared with false on purpose: when no local model is found the result is undefined, and the
  // pane then shows Qwen4 without the note about another model.
  const isOther = modelHere(props.model.localModel, props.model.selectedModel)?.server.isQwen4 === false
  // A pop-out has no side pane to widen, so it counts as expanded whatever the app's model says.
  const isExpanded = isPopout || props.model.rightPaneExpanded
  return (
    <SidePane
      {...props}
      mode="qwen4_inference"
      label="Qwen4 3D Inference Visualizer"
      onResized={({ widthPx, commit }) => commit && send(Msg.Resized({ widthPx }))}
    >
      <section
        class="vx-viz-pane"
        aria-label="Qwen4 view"
        data-accent={accent}
        data-focus={focus}
        data-phase={frame.phase}
        data-expanded={isExpanded ? 'true' : 'false'}
        data-frozen={isFrozen ? 'true' : 'false'}
        data-testid="app-qwen4-viz-pane"
      >
        <div class="vx-viz-top">
          <PanelHeader
            title="Qwen4"
            titleId={id('title')}
            ring={ring}
            testId="app-qwen4-viz-header"
            onClose={isPopout ? undefined : () => props.onMessage(AppMsg.ClosedViz({ pane: 'qwen4_inference' }))}
          >
            <span class="vx-viz-status" data-testid="app-qwen4-viz-status">
              {ring.label} <span>$0.00</span>
            </span>
            <PaneMenu {...here} />
          </PanelHeader>
        </div>
        <StyledTabs
          className="vx-viz-tabs"
          value={focus}
          tabs={qwen4ViewerFocusIds
            .filter((id) => tabs.includes(id) || id === focus)
            .map((value) => ({
              value,
              label: QWEN4_FOCUS_TEXTS[value].word,
              // The overview has no inspector: the panel is then false, which draws nothing, and
              // the scene stands alone.
              panel: () =>
                focus !== 'overview' && <Qwen4Inspector {...here} frame={frame} ring={ring} isOther={isOther} />,
            }))}
          testId="app-qwen4-viz-modes"
          onSelect={(value) => send(Msg.Qwen4VizSelectedFocus({ focus: isFocus(value) ? value : 'overview' }))}
        />
        {isOther && (
          <p class="vx-viz-note" data-testid="app-qwen4-viz-other">
            This is how Qwen4 is built. Your model is another one: only speed and tokens are its own.
          </p>
        )}
        <Port
          of={AttachQwen4Scene}
          args={{ data: frame, focus, selectedLayer, accent, isFrozen, showsLabels: false }}
          on={(event) => {
            // The two toggles carry nothing. What remains is a choice of focus, and the event
            // itself serves as the message, so a layer that it names reaches update as layerIndex.
            if (event.kind === 'toggled_accent') send(Msg.Qwen4VizToggledAccent())
            else if (event.kind === 'toggled_freeze') send(Msg.Qwen4VizToggledFreeze())
            else send(Msg.Qwen4VizSelectedFocus(event))
          }}
        >
          <div class="vx-viz-canvas" data-testid="app-qwen4-viz-canvas-host" />
        </Port>
      </section>
    </SidePane>
  )
}

/**
 * Offers the views that are missing from tabs, here ple_ngram and mtp_nextn. Once chosen, such a
 * view also gets a tab for as long as it is in focus, because the tabs let the current focus
 * through.
 */
const PaneMenu = ({ model, props, send }: Shown) => (
  <ActionsMenu
    label="More Qwen4 actions"
    testId="app-qwen4-viz-more"
    actions={[
      ...qwen4ViewerFocusIds
        .filter((focus) => !tabs.includes(focus))
        .map((focus) => ({
          value: `focus:${focus}`,
          label: QWEN4_FOCUS_TEXTS[focus].word,
          // Names no layer, so update picks the one that belongs to the view.
          run: () => send(Msg.Qwen4VizSelectedFocus({ focus })),
        })),
      {
        value: 'freeze',
        label: model.isFrozen ? 'Resume' : 'Freeze',
        separatorBefore: true,
        run: () => send(Msg.Qwen4VizToggledFreeze()),
      },
      { value: 'accent', label: 'Switch palette', run: () => send(Msg.Qwen4VizToggledAccent()) },
      ...placeActions(props, () => send(Msg.Qwen4VizRequestedPopout()), {
        value: 'surgery',
        label: 'Surgery 3D',
        // The other pane isn't part of this component's state, so the app has to open it.
        run: () => props.onMessage(AppMsg.OpenedViz({ pane: 'surgery_studio' })),
      }),
    ]}
  />
)
