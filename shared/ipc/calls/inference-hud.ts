import type { Qwen4TelemetryFrame, Qwen4ViewerSettings } from '../../contracts/qwen4-telemetry.ts'

/** The view of the local model at work: what it shows, how, and in which window. */
export interface InferenceHudCalls {
  qwen4InferenceGetState(): {
    active: boolean
    poppedOut: boolean
    qwen4Viewer: Qwen4ViewerSettings
    frame: Qwen4TelemetryFrame | null
  }
  /** Frames come while a page is subscribed. */
  qwen4InferenceSetSubscribed(said: { subscribed: boolean }): {
    subscribed: boolean
    active: boolean
    frame: Qwen4TelemetryFrame | null
  }
  qwen4InferenceSetPrefs(said: Partial<Qwen4ViewerSettings>): { qwen4Viewer: Qwen4ViewerSettings }
  qwen4InferenceSetPopout(said: { poppedOut: boolean }): { poppedOut: boolean }
}
