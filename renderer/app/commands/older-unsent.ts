/*
 * Reads unsent prompts in three older shapes from the local cache and turns them into today's
 * `Unsent` records. It changes nothing in the cache: the places where something was found go back
 * to the caller beside the records.
 */
import { listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { type CachePlace, type LocalCache, NOBODY } from '../../cloud/sync/local-cache.ts'
import { readUnsent, type Unsent } from '../model/unsent.ts'

/** So the new chat was called. */
const NEW_CHAT = 'new'

/** What programs before this form have kept of an account, and where. `last` was in the chat that was shown. */
export async function readOlderUnsent(
  cache: LocalCache,
  accountId: string,
): Promise<{ unsent: readonly Unsent[]; last: Unsent | undefined; places: readonly CachePlace[] }> {
  const owner = accountId || NOBODY
  const [drafts, left, queue] = await Promise.all([
    cache.list(owner, 'draft'),
    cache.get(owner, 'leftDrafts'),
    cache.get(owner, 'promptStash'),
  ])
  // `told` is spread last, so an id or time that was stored wins over the fresh one made here.
  const make = (state: Unsent['state'], told: object) =>
    readUnsent({ id: crypto.randomUUID(), accountId, state, createdAtMs: Date.now(), ...told })
  const shown = listOf(drafts, (told) => {
    const { attachments, sessionId = '', text, updatedAtMs } = recordOf(told) ?? {}
    const conversationId = sessionId === NEW_CHAT ? '' : sessionId
    // A draft without a time gets 0 and not the present, so that it can't win as `last` over one
    // with a known time.
    return make('draft', { conversationId, text, attachments, createdAtMs: numberOf(updatedAtMs) ?? 0 })
  })
  // These are kept as one record, from conversation id to text, without times. They count as made
  // now, and therefore stay out of the choice of `last`.
  const others = Object.entries(recordOf(left) ?? {}).map(([conversationId, text]) =>
    make('draft', { conversationId, text }),
  )
  const waiting = listOf(queue, (told) => make('waiting', recordOf(told) ?? {}))
  return {
    unsent: [...shown, ...others.filter((draft) => draft !== null), ...waiting],
    last: shown.toSorted((a, b) => b.createdAtMs - a.createdAtMs)[0],
    places: [
      ...listOf(drafts, (told) => textOf(recordOf(told)?.sessionId) ?? null).map((id) => ({
        accountId: owner,
        kind: 'draft' as const,
        id,
      })),
      ...(left ? [{ accountId: owner, kind: 'leftDrafts' as const }] : []),
      ...(queue ? [{ accountId: owner, kind: 'promptStash' as const }] : []),
    ],
  }
}
