/*
 * Joins the telemetry hub and the pop-out window and offers them to the program as one feature.
 * Engine events, stream progress, telemetry and routes flow into the hub, whose frames go out to
 * the pages as events. Hub and pop-out ask each other: the window opens only while the hub is
 * active, an open window keeps frames coming, and the hub closes it when there is nothing left to
 * show. Pages reach both through the invokes.
 */
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { Qwen4ViewerSettings } from '#shared/contracts/qwen4-telemetry.ts'
import type { InferenceHudCalls } from '#shared/ipc/calls/inference-hud.ts'
import { type DesktopIpcChannel, DesktopIpcChannels } from '#shared/ipc/channels.ts'
import type { IdeEvent } from '#shared/ipc/events.ts'
import type { Feature } from '../../host/feature.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { createDesktopWindow } from '../../host/windows/desktop-window.ts'
import { Popout, popoutWindows } from './popout.ts'
import { Qwen4TelemetryHub, type TelemetryHubOptions } from './telemetry-hub.ts'

export interface InferenceHudHost {
  readonly prefs: Readonly<DesktopPrefs>
  applyPrefs(patch: Partial<DesktopPrefs>): Readonly<DesktopPrefs>
  readonly windowBus: {
    pushIdeEventToWeb(event: IdeEvent): void
    /** Only to the window that the person works in. */
    sendToFocusedRenderer(channel: DesktopIpcChannel, payload: unknown): void
  }
}

type HudOptions = Pick<TelemetryHubOptions, 'qwen4' | 'getHardwareReport'>

/** Shows the model of this computer at work, in the page or in a window of its own. */
export function inferenceHud(options: HudOptions, current: () => InferenceHudHost) {
  // The host is looked up for each event instead of being kept, as are the preferences below.
  const tell = (event: IdeEvent) => current().windowBus.pushIdeEventToWeb(event)
  const hub = new Qwen4TelemetryHub({
    ...options,
    getSelectedModel: () => current().prefs.selectedModel,
    pushFrame: (frame) => tell({ kind: 'qwen4_inference_telemetry', frame }),
    // The pop-out is made further down. That works because this runs when a frame is due, not
    // while the hub is constructed.
    isPoppedOut: () => popout.isOpen(),
    onNonQwen4ModelSelected: () => popout.closeIfOpen(),
  })
  const popout = new Popout({
    open: () => createDesktopWindow({ kind: 'popout', ...popoutWindows.inferenceHud }),
    mayOpen: () => hub.isQwen4Active(),
    onChange: (poppedOut) => tell({ kind: 'qwen4_inference_popout', poppedOut }),
  })

  const answers = invokeFamily<InferenceHudCalls, InferenceHudHost>({
    qwen4InferenceGetState: ({ prefs }) => ({
      active: hub.isQwen4Active(),
      poppedOut: popout.isOpen(),
      qwen4Viewer: viewerSettings(prefs),
      frame: hub.getLatestFrame(),
    }),
    qwen4InferenceSetSubscribed(_, said) {
      // What a page sends is unchecked, so anything but true itself counts as no.
      const subscribed = said.subscribed === true
      const frame = hub.setSubscribed(subscribed)
      return { subscribed, active: hub.isQwen4Active(), frame }
    },
    qwen4InferenceSetPrefs(host, { accentMode, defaultFocus, widthPx }) {
      // Whoever stores them checks each value.
      const chosen = {
        qwen4ViewerAccent: accentMode,
        qwen4ViewerDefaultFocus: defaultFocus,
        qwen4ViewerWidthPx: widthPx,
      }
      // Answer and event are made from what applyPrefs gives back, not from the request, so the
      // pages show the values that hold now.
      const qwen4Viewer = viewerSettings(host.applyPrefs(chosen as Partial<DesktopPrefs>))
      tell({ kind: 'qwen4_inference_prefs', qwen4Viewer })
      return { qwen4Viewer }
    },
    qwen4InferenceSetPopout: (_, { poppedOut }) => ({ poppedOut: popout.setPoppedOut(poppedOut === true) }),
  })

  const toggle = () => {
    // The menu item can be chosen with any model; without an active Qwen4 it does nothing.
    if (!hub.isQwen4Active()) return
    const event: IdeEvent = { kind: 'qwen4_inference_toggle' }
    current().windowBus.sendToFocusedRenderer(DesktopIpcChannels.IDE_EVENT, event)
  }
  return {
    menu: { view: [{ label: 'Toggle Inference HUD', accelerator: 'CmdOrCtrl+Shift+I', click: toggle }] },
    onInferenceRoute: (route) => hub.setRemoteInferenceRoute(route),
    invokes: answers(current),
    onEngineEvent: (event) => hub.recordEngineEvent(event),
    onStreamProgress: (progress) => hub.recordStreamProgress(progress),
    onTelemetry: (request) => hub.recordTurnTelemetry(request),
    onPrefsChange({ selectedModel }, before) {
      // Other preferences change too, such as the viewer's own, and mustn't push a frame or close
      // the window. The host's preferences must hold the new model by now, since the hub reads
      // them again to decide whether it is still active.
      if (selectedModel !== before.selectedModel) hub.notifySelectedModelChanged(selectedModel)
    },
  } satisfies Feature
}

const viewerSettings = (prefs: Readonly<DesktopPrefs>): Qwen4ViewerSettings => ({
  accentMode: prefs.qwen4ViewerAccent,
  defaultFocus: prefs.qwen4ViewerDefaultFocus,
  widthPx: prefs.qwen4ViewerWidthPx,
})
