import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { type AppMessage, isOfThisPage } from '../../app/model/transcript.ts'
import { describeActivityItem } from '../activity/describe-item.ts'
import type { WorkingRowProps } from './working-row.tsx'

/** What the rest of the program knows of a running turn. */
export interface TurnSurroundings {
  /** The name of the model that answers, unless the reply tells. */
  readonly modelName: string
  /** The agent has asked the person something, and waits. */
  readonly hasAsked: boolean
  /** No agent of this computer works on the conversation. */
  readonly restsHere: boolean
  /** What the server of a local model does while it starts. */
  readonly serverStart: Pick<WorkingRowProps, 'label' | 'detail'> | null
}

/** What stands below a reply that still grows; null while its last step shows what is going on. */
export function workingStatus(
  message: AppMessage,
  { modelName, hasAsked, restsHere, serverStart }: TurnSurroundings,
): WorkingRowProps | null {
  const { activity, servedName = modelName, statusDetail, statusPhase, text } = message
  // It may wait there for an answer.
  if (restsHere && !isOfThisPage(message)) return { label: 'Goes on at another computer', asIs: true }
  const running = activity.filter((item) => item.running && item.kind !== 'subagent')
  const saysWhoWaits = (item: ActivityItem) =>
    item.waitingPermission || describeActivityItem(item).category === 'question'
  if (running.some(saysWhoWaits)) return null
  if (hasAsked) return { label: 'Waits for your answer below', asIs: true }
  if (running.length > 0) return null
  // A status that comes while the model answers tells that it has fallen silent: the next word takes it away.
  if (statusPhase) {
    const isSentence = statusPhase.startsWith('Nothing heard')
    return { label: statusPhase, detail: statusDetail || (isSentence ? '' : servedName), asIs: isSentence }
  }
  if (text) return { label: 'Responding', detail: servedName }
  if (serverStart) return { ...serverStart, asIs: true }
  return { label: activity.length > 0 ? 'Working' : 'Starting', detail: servedName }
}
