/*
 * Writes the world's history and searches it. A handler describes what happened as a Deed;
 * appendAuditEntry gives it the next number, the tick and rounded coordinates, and returns a
 * longer log beside the old one. The caller must store the log and the new number together.
 */
import { roundToHundredths } from '../../sim/rounding.ts'
import type { AuditAction, AuditEntry, WorldState } from '../model.ts'

/** An act as the history tells it. */
export interface Deed {
  readonly action: AuditAction
  /**
   * A whole command fits here, as it has these three fields, so handlers simply pass theirs.
   */
  readonly by: { readonly actorId: string; readonly actorName: string; readonly wallTimeMs: number }
  readonly targetId: string
  /** Where; the middle for acts without a place. */
  readonly at?: { readonly x: number; readonly y: number; readonly z: number }
  readonly summary: string
  /**
   * Left out when there was nothing before, as with a new piece. It is kept as JSON, so later
   * changes to the state cannot reach it.
   */
  readonly before?: unknown
  readonly after?: unknown
}

export function appendAuditEntry(state: Pick<WorldState, 'tick' | 'nextAuditSeq' | 'auditLog'>, deed: Deed) {
  const { action, by, targetId, at = { x: 0, y: 0, z: 0 }, summary, before, after } = deed
  const entry: AuditEntry = {
    seq: state.nextAuditSeq,
    wallTimeMs: by.wallTimeMs,
    tick: state.tick,
    actorId: by.actorId,
    actorName: by.actorName,
    action,
    targetId,
    x: roundToHundredths(at.x),
    y: roundToHundredths(at.y),
    z: roundToHundredths(at.z),
    summary,
    beforeJson: jsonOf(before),
    afterJson: jsonOf(after),
    undone: false,
  }
  // The log is copied, not pushed to, so older states keep theirs. Storing the log without the
  // raised number would give two entries the same seq.
  return { entry, auditLog: [...state.auditLog, entry], nextAuditSeq: state.nextAuditSeq + 1 }
}

/** Most entries have nothing on one side: they share one text. */
const jsonOf = (value: unknown) => (value === undefined ? 'null' : JSON.stringify(value))

export interface AuditQuery {
  readonly targetId?: string
  readonly actorId?: string
  readonly limit?: number
}

/** The newest matching entries, newest first. */
export function queryAuditLog({ auditLog }: Pick<WorldState, 'auditLog'>, query: AuditQuery = {}): AuditEntry[] {
  const { targetId, actorId, limit = 50 } = query
  const matches = auditLog.filter(
    (entry) => (!targetId || entry.targetId === targetId) && (actorId === undefined || entry.actorId === actorId),
  )
  // With 800 matches and a limit of 50 this starts at 750. For 30 matches the start would be -20,
  // which slice counts from the end, giving 20 entries instead of 30; the maximum with 0 prevents
  // that.
  return matches.slice(Math.max(0, matches.length - limit)).reverse()
}
