import { migrateWorldSnapshot } from './migration.ts'
import type { WorldSnapshot, WorldState } from './model.ts'

/** Reads a world from outside, of any version. Throws what is wrong with it. */
export const worldSnapshotToState = (input: unknown): WorldState =>
  stateOfSnapshot(migrateWorldSnapshot(input).snapshot)

/** For a world that has been decoded already. Of records with the same id the last one counts. */
export function stateOfSnapshot(snapshot: WorldSnapshot): WorldState {
  const { manifest, tick, nextAuditSeq, pieces, chests, members, bans, claims, players } = snapshot
  const byActor = <Item extends { actorId: string }>(list: readonly Item[]) => mapBy(list, ({ actorId }) => actorId)
  return {
    manifest,
    tick,
    nextAuditSeq,
    pieces: mapBy(pieces, ({ id }) => id),
    chests: mapBy(chests, ({ pieceId }) => pieceId),
    members: byActor(members),
    bans: byActor(bans),
    claims: mapBy(claims, ({ id }) => id),
    players: byActor(players),
    auditLog: snapshot.auditLog,
    streamChat: snapshot.streamChat,
    lastTriggerByKindMs: new Map(),
    lastTriggerBySenderMs: new Map(),
  }
}

/** The form in which a world is stored and sent. */
export function worldStateToSnapshot(state: WorldState): WorldSnapshot {
  const { manifest, tick, nextAuditSeq, pieces, chests, members, bans, claims, players } = state
  return {
    manifest,
    tick,
    nextAuditSeq,
    pieces: sorted(pieces),
    chests: sorted(chests),
    members: sorted(members),
    bans: sorted(bans),
    claims: sorted(claims),
    auditLog: state.auditLog,
    players: sorted(players),
    streamChat: state.streamChat,
  }
}

function mapBy<Item>(list: readonly Item[], key: (item: Item) => string): ReadonlyMap<string, Item> {
  const map = new Map<string, Item>()
  for (const item of list) map.set(key(item), item)
  return map
}

/** Made for the first world that is saved: the rules of the person's language take a while to load. */
let collator: Intl.Collator | undefined

/** The keys are the ids of the records. */
function sorted<Item>(map: ReadonlyMap<string, Item>): Item[] {
  collator ??= new Intl.Collator()
  const { compare } = collator
  return [...map].sort(([a], [b]) => compare(a, b)).map(([, item]) => item)
}
