import { set } from '#platform/page/index.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppRequest, AppStep } from '../model/app-shape.ts'
import { removeBackgroundThread, snapshotBackgroundThread } from '../model/background-threads.ts'
import { FollowThread } from '../model/commands/page.ts'

/** Takes over a turn that was begun as if its conversation were shown. What is on screen stays as it is. */
export function leaveBehind(model: AppModel, [begun, ...requests]: AppStep): AppStep {
  const { conversations, nextSeq, sentPrompts } = begun
  const backgroundThreads = removeBackgroundThread(snapshotBackgroundThread(begun), model.conversationId)
  return [set(model, { conversations, nextSeq, sentPrompts, backgroundThreads }), ...requests.filter(isForChat)]
}

/** The transcript that is on screen stays where it is. */
const isForChat = (request: AppRequest | false | null | undefined) =>
  !(request && 'run' in request && request.run === FollowThread().run)
