import { tagged } from '#platform/page/index.ts'
import type { Qwen4TelemetryFrame, Qwen4ViewerSettings, Qwen4VizFocus } from '#shared/contracts/qwen4-telemetry.ts'
import type { AppMsg } from '../../../app/model/messages.ts'
import type { VizPaneProps } from './side-pane.tsx'

export interface Qwen4PaneShape {
  props: VizPaneProps
  model: {
    focus: Qwen4VizFocus
    /** 40 is the draft head. */
    selectedLayer: number
    accent: Qwen4ViewerSettings['accentMode']
    isFrozen: boolean
    detailsOpen: boolean
    /** What the host told last. */
    frame: Qwen4TelemetryFrame | null
    /** Grows with every frame, also when the host begins anew. */
    seq: number
  }
  messages: Qwen4PaneMessages
  events: { Told: { message: AppMsg } }
}

interface Qwen4PaneMessages {
  Qwen4VizSelectedFocus: { focus: Qwen4VizFocus; layerIndex?: number }
  Qwen4VizSelectedLayer: { layerIndex: number }
  Qwen4VizToggledDetails: { open: boolean }
  Qwen4VizToggledFreeze: {}
  Qwen4VizToggledAccent: {}
  Qwen4VizRequestedPopout: {}
  /** The person has let go of the pane's edge. */
  Resized: { widthPx: number }
  Qwen4VizTelemetryReceived: { frame: Qwen4TelemetryFrame }
  /** How the person left the pane the last time. */
  Opened: Qwen4ViewerSettings
  /** It was changed in another window, or here. */
  Qwen4VizPrefsSynced: Qwen4ViewerSettings
}
export const Msg = tagged<Qwen4PaneMessages>()
