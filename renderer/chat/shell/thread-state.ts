import { derive } from '#platform/page/index.ts'
import type { ChatStates } from '#shared/contracts/chat-state.ts'
import type { AppModel } from '../../app/model/app-model.ts'

/** How the chats are, as the main process tells it. When a turn begins in the open one, the page knows that first. */
export const threadStates = ({ chatStates, conversationId, streaming, submitting }: AppModel): ChatStates =>
  withTurnOf(streaming || submitting ? conversationId : '', chatStates)

const withTurnOf = derive(
  (busyId: string, states: ChatStates): ChatStates =>
    busyId === '' || states[busyId] === 'waiting' ? states : { ...states, [busyId]: 'working' },
)
