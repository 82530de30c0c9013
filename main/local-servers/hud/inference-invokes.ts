/*
 * Answers the calls by which a page reads the state of the local model's view, subscribes to its
 * frames, changes its settings or moves it to its own window. Hub and pop-out come with the host
 * at each call, so nothing is kept here between calls. A change of settings is also sent to the
 * pages as an event.
 */
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { Qwen4ViewerSettings } from '#shared/contracts/qwen4-telemetry.ts'
import type { IdeEvent } from '#shared/ipc/events.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { Popout } from './popout.ts'
import type { Qwen4TelemetryHub } from './telemetry-hub.ts'

/** The source of the view, and the window that it can have for itself. */
export interface InferenceHud {
  readonly hub: Qwen4TelemetryHub
  readonly popout: Popout
}

export interface InferenceHudHost {
  readonly inferenceHud: InferenceHud
  readonly prefs: Readonly<DesktopPrefs>
  applyPrefs(patch: Partial<DesktopPrefs>): Readonly<DesktopPrefs>
  readonly windowBus: { pushIdeEventToWeb(event: IdeEvent): void }
}

/** The view of the local model at work: what it shows, how, and in which window. */
export const inferenceInvokes = invokeFamily<InferenceHudHost>({
  // The frame is null whenever the hub isn't active, even if the last turn has left figures.
  qwen4InferenceGetState: ({ inferenceHud: { hub, popout }, prefs }) => ({
    ok: true,
    active: hub.isQwen4Active(),
    poppedOut: popout.isOpen(),
    qwen4Viewer: viewerSettings(prefs),
    frame: hub.getLatestFrame(),
  }),
  qwen4InferenceSetSubscribed({ inferenceHud: { hub } }, params) {
    // Anything but true itself, a missing value included, ends the subscription.
    const subscribed = params.subscribed === true
    const frame = hub.setSubscribed(subscribed)
    return { ok: true, subscribed, active: hub.isQwen4Active(), frame }
  },
  qwen4InferenceSetPrefs(host, { accentMode, defaultFocus, widthPx }) {
    // Whoever stores them checks each value.
    const chosen = { qwen4ViewerAccent: accentMode, qwen4ViewerDefaultFocus: defaultFocus, qwen4ViewerWidthPx: widthPx }
    // Read back from the result of applyPrefs, so that answer and event agree with the preferences
    // in force.
    const qwen4Viewer = viewerSettings(host.applyPrefs(chosen as Partial<DesktopPrefs>))
    host.windowBus.pushIdeEventToWeb({ kind: 'qwen4_inference_prefs', qwen4Viewer })
    return { ok: true, qwen4Viewer }
  },
  qwen4InferenceSetPopout: ({ inferenceHud: { popout } }, params) => ({
    ok: true,
    poppedOut: popout.setPoppedOut(params.poppedOut === true),
  }),
})

const viewerSettings = (prefs: Readonly<DesktopPrefs>): Qwen4ViewerSettings => ({
  accentMode: prefs.qwen4ViewerAccent,
  defaultFocus: prefs.qwen4ViewerDefaultFocus,
  widthPx: prefs.qwen4ViewerWidthPx,
})
