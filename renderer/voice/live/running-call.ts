import { Effect } from 'effect'
import { command, subscription } from '#platform/page/index.ts'
import { type CallEvent, VoiceCall } from './call.ts'
import type { CallSettings } from './protocol.ts'

/** The one of this page. */
let running: VoiceCall | null = null

/** Speaks with the service as long as somebody listens to it. */
export const voiceCall = subscription<CallEvent, CallSettings>('voice/Call', (emit, settings) => {
  const call = new VoiceCall(settings, emit)
  running = call
  return () => call.close()
})

/** Does something in the call that goes on, if one does. */
export const InCall = command<{ act: (call: VoiceCall) => void }>('voice/InCall', ({ act }) =>
  Effect.sync(() => running && act(running)),
)
