import { isAgentTavikModelId, isQwen4ModelId } from '#shared/models/model-ids.ts'
import type { AppModel, VizPane } from './app-model.ts'
import type { AppMessage } from './transcript.ts'

/** Which pane that shows a model from inside stands beside the conversation. The one of Qwen4 rests while another model answers. */
export function shownViz(model: AppModel): VizPane | null {
  const { rightPaneMode: mode } = model
  if (mode === 'qwen4_inference') return canShowQwen4Viz(model) ? mode : null
  return mode === 'surgery_studio' ? mode : null
}

/** Whether Qwen4 is what answers, or what just has. */
export function canShowQwen4Viz(model: AppModel): boolean {
  const { localModel, messages, selectedModel, sessionModelExplicitlyChanged } = model
  if (isQwen4ModelId(selectedModel)) return true
  if (isAgentTavikModelId(selectedModel) && localModel?.qwen4?.installed) return true
  const latest = messages.findLast((message) => modelOf(message) !== '')
  const answering = model.streaming ? messages.findLast((message) => message.streaming && modelOf(message)) : undefined
  return (
    (answering && isQwen4(answering)) || (!sessionModelExplicitlyChanged && latest !== undefined && isQwen4(latest))
  )
}

const modelOf = ({ role, stats, model }: AppMessage) => (role === 'assistant' && (stats?.model || model)?.trim()) || ''
const isQwen4 = (message: AppMessage) => isQwen4ModelId(modelOf(message))
