import { Effect } from 'effect'
import type { CloudConversation, ListedInCloud } from '#shared/ipc/calls/conversations.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { type ConversationSummary, toConversationSummaries, toldSince } from './conversation-summaries.ts'
import { isSealedText } from './sealed-texts.ts'
import type { SyncedConversationSnapshot } from './synced-conversation.ts'

/** Tells the host what the cloud has: where chats of the person's other devices work, and what agents here find in them. */
export class SearchableChats {
  readonly #listed = new Map<string, ConversationSummary>()
  /** How far the text of each is told. */
  readonly #told = new Map<string, number>()
  #lastIds = ''

  /** What has gone from the list was archived or deleted, perhaps while this page wasn't there. */
  takeList(accountId: string, rows: readonly JsonRecord[]): void {
    const all = toConversationSummaries(rows)
    const ids = all.map(({ id }) => id).toSorted()
    const since = toldSince(all, rows.length)
    for (const { id, updatedMs } of [...this.#listed.values()]) {
      if (updatedMs < since || ids.includes(id)) continue
      this.#listed.delete(id)
      this.#told.delete(id)
    }
    // Also where one works whose name can't be read here.
    const chats = all.map((chat) => (isSealedText(chat.title) ? { ...chat, title: '' } : chat))
    const news = chats.filter(({ id, title, workspace }) => {
      const known = this.#listed.get(id)
      return !known || known.title !== title || known.workspace !== workspace
    })
    for (const chat of chats) this.#listed.set(chat.id, chat)
    if (news.length === 0 && `${ids}` === this.#lastIds) return
    this.#lastIds = `${ids}`
    tell(accountId, news.map(textless), { ids, since })
  }

  /** Of one that isn't on the list nobody knows the name and the folder. */
  takeTranscript(accountId: string, { conversationId, lastEventSeq, messages }: SyncedConversationSnapshot): void {
    const chat = this.#listed.get(conversationId)
    if (!chat || this.#told.get(conversationId) === lastEventSeq) return
    this.#told.set(conversationId, lastEventSeq)
    const text = messages.map((message) => message.text).join('\n')
    tell(accountId, [{ ...textless(chat), text }])
  }

  forget(): void {
    this.#listed.clear()
    this.#told.clear()
    this.#lastIds = ''
    tell('', [])
  }
}

const textless = ({ id, title, workspace, updatedMs }: ConversationSummary): CloudConversation => ({
  id,
  title,
  workspace,
  updatedMs,
  text: '',
})

/** Only agents on this computer search, and nobody else has to be given what was said. */
function tell(accountId: string, conversations: readonly CloudConversation[], listed?: ListedInCloud) {
  if (hasDesktopBridge())
    void Effect.runPromise(askHost('ideSyncCloudConversations', { accountId, conversations, listed }))
}
