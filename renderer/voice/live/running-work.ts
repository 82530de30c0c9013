/*
 * Gathers running work from several places of the model into one list of entries with the same
 * fields. Chats come before subagents and jobs, so whoever takes only the first entries loses the
 * jobs first.
 */
import type { AppModel } from '../../app/model/app-model.ts'

/** What agents and commands do just now, the shown conversation first. */
export function listRunningWork(model: AppModel) {
  const { backgroundThreads, conversations, conversationId, cwd, jobs, streaming, subagents, submitting } = model
  // The shown conversation has its state at the top of the model, so it is put into the shape of a
  // background thread.
  const chats = [{ conversationId, cwd, streaming, submitting }, ...Object.values(backgroundThreads)]
  const isRunning = ({ status }: { readonly status: string }) => status === 'running'
  // A chat with an empty id is left out even while it streams.
  return [
    ...chats
      .filter((chat) => chat.conversationId && (chat.streaming || chat.submitting))
      .map((chat) => ({
        id: chat.conversationId,
        title: conversations.find(({ id }) => id === chat.conversationId)?.title ?? chat.conversationId,
        kind: 'chat',
        status: chat.streaming ? 'streaming' : 'submitting',
        detail: chat.cwd,
      })),
    ...subagents.filter(isRunning).map(({ id, description, agent, currentAction, status }) => ({
      id,
      title: description || agent || 'Subagent',
      kind: 'subagent',
      status,
      detail: currentAction,
    })),
    ...jobs.filter(isRunning).map(({ id, title, command, status }) => ({
      id,
      title: title || command || 'Background job',
      kind: 'job',
      status,
      detail: command,
    })),
  ]
}
