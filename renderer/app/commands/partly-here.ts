import { readStoredStringList, writeStoredStringList } from '../../base/stored-lists.ts'

/**
 * Conversations of which this machine has something that their account doesn't. Each entry is the conversation's id and, behind
 * a blank, the account's.
 */
const KEY = 'vx.conversations.begunHere.v1'
const MOST = 200

export function notePartlyHere(conversationId: string, accountId: string): void {
  const others = readStoredStringList(KEY).filter((entry) => idOf(entry) !== conversationId)
  writeStoredStringList(KEY, [`${conversationId} ${accountId}`, ...others].slice(0, MOST))
}

/** The accounts by conversation. */
export const readPartlyHere = (): ReadonlyMap<string, string> =>
  new Map(readStoredStringList(KEY).map((entry) => [idOf(entry), entry.slice(idOf(entry).length + 1)]))

const idOf = (entry: string) => entry.split(' ', 1)[0]!
