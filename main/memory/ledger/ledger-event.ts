import { hash } from 'node:crypto'

export type MemoryScope = 'user' | 'project' | 'session'
export type RevisionReason = 'correction' | 'update' | 'resolve'

/** One line of the ledger. Lines are never changed but by forgetting, and each is chained to the one before it. */
export interface MemoryLedgerEvent {
  /** Its place in the chain, from 1. */
  readonly seq: number
  readonly prevHash: string
  readonly op: 'remember' | 'revise' | 'forget'
  readonly scope: MemoryScope
  readonly key: string
  readonly value: string
  /** Of the fact, after this event. */
  readonly version: number
  readonly reason?: RevisionReason
  readonly projectRoot?: string
  readonly sessionId?: string
  readonly recordedAt: string
  /** Whose it is; everybody's without one. */
  readonly accountId?: string
  readonly hash: string
}

export type UnchainedEvent = Omit<MemoryLedgerEvent, 'seq' | 'prevHash' | 'hash'>

/** What stands in the place of every forgotten value. */
export const forgottenValue = '[FORGOTTEN]'

export const genesisHash = '0'.repeat(64)

/** Puts an event behind the others. */
export function chained(event: UnchainedEvent, before: MemoryLedgerEvent | undefined): MemoryLedgerEvent {
  const placed = { ...event, seq: (before?.seq ?? 0) + 1, prevHash: before?.hash ?? genesisHash }
  return { ...placed, hash: entryHash(placed) }
}

/**
 * Covers the plain values in exactly this form: ledgers of other installations must verify. So it knows nothing of
 * accounts.
 */
export function entryHash(event: Omit<MemoryLedgerEvent, 'hash'>): string {
  const { seq, prevHash, op, scope, key, value, version, recordedAt } = event
  const { reason = '', projectRoot = '', sessionId = '' } = event
  const covered = [seq, prevHash, op, scope, key, value, version, reason, projectRoot, sessionId, recordedAt]
  return hash('sha256', JSON.stringify(covered))
}
