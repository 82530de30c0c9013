import { set } from '#platform/page/index.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import { collapse, cutTo } from '../../../base/one-line.ts'
import { conversationTitleFromText } from '../../../session/conversation-title.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { removeBackgroundThread } from '../../model/background-threads.ts'
import { noFilesShown } from '../../model/chat-info.ts'
import { LoadAppConversation } from '../../model/commands/conversations.ts'
import { lastMessageId } from '../../model/transcript.ts'
import { readSentPrompt } from '../compose-prompt.ts'
import { showToast } from '../show-toast.ts'

type RevertedEvent = Extract<AgentWorkerEvent, { kind: 'reverted' }>

/** The end of a conversation was taken back, or put back: what stands here is another than it, unless its words stay. */
export function followRevert(model: AppModel, event: RevertedEvent): AppStep {
  const { conversationId = model.conversationId, keepsWords, putBack, skippedFiles } = event
  const [next, ...requests] = keepsWords
    ? [conversationId === model.conversationId ? followFiles(model, event) : model]
    : loadAnew(putBack ? model : withoutFirstTitle(model, conversationId), conversationId)
  if (skippedFiles.length === 0) return [next, ...requests]
  const [told, ...further] = showToast(next, leftAsItIs(skippedFiles))
  return [told, ...requests, ...further]
}

/** What the last turn has done to files is undone, or put back. That can be seen until somebody goes on. */
export const followFiles = (model: AppModel, { putBack }: Pick<RevertedEvent, 'putBack'>): AppModel =>
  set(model, { undoneAfter: putBack ? null : lastMessageId(model.messages) })

function loadAnew(model: AppModel, conversationId: string): AppStep {
  const { authAccountId: accountId, backgroundThreads } = model
  if (conversationId !== model.conversationId) {
    return [set(model, { backgroundThreads: removeBackgroundThread(backgroundThreads, conversationId) })]
  }
  if (!conversationId) return [model]
  const gen = model.conversationLoadGen + 1
  return [
    set(model, { conversationLoadGen: gen, loadingConversationId: conversationId, ...noFilesShown }),
    LoadAppConversation({ accountId, conversationId, gen }),
  ]
}

/** The shown conversation loses the name that its only prompt gave it; the next one names it. */
function withoutFirstTitle(model: AppModel, conversationId: string): AppModel {
  const [prompt, ...others] = model.messages.filter(({ role }) => role === 'user')
  if (conversationId !== model.conversationId || !prompt || others.length > 0) return model
  const title = conversationTitleFromText(readSentPrompt(prompt).prompt)
  return set(model, {
    conversations: model.conversations.map((known) =>
      known.id === model.conversationId && known.title === title ? { ...known, title: '' } : known,
    ),
  })
}

/** It has that name again when the prompt is put back. */
export function withFirstTitle(model: AppModel): AppModel {
  const prompt = model.messages.find(({ role }) => role === 'user')
  const summary = model.conversations.find(({ id }) => id === model.conversationId)
  if (!prompt || !summary || summary.title.trim()) return model
  const named = { ...summary, title: conversationTitleFromText(readSentPrompt(prompt).prompt) }
  return set(model, { conversations: model.conversations.map((known) => (known === summary ? named : known)) })
}

/** What a turn has done and nobody has taken back. */
export function leftAsItIs(files: readonly string[], commands: readonly string[] = []): string {
  const names = files.map((path) => path.slice(path.search(/[^\\/]*$/)))
  return [
    files.length > 0 && `Changed since or too large, so left as they are: ${inShort(names)}`,
    commands.length > 0 &&
      `Perhaps not undone in full: ${inShort(commands.map((line) => cutTo(collapse(line), LONGEST_COMMAND)))}`,
  ]
    .filter(Boolean)
    .join('. ')
}

const MOST_NAMED = 3
const LONGEST_COMMAND = 40

function inShort(names: readonly string[]): string {
  const others = names.length - MOST_NAMED
  return names.slice(0, MOST_NAMED).join(', ') + (others > 0 ? ` and ${others} more` : '')
}
