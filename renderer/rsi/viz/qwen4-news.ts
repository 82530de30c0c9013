/*
 * Brings the host's news into the pane as messages: telemetry frames, changed settings and, once
 * at the start, the state so far. Without a bridge it does nothing, and the pane lives on what the
 * app knows.
 */
import { type Message, subscription } from '#platform/page/index.ts'
import { decodeQwen4VizPrefs } from '#shared/contracts/qwen4-telemetry.ts'
import { recordOf } from '#shared/json/fields.ts'
import { getIdeBridge } from '../../host-bridge/ide-bridge.ts'
import { decodeQwen4TelemetryFrame } from './pane/decode-frame.ts'
import { Msg, type Qwen4PaneShape } from './pane/qwen4-shape.ts'

/** The host tells what the model does as long as somebody listens. A pop-out it tells anyway. */
export const qwen4News = subscription<Message<Qwen4PaneShape>, { isPopout: boolean }>(
  'vantrel/Qwen4News',
  (emit, { isPopout }) => {
    const bridge = getIdeBridge()
    if (!bridge) return
    // Both ways in, events and the first answer, pass through here, and a frame that can't be
    // decoded is dropped.
    const hear = (told: unknown) => {
      const frame = decodeQwen4TelemetryFrame(told)
      if (frame) emit(Msg.Qwen4VizTelemetryReceived({ frame }))
    }
    const listen = (subscribed: boolean) => {
      if (!isPopout) bridge.invokeIde('qwen4InferenceSetSubscribed', { subscribed }).catch(() => {}) // it's only slower
    }
    const stop = bridge.onIdeEvent?.((told) => {
      const event = recordOf(told)
      if (event?.kind === 'qwen4_inference_telemetry') hear(event.frame)
      if (event?.kind === 'qwen4_inference_prefs') emit(Msg.Qwen4VizPrefsSynced(decodeQwen4VizPrefs(event.qwen4Viewer)))
    })
    // Comes after the handler is in place, so the first events find a listener.
    listen(true)
    bridge.invokeIde('qwen4InferenceGetState').then(
      ({ ok, frame, qwen4Viewer }) => {
        // Settings go before the frame.
        if (!ok) return
        emit(Msg.Opened(decodeQwen4VizPrefs(qwen4Viewer)))
        hear(frame)
      },
      () => {}, // the page knows enough by itself
    )
    // Stops hearing first, then tells the host.
    return () => {
      stop?.()
      listen(false)
    }
  },
)
