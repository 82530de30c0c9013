import { derive } from '#platform/page/index.ts'
import { decodeTurnStats, type TurnStats } from '#shared/contracts/turn-stats.ts'
import { sha256Hex } from '#shared/crypto/sha256.ts'
import { recordOf } from '#shared/json/fields.ts'

/**
 * Remembers in this browser how replies went: transcripts that come back from the cloud don't tell it. A reply is found
 * by its conversation and a hash of its first words, as nothing that was said lies here in the clear.
 */

const STORE_KEY = 'vx.bare.msgStats.v1'
const REPLIES_KEPT = 200
const WORDS_KEPT = 120

export function rememberMessageStats(conversationId: string, text: string, stats: TurnStats): void {
  const key = messageStatsKey(conversationId, text)
  if (!key) return
  try {
    const entries = Object.entries({ ...readStore(), [key]: stats })
    localStorage.setItem(STORE_KEY, JSON.stringify(Object.fromEntries(entries.slice(-REPLIES_KEPT))))
  } catch {
    // The page still shows them until it is left.
  }
}

export function readMessageStats(conversationId: string, text: string): TurnStats | null {
  const store = readStore()
  // A long transcript that comes from elsewhere needn't be hashed.
  if (!chatsIn(store).has(conversationId.trim())) return null
  const key = messageStatsKey(conversationId, text)
  return key ? decodeTurnStats(store[key]) : null
}

function messageStatsKey(conversationId: string, text: string): string | null {
  const id = conversationId.trim()
  const words = text.trim().slice(0, WORDS_KEPT)
  return id && words ? hashedKey(id, words) : null
}

const hashedKey = (id: string, words: string) => `${id}|${sha256Hex(words)}`

/** Older programs have stored the words, after their number. */
const withHashedKey = ([key, stats]: [string, unknown]) => {
  const [, id, words] = /^(.*?)\|\d+\|(.*)$/s.exec(key) ?? []
  return [id && words ? hashedKey(id, words) : key, stats] as const
}

/** Whatever else is stored counts as nothing, and the next write replaces it. */
function readStore(): Readonly<Record<string, unknown>> {
  try {
    return parseStore(localStorage.getItem(STORE_KEY) ?? '{}')
  } catch {
    return {}
  }
}

/** A transcript that is opened asks for each of its replies. */
const parseStore = derive((stored: string) =>
  Object.fromEntries(Object.entries(recordOf(JSON.parse(stored)) ?? {}).map(withHashedKey)),
)

const chatsIn = derive(
  (store: Readonly<Record<string, unknown>>) =>
    new Set(Object.keys(store).map((key) => key.slice(0, key.lastIndexOf('|')))),
)
