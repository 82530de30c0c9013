import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import type { ToolCall } from './protocol.ts'
import type { CodingChat } from './tool.ts'

/** A chat that the assistant has asked for and that hasn't begun yet. */
export interface AwaitedChat {
  readonly call: ToolCall
  readonly chat: CodingChat
  /** Conversations that were there before it. */
  readonly known: readonly string[]
}

export const awaitChat = (call: ToolCall, chat: CodingChat, { conversations }: AppModel): AwaitedChat => ({
  ...{ call, chat },
  known: conversations.map(({ id }) => id),
})

/** Begins the chat as a person would. Unless they want to see it, the page is back before anything is drawn. */
export function beginChat({ conversationId, openOnScreen, prompt }: CodingChat, model: AppModel): readonly AppMsg[] {
  const show = (id: string) => (id ? AppMsg.SelectedConversation({ id }) : AppMsg.StartedNewConversation())
  const isShown = conversationId !== '' && conversationId === model.conversationId
  const submit = AppMsg.SubmittedRichComposer({ prompt, attachments: [], action: 'steer' })
  if (isShown) return [submit]
  if (openOnScreen) return [AppMsg.ClosedSettings(), show(conversationId), submit]
  return [show(conversationId), submit, show(model.conversationId)]
}

/** Its id, once it runs. The assistant may begin several at once, and the person one besides. */
export function findBegunChat({ chat, known }: AwaitedChat, model: AppModel): string | undefined {
  const isBegun = (id: string) =>
    (chat.conversationId ? id === chat.conversationId : !known.includes(id)) &&
    messagesOf(model, id).findLast(({ role }) => role === 'user')?.text === chat.prompt
  return [model.conversationId, ...Object.keys(model.backgroundThreads)].find(
    (id) => id !== '' && isBegun(id) && isAtWork(model, id),
  )
}

export function isAtWork(model: AppModel, id: string): boolean {
  const chat = id === model.conversationId ? model : model.backgroundThreads[id]
  return chat !== undefined && (chat.streaming || chat.submitting)
}

const messagesOf = (model: AppModel, id: string) =>
  id === model.conversationId ? model.messages : (model.backgroundThreads[id]?.messages ?? [])

const LONGEST_SUMMARY = 320

/** Tells the assistant how a chat has ended. */
export function endNote(model: AppModel, id: string): string {
  const reply = messagesOf(model, id).at(-1)
  const title = model.conversations.find((conversation) => conversation.id === id)?.title ?? id
  const chat = `[Live Coding Chat Update] "${title}" [conversationId=${id}]`
  if (reply?.errorText) return `${chat} hit an error: ${reply.errorText.slice(0, LONGEST_SUMMARY)}.`
  const summary = reply?.rawText.trim().slice(0, LONGEST_SUMMARY) || '(completed with tool actions)'
  return `${chat} finished. Reply summary: ${summary}.`
}

const BEGINS_WITHIN_MS = 5000
/** A chat that hasn't begun until then was refused. */
export const WaitForChat = command('voice/WaitForChat', () => Effect.sleep(BEGINS_WITHIN_MS))
