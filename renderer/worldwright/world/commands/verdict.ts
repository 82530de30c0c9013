import type { AuditEntry, WorldState } from '../model.ts'
import { appendAuditEntry, type Deed } from './audit-log.ts'

/** What became of a command. */
export interface CommandResult {
  /** The same as before when it was refused. */
  readonly state: WorldState
  readonly ok: boolean
  /** Why it was refused, for people. */
  readonly reason?: string
  /** The sound for who gave the command. */
  readonly audioCue?: string
  readonly auditEntry?: AuditEntry
  /** Who has to leave because of it. */
  readonly kickedActors?: readonly string[]
  /** How many acts were taken back. */
  readonly undoCount?: number
}

export function refused(state: WorldState, reason: string, audioCue?: string): CommandResult {
  return { state, ok: false, reason, ...(audioCue && { audioCue }) }
}

/** What went before the protection of others. */
export const protectedBy = (state: WorldState, ownerName: string) =>
  refused(state, `Protected by ${ownerName}`, 'protected_buzz')

/** Puts the act into the world's history. */
export function accepted(
  state: WorldState,
  deed: Deed,
  audioCue: string,
  more?: Pick<CommandResult, 'kickedActors' | 'undoCount'>,
): CommandResult {
  const { entry, auditLog, nextAuditSeq } = appendAuditEntry(state, deed)
  return { state: { ...state, auditLog, nextAuditSeq }, ok: true, audioCue, auditEntry: entry, ...more }
}

/** The manifest with the next revision. */
export const bumped = ({ manifest }: WorldState, { wallTimeMs }: { wallTimeMs: number }) => ({
  ...manifest,
  worldRev: manifest.worldRev + 1,
  updatedAtMs: wallTimeMs,
})

/** A map with one record more, or another one. */
export const withEntry = <Value>(map: ReadonlyMap<string, Value>, key: string, value: Value) =>
  new Map(map).set(key, value)

export function withoutEntry<Value>(map: ReadonlyMap<string, Value>, key: string): ReadonlyMap<string, Value> {
  const next = new Map(map)
  next.delete(key)
  return next
}
