/*
 * Keeps running counts of fast answers, per rule and in total, and judges from them whether a rule
 * fails too often. Hits, shadow hits and failures all end in `#count`, which replaces the counts
 * in memory and then stores them if there is a file. `recordHit` also notes the last answer of a
 * conversation, which `checkImplicitCorrection` needs to tie a correction to a rule. Demotion is
 * only reported and marked here; changing the rule's mode is up to the caller.
 */
import { readFileSync } from 'node:fs'
import { Effect, Option, Schema } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomicSync } from '../../../base/files/atomic-file.ts'

/**
 * A key missing from the stored file reads as 0 instead of making the whole file invalid.
 */
const count = Schema.Finite.pipe(Schema.withDecodingDefaultKey(Effect.succeed(0)))

const RuleTelemetry = Schema.Struct({
  ruleId: Schema.String,
  hits: count,
  shadowHits: count,
  estimatedSavedMs: count,
  /** The person asked for a full answer. */
  explicitEscalations: count,
  /** What the person said next sounded like a correction. */
  implicitCorrections: count,
  /** Since then it fails too often. */
  autoDemotedAtMs: Schema.optional(Schema.Finite),
  lastHitAtMs: Schema.optional(Schema.Finite),
})
export type FastPathRuleTelemetry = typeof RuleTelemetry.Type

/**
 * Counted alongside the rules' own numbers, not summed from them.
 */
const totals = {
  totalHits: count,
  totalShadowHits: count,
  totalEstimatedSavedMs: count,
  totalExplicitEscalations: count,
  totalImplicitCorrections: count,
}
const Snapshot = Schema.Struct({
  version: Schema.Literal(1),
  ...totals,
  byRule: Schema.Record(Schema.String, RuleTelemetry),
  updatedAtMs: Schema.optional(Schema.Finite),
})

export interface FastPathTelemetrySnapshot extends Required<typeof Snapshot.Type> {
  /**
   * Worked out by `snapshot` from `autoDemotedAtMs`. It is written to the file, but not read back.
   */
  readonly autoDemotedRuleIds: readonly string[]
}

interface FastAnswer {
  readonly ruleId: string
  /**
   * As it was when the rule answered; pinning the rule afterwards doesn't change how a correction
   * of this answer is judged.
   */
  readonly isPinned: boolean
  readonly atMs: number
}

/** How long a model lets people wait for its first word. */
const usualWaitMs = 12_000
/** What is said later isn't about the answer any more. */
const correctionWindowMs = 30_000

/** Counts what the rules save, and how often their answer wasn't wanted. */
export class FastPathTelemetry {
  readonly #file: string | undefined
  /**
   * By conversation and in memory only, so after a restart earlier answers can't be corrected
   * implicitly.
   */
  readonly #lastAnswers = new Map<string, FastAnswer>()
  /**
   * Replaced on each count and not changed in place, so a snapshot handed out earlier keeps its
   * numbers.
   */
  #counted: Omit<FastPathTelemetrySnapshot, 'autoDemotedRuleIds'>

  /** Without a file the counts stay in memory. */
  constructor(file?: string) {
    this.#file = file
    this.#counted = { ...readCounts(file) }
  }

