import { booleanOf, listOf, numberOf, textOf } from '#shared/json/fields.ts'
import type { Invokes } from '../../host/ipc/invoke-family.ts'
import { consultReadLocalChats } from './consult-read.ts'

/** By which the cloud's page asks an enrolled computer what was said in its chats. */
export const consultInvokes: Invokes = {
  async proConsultReadLocal({ action, allowConsultRead, chatId, limit, maxRows, query, redactedFields }) {
    const wanted = action === 'list' || action === 'read' ? action : 'search'
    const request = { action: wanted, query: textOf(query), chatId: textOf(chatId), limit: numberOf(limit) }
    const answer = await consultReadLocalChats(request, {
      allowConsultRead: booleanOf(allowConsultRead),
      redactedFields: listOf(redactedFields, textOf),
      maxRows: numberOf(maxRows),
    })
    return { ...answer }
  },
}
