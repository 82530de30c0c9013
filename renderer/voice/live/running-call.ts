import { Effect } from 'effect'
import { command, subscription } from '#platform/page/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { GeminiLiveVoiceSession, VoiceSessionEvent } from './gemini-live-voice-session.ts'
import type { GeminiLiveVoiceConfig, VoiceToolCall } from './protocol.ts'
import type { BegunChats, VoiceToolResult } from './tool.ts'

/** The one of this page. Its code comes with the first. */
let running: GeminiLiveVoiceSession | null = null

/** Speaks with the service as long as somebody listens to it. */
export const voiceCall = subscription<VoiceSessionEvent, GeminiLiveVoiceConfig>('voice/Call', (emit, settings) => {
  let isOver = false
  import('./gemini-live-voice-session.ts').then(
    ({ GeminiLiveVoiceSession }) => {
      if (!isOver) running = new GeminiLiveVoiceSession(settings, emit)
    },
    (error) => emit({ kind: 'ended', error: messageOf(error), needsKey: false }),
  )
  return () => {
    isOver = true
    running?.disconnect()
    running = null
  }
})

/** Does something in the call that goes on, if one does. */
export const InCall = command<{ act: (call: GeminiLiveVoiceSession) => void }>('voice/InCall', ({ act }) =>
  Effect.sync(() => running && act(running)),
)

export const RunVoiceTool = command<{ call: VoiceToolCall; model: AppModel; begun: BegunChats }, VoiceToolResult>(
  'voice/RunTool',
  ({ begun, call, model }) =>
    Effect.flatMap(
      Effect.promise(() => import('./voice-tools.ts')),
      ({ runVoiceTool }) => runVoiceTool(call, model, begun),
    ),
)