  recordHit(hit: {
    readonly ruleId: string
    readonly isPinned: boolean
    readonly conversationId?: string
    readonly elapsedMs: number
    readonly nowMs?: number
  }): void {
    const { conversationId, elapsedMs, isPinned, nowMs = Date.now(), ruleId } = hit
    // An answer after 200 ms saves 11,800 ms. One that took longer than the usual wait saves 0,
    // not a negative amount.
    const savedMs = Math.max(0, Math.round(usualWaitMs - elapsedMs))
    // Clears out conversations that went quiet, which would otherwise pile up in the map. Deleting
    // while iterating is allowed for a `Map`.
    for (const [id, { atMs }] of this.#lastAnswers) {
      if (nowMs - atMs > correctionWindowMs) this.#lastAnswers.delete(id)
    }
    if (conversationId) this.#lastAnswers.set(conversationId, { ruleId, isPinned, atMs: nowMs })
    const { totalEstimatedSavedMs, totalHits } = this.#counted
    this.#count(
      ruleId,
      nowMs,
      { totalHits: totalHits + 1, totalEstimatedSavedMs: totalEstimatedSavedMs + savedMs },
      (rule) => ({ hits: rule.hits + 1, estimatedSavedMs: rule.estimatedSavedMs + savedMs, lastHitAtMs: nowMs }),
    )
  }

  recordShadowHit(ruleId: string, nowMs = Date.now()): void {
    // Leaves `hits` alone, so answers nobody saw don't dilute the failure rate, and notes no last
    // answer, as there is nothing to correct.
    this.#count(ruleId, nowMs, { totalShadowHits: this.#counted.totalShadowHits + 1 }, ({ shadowHits }) => ({
      shadowHits: shadowHits + 1,
      lastHitAtMs: nowMs,
    }))
  }

  /** The person wants a model's answer instead. True when the rule fails too often to go on. */
  recordExplicitEscalation(ruleId: string, isPinned: boolean, nowMs = Date.now()): boolean {
    const totals = { totalExplicitEscalations: this.#counted.totalExplicitEscalations + 1 }
    return this.#countFailure(ruleId, isPinned, nowMs, totals, ({ explicitEscalations }) => ({
      explicitEscalations: explicitEscalations + 1,
    }))
  }

  /** Whether a prompt corrects the fast answer before it. Each answer is corrected only once. */
  checkImplicitCorrection(
    conversationId: string,
    prompt: string,
    nowMs = Date.now(),
  ): { readonly ruleId: string; readonly demoted: boolean } | undefined {
    const last = this.#lastAnswers.get(conversationId)
    if (!last) return undefined
    const isLate = nowMs - last.atMs > correctionWindowMs
    // A prompt that is in time but no correction leaves the answer in place. After an answer at 0
    // s, "thanks" at 5 s changes nothing and "actually, the other one" at 20 s still counts; at 31
    // s it would be too late.
    if (!isLate && !beginsLikeCorrection.test(prompt)) return undefined
    this.#lastAnswers.delete(conversationId)
    if (isLate) return undefined
    const { isPinned, ruleId } = last
    const totals = { totalImplicitCorrections: this.#counted.totalImplicitCorrections + 1 }
    const demoted = this.#countFailure(ruleId, isPinned, nowMs, totals, ({ implicitCorrections }) => ({
      implicitCorrections: implicitCorrections + 1,
    }))
    return { ruleId, demoted }
  }

  snapshot(): FastPathTelemetrySnapshot {
    const demoted = Object.values(this.#counted.byRule).filter(({ autoDemotedAtMs }) => autoDemotedAtMs !== undefined)
    return { ...this.#counted, autoDemotedRuleIds: demoted.map(({ ruleId }) => ruleId).sort() }
  }

  #countFailure(
    ruleId: string,
    isPinned: boolean,
    nowMs: number,
    totals: Partial<FastPathTelemetrySnapshot>,
    change: (rule: FastPathRuleTelemetry) => Partial<FastPathRuleTelemetry>,
  ): boolean {
    // Set inside the callback, which `#count` runs before it returns, so the value is settled by
    // the time it is returned.
    let demoted = false
    this.#count(ruleId, nowMs, totals, (rule) => {
      const changed = { ...rule, ...change(rule) }
      // Judged with the new failure already included. One failure in 10 hits gives 100 > 50 and
      // demotes; one in 20 gives 100 > 100, which doesn't hold. Below 10 hits no number of
      // failures is enough.
      demoted = !isPinned && failsTooOften(changed)
      // Keeps the time of the first demotion when the rule fails again.
      return { ...changed, ...(demoted && { autoDemotedAtMs: rule.autoDemotedAtMs ?? nowMs }) }
    })
    return demoted
  }

  #count(
    ruleId: string,
    nowMs: number,
    totals: Partial<FastPathTelemetrySnapshot>,
    change: (rule: FastPathRuleTelemetry) => Partial<FastPathRuleTelemetry>,
  ): void {
    // A rule starts from zeros with its first count of any kind, even if that is a failure.
    const rule = this.#counted.byRule[ruleId] ?? { ...nothingCounted, ruleId }
    const byRule = { ...this.#counted.byRule, [ruleId]: { ...rule, ...change(rule) } }
    this.#counted = { ...this.#counted, ...totals, byRule, updatedAtMs: nowMs }
    // Memory is updated first, so a failed write is logged and costs the caller nothing; the next
    // count tries to write everything again.
    if (!this.#file) return
    try {
      writeFileAtomicSync(this.#file, `${JSON.stringify(this.snapshot(), null, 2)}\n`)
    } catch (error) {
      logNonFatalError('tavik', error, 'store-fast-path-telemetry')
    }
  }
}

const nothingCounted = { hits: 0, shadowHits: 0, estimatedSavedMs: 0, explicitEscalations: 0, implicitCorrections: 0 }

const beginsLikeCorrection =
  /^\s*(?:no[,.]?\s+i\s+meant|actually[,.]?\s|not\s+that|that'?s\s+not\s+what\s+i\s+meant|i\s+meant\s)/i

/** More than one unwanted answer in twenty. */
const failsTooOften = ({ explicitEscalations, hits, implicitCorrections }: FastPathRuleTelemetry) =>
  hits >= 10 && (explicitEscalations + implicitCorrections) * 100 > hits * 5

/**
 * Gives none instead of throwing when the text isn't JSON or doesn't fit the schema.
 */
const decodeSnapshot = Schema.decodeUnknownOption(Schema.fromJsonString(Snapshot))

function readCounts(file?: string): Omit<FastPathTelemetrySnapshot, 'autoDemotedRuleIds'> {
  let text = ''
  try {
    if (file) text = readFileSync(file, 'utf8')
  } catch {}
  // A missing, unreadable or damaged file thus means starting from zero, and the next count writes
  // over it.
  const stored = Option.getOrUndefined(decodeSnapshot(text))
  return {
    version: 1,
    totalHits: 0,
    totalShadowHits: 0,
    totalEstimatedSavedMs: 0,
    totalExplicitEscalations: 0,
    totalImplicitCorrections: 0,
    byRule: {},
    ...stored,
    updatedAtMs: stored?.updatedAtMs ?? Date.now(),
  }
}
