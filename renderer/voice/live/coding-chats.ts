import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { NamedChat } from './find-named.ts'
import type { VoiceToolCall } from './protocol.ts'
import type { BegunChats } from './tool.ts'

/** A chat that the assistant has asked for and that hasn't begun yet. */
export interface AwaitedChat extends NamedChat {
  readonly call: VoiceToolCall
  readonly prompt: string
  readonly openOnScreen: boolean
}

const MOST_REMEMBERED = 20

export const recordDispatchedConversation = (begun: BegunChats, { id, title, cwd }: NamedChat): BegunChats =>
  [{ id, title, cwd }, ...begun.filter((chat) => chat.id !== id)].slice(0, MOST_REMEMBERED)

/** What the page holds of a chat. */
export const heldChat = (model: AppModel, id: string) =>
  id === model.conversationId ? model : model.backgroundThreads[id]

export function isAtWork(model: AppModel, id: string): boolean {
  const chat = heldChat(model, id)
  return chat !== undefined && (chat.streaming || chat.submitting)
}

/** Whether the page holds what was said in it. */
export const isAtHand = (model: AppModel, id: string): boolean =>
  id === model.conversationId ? !model.loadingConversationId : id in model.backgroundThreads

const LONGEST_ERROR = 300
const LONGEST_SUMMARY = 320

/** Tells the assistant how a chat has ended. */
export function endNote(model: AppModel, id: string): string {
  const reply = heldChat(model, id)?.messages.at(-1)
  const title = model.conversations.find((conversation) => conversation.id === id)?.title ?? id
  const chat = `[Live Coding Chat Update] "${title}" [conversationId=${id}]`
  if (reply?.errorText) return `${chat} hit an error (error): ${reply.errorText.slice(0, LONGEST_ERROR)}.`
  const ending = reply?.stopped ? 'interrupted' : (reply?.cutOff ?? 'finished')
  const summary = reply?.rawText.trim().slice(0, LONGEST_SUMMARY) || '(completed with tool actions)'
  return `${chat} finished (${ending}). Reply summary: ${summary}.`
}

const BEGINS_WITHIN_MS = 2000
/** A chat that hasn't begun until then was refused. */
export const WaitForChat = command('voice/WaitForChat', () => Effect.sleep(BEGINS_WITHIN_MS))
