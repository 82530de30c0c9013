import { Effect } from 'effect'
import { command, subscription } from '#platform/page/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { CallEvent, VoiceCall } from './call.ts'
import type { CallSettings, ToolCall } from './protocol.ts'
import type { BegunChats, ToolResult } from './tool.ts'

/** The one of this page. Its code comes with the first. */
let running: VoiceCall | null = null

/** Speaks with the service as long as somebody listens to it. */
export const voiceCall = subscription<CallEvent, CallSettings>('voice/Call', (emit, settings) => {
  let isOver = false
  import('./call.ts').then(
    ({ VoiceCall }) => {
      if (!isOver) running = new VoiceCall(settings, emit)
    },
    (error) => emit({ kind: 'ended', error: messageOf(error), needsKey: false }),
  )
  return () => {
    isOver = true
    running?.close()
    running = null
  }
})

/** Does something in the call that goes on, if one does. */
export const InCall = command<{ act: (call: VoiceCall) => void }>('voice/InCall', ({ act }) =>
  Effect.sync(() => running && act(running)),
)

export const RunVoiceTool = command<{ call: ToolCall; model: AppModel; begun: BegunChats }, ToolResult>(
  'voice/RunTool',
  ({ begun, call, model }) =>
    Effect.flatMap(
      Effect.promise(() => import('./voice-tools.ts')),
      ({ runVoiceTool }) => runVoiceTool(call, model, begun),
    ),
)
