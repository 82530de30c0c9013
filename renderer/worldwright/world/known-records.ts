import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import type { WorldSnapshot, WorldState } from './model.ts'

/**
 * Reads a newer state of a `known` world. Servers send the whole world after each change. Pieces and lines of the history
 * are nearly all of it, and those that are as before need no second check.
 */
export function decodeNewerState(
  snapshot: JsonRecord,
  known: WorldState,
  decode: (input: unknown) => WorldSnapshot,
): WorldSnapshot {
  const pieces = sift(snapshot.pieces, ({ id }) => known.pieces.get(String(id)))
  const auditLog = sift(snapshot.auditLog, (_, at) => known.auditLog[at])
  const decoded = decode({ ...snapshot, pieces: pieces.changed, auditLog: auditLog.changed })
  return { ...decoded, pieces: pieces.joined(decoded.pieces), auditLog: auditLog.joined(decoded.auditLog) }
}

/** Parts a list that may hold anything into records that are known just so, and the others, which have to be decoded. */
function sift<Item extends object>(list: unknown, formerOf: (record: JsonRecord, at: number) => Item | undefined) {
  if (!Array.isArray(list)) return { changed: list, joined: (decoded: readonly Item[]) => decoded }
  const known = list.map((entry: unknown, at) => {
    const record = recordOf(entry)
    const former = record && formerOf(record, at)
    return record && isSame(record, recordOf(former)) ? former : undefined
  })
  return {
    changed: list.filter((_, at) => !known[at]),
    joined(decoded: readonly Item[]): readonly Item[] {
      let next = 0
      return known.flatMap((former) => former ?? decoded.slice(next, ++next))
    },
  }
}

/** For records of texts, numbers and flags; any others count as changed. It runs thousands of times for a message. */
function isSame(record: JsonRecord, former: JsonRecord | undefined): boolean {
  for (const name in record) if (record[name] !== former?.[name]) return false
  for (const name in former) if (!(name in record)) return false
  return true
}
