/*
 * Holds the state of the Qwen4 pane and decides what each message does to it. Messages come from
 * the view, from the scene and from the host by way of qwen4News; update returns the new model,
 * and where needed a command that saves a setting or an event for the app. Focus and selected
 * layer are tied together: choosing one may move the other.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import {
  defaultQwen4ViewerSettings,
  type Qwen4ViewerSettings,
  type Qwen4VizFocus,
  qwen4ModelCard,
} from '#shared/contracts/qwen4-telemetry.ts'
import { AppMsg } from '../../../app/model/messages.ts'
import { PopOutViz, SaveQwen4VizPrefs } from '../commands.ts'
import { qwen4News } from '../qwen4-news.ts'
import type { Qwen4PaneShape } from './qwen4-shape.ts'
import { Qwen4InferencePaneView } from './qwen4-view.tsx'
import type { VizPaneProps } from './side-pane.tsx'

const Event = tagged<Qwen4PaneShape['events']>()

/**
 * Trunk layers count from 0, so their number is the first index after them, which the draft head
 * has.
 */
const draftLayer = qwen4ModelCard.trunkLayers
const layerOf = (index: number) => Math.min(draftLayer, Math.max(0, Math.round(index)))

/** The layer that goes with a view, when it has one of its own. */
function layerFor(focus: Qwen4VizFocus, layer: number): number {
  // Views without a layer of their own keep the selected one. Only hybrid_stack can't keep the
  // draft head, which is no part of the stack, and goes to layer 3 instead.
  if (focus === 'ple_ngram') return qwen4ModelCard.pleLayerIndex
  if (focus === 'mtp_nextn') return draftLayer
  return focus === 'hybrid_stack' && layer === draftLayer ? 3 : layer
}

/**
 * The way back from layerFor: two layers have a view of their own, and any other layer leads from
 * the overview to the stack.
 */
function focusFor(layer: number, focus: Qwen4VizFocus): Qwen4VizFocus {
  if (layer === draftLayer) return 'mtp_nextn'
  if (layer === qwen4ModelCard.pleLayerIndex) return 'ple_ngram'
  return focus === 'overview' ? 'hybrid_stack' : focus
}

/** Shows Qwen4 while it answers: a picture of its parts, and what they do just now. */
const Qwen4Pane = component<Qwen4PaneShape>('Qwen4Pane', {
  init: () => ({
    focus: defaultQwen4ViewerSettings.defaultFocus,
    accent: defaultQwen4ViewerSettings.accentMode,
    selectedLayer: 1,
    isFrozen: false,
    detailsOpen: false,
    frame: null,
    seq: 0,
  }),
  // Much may have happened since.
  keep: { as: () => '', restore: (model) => set(model, { frame: null }) },
  subscriptions: (_, { isPopout = false }) => [qwen4News({ isPopout })],
  update: {
    // The scene may name a layer; tabs and menu don't, and then layerFor finds one. Only the focus
    // is saved, not the layer.
    Qwen4VizSelectedFocus: (model, { focus, layerIndex = layerFor(focus, model.selectedLayer) }) => [
      set(model, { focus, selectedLayer: layerOf(layerIndex) }),
      SaveQwen4VizPrefs({ defaultFocus: focus }),
    ],
    Qwen4VizSelectedLayer: (model, { layerIndex }) => {
      // Brought into range first, so that the focus is judged by the layer really shown: 99
      // becomes the draft head and opens mtp_nextn.
      const selectedLayer = layerOf(layerIndex)
      const focus = focusFor(selectedLayer, model.focus)
      return [set(model, { selectedLayer, focus }), SaveQwen4VizPrefs({ defaultFocus: focus })]
    },
    Qwen4VizToggledDetails: (model, { open }) => set(model, { detailsOpen: open }),
    Qwen4VizToggledFreeze: (model) => set(model, { isFrozen: !model.isFrozen }),
    Qwen4VizToggledAccent: (model) => {
      const accent = model.accent === 'cyan' ? 'monochrome' : 'cyan'
      return [set(model, { accent }), SaveQwen4VizPrefs({ accentMode: accent })]
    },
    Qwen4VizRequestedPopout: (model) => [model, PopOutViz({ pane: 'qwen4_inference' })],
    // The model has no width of its own: the app holds it, and here it is only saved.
    Resized: (model, { widthPx }) => [model, SaveQwen4VizPrefs({ widthPx })],
    // After seq 57, a host that begins again at 1 gives 58, while a frame numbered 60 gives 60.
    Qwen4VizTelemetryReceived: (model, { frame }) => set(model, { frame, seq: Math.max(model.seq + 1, frame.seq) }),
    // The saved width belongs to the app, so it leaves as an event, marked as final.
    Opened: (model, settings) => [
      showAs(model, settings),
      Event.Told({ message: AppMsg.RightPaneResized({ widthPx: settings.widthPx, commit: true }) }),
    ],
    Qwen4VizPrefsSynced: showAs,
  },
  view: Qwen4InferencePaneView,
})

/**
 * Saves nothing, because these settings come from the host. It has to stay a function declaration:
 * the component above takes it as a handler before this line is reached.
 */
function showAs(model: Qwen4PaneShape['model'], { accentMode, defaultFocus }: Qwen4ViewerSettings) {
  return set(model, { accent: accentMode, focus: defaultFocus })
}

/**
 * The app's messages leave the pane as Told events and are unpacked here.
 */
export const Qwen4InferencePane = (props: VizPaneProps) => (
  <Qwen4Pane {...props} onTold={({ message }) => props.onMessage(message)} />
)
