import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import type { WorldSnapshot, WorldState } from './model.ts'

/**
 * A server sends its whole world after each change, and nearly all of it is known already. What is the same here as there
 * is taken from the known world: it needs no second check, and takes no memory twice.
 */
export function decodeChanges(
  snapshot: JsonRecord,
  known: WorldState,
  decode: (input: unknown) => WorldSnapshot,
): WorldSnapshot {
  const lists = {
    pieces: sift(snapshot.pieces, ({ id }) => known.pieces.get(String(id))),
    chests: sift(snapshot.chests, ({ pieceId }) => known.chests.get(String(pieceId))),
    players: sift(snapshot.players, ({ actorId }) => known.players.get(String(actorId))),
    auditLog: sift(snapshot.auditLog, (_, at) => known.auditLog[at]),
  }
  const { pieces, chests, players, auditLog } = lists
  const changed = {
    pieces: pieces.changed,
    chests: chests.changed,
    players: players.changed,
    auditLog: auditLog.changed,
  }
  const decoded = decode({ ...snapshot, ...changed })
  return {
    ...decoded,
    pieces: pieces.joined(decoded.pieces),
    chests: chests.joined(decoded.chests),
    players: players.joined(decoded.players),
    auditLog: auditLog.joined(decoded.auditLog),
  }
}

/** Parts a list that may hold anything into what is known and what has to be decoded. */
function sift<Item extends object>(list: unknown, knownAs: (record: JsonRecord, at: number) => Item | undefined) {
  if (!Array.isArray(list)) return { changed: list, joined: (decoded: readonly Item[]) => decoded }
  const changed: unknown[] = []
  const known = list.map((record: unknown, at) => {
    const same = knownAs(recordOf(record) ?? {}, at)
    if (same && isSameJson(record, same)) return same
    changed.push(record)
    return undefined
  })
  const joined = (decoded: readonly Item[]): readonly Item[] => {
    if (decoded.length === known.length) return decoded
    let next = 0
    return known.flatMap((same) => same ?? decoded.slice(next, ++next))
  }
  return { changed, joined }
}

function isSameJson(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (Array.isArray(a) && Array.isArray(b))
    return a.length === b.length && a.every((item, at) => isSameJson(item, b[at]))
  const [one, other] = [recordOf(a), recordOf(b)]
  if (!one || !other) return false
  const names = Object.keys(one)
  return names.length === Object.keys(other).length && names.every((name) => isSameJson(one[name], other[name]))
}
