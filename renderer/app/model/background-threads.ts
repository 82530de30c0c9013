import type { AppModel } from './app-model.ts'
import type { AppMessage, BackgroundThread } from './transcript.ts'

type Threads = AppModel['backgroundThreads']

/**
 * The conversations in the background when the shown one is left. It joins them while its turn runs, and always without
 * an account; otherwise it can be loaded again.
 */
export function snapshotBackgroundThread(model: AppModel): Threads {
  const { conversationId, activeTurnId, submitting, streaming, cwd, earlier, lastSyncedSeq, messages, undone } = model
  const isWhole = messages.length > 0 && !messages.some(({ isPartial }) => isPartial)
  const keeps = submitting || streaming || (model.authState === 'local_only' && isWhole)
  if (!conversationId || !keeps) return model.backgroundThreads
  const thread: BackgroundThread = {
    conversationId,
    activeTurnId,
    submitting,
    streaming,
    cwd,
    lastSyncedSeq,
    messages: backgroundMessages(messages),
    ...(earlier && { earlier }),
    ...(undone && { undone }),
  }
  return { ...model.backgroundThreads, [conversationId]: thread }
}

export function removeBackgroundThread(threads: Threads, conversationId: string): Threads {
  if (!(conversationId in threads)) return threads
  const { [conversationId]: _, ...others } = threads
  return others
}

/** In the background nothing of a reply is held back. */
function backgroundMessages(messages: readonly AppMessage[]): readonly AppMessage[] {
  const last = messages.at(-1)
  if (last?.role !== 'assistant' || last.text === last.rawText) return messages
  return messages.with(-1, { ...last, text: last.rawText })
}
