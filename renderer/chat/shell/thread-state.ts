import { derive } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'

/** What a conversation does, or what it wants of the person. */
export type ThreadState = 'waiting' | 'working' | 'failed' | 'current' | 'idle'

/** The conversations of which there is something to tell. Each part stays the same while nothing changes in it. */
export interface ThreadNews {
  readonly waiting: readonly string[]
  readonly working: readonly string[]
  readonly failedId: string
  /** The conversation that is open. */
  readonly currentId: string
}

export function threadNews(model: AppModel): ThreadNews {
  const { backgroundThreads, conversationId, jobs, messages, pendingPermissions, pendingQuestions } = model
  return {
    waiting: waitingIds(pendingPermissions, pendingQuestions),
    working: workingIds(model.streaming || model.submitting ? conversationId : '', backgroundThreads, jobs),
    failedId: messages.at(-1)?.errorText ? conversationId : '',
    currentId: conversationId,
  }
}

/** An agent that waits for an answer still works, but the person has to know that nothing goes on without them. */
export function threadRingState(id: string, { waiting, working, failedId, currentId }: ThreadNews): ThreadState {
  if (waiting.includes(id)) return 'waiting'
  if (working.includes(id)) return 'working'
  if (id === failedId) return 'failed'
  return id === currentId ? 'current' : 'idle'
}

const waitingIds = derive(
  (permissions: AppModel['pendingPermissions'], questions: AppModel['pendingQuestions']): readonly string[] =>
    [...permissions, ...questions].map(({ conversationId = '' }) => conversationId),
)

const workingIds = derive(
  (shownId: string, threads: AppModel['backgroundThreads'], jobs: AppModel['jobs']): readonly string[] => [
    shownId,
    ...Object.values(threads)
      .filter(({ streaming, submitting }) => streaming || submitting)
      .map(({ conversationId }) => conversationId),
    ...jobs.filter(({ status }) => status === 'running').map(({ conversationId }) => conversationId),
  ],
)
