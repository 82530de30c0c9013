import { decodeAdapterScorecard } from '#shared/contracts/adapter-scorecard.ts'
import { booleanOf, type JsonRecord, numberOf, parseRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { redactTokens } from '#shared/text/redact.ts'

/**
 * Reads reports about self-improvement loops out of texts. The cloud and agents write them, with names in two spellings
 * and at several depths.
 */

/** A report, and the action that it answers: `vantrel.rsi.start`. */
export interface RsiReport {
  readonly record: JsonRecord
  readonly action: string
}

/** The records in a text: all of it, or single lines. */
export function rsiJsonCandidates(text: string): readonly JsonRecord[] {
  const trimmed = text.trim()
  if (!trimmed.includes('{')) return []
  const whole = parseRecord(trimmed)
  if (whole) return [whole]
  const lines = trimmed.split('\n').map((line) => line.trim())
  return lines
    .filter((line) => line.startsWith('{') && line.endsWith('}'))
    .map(parseRecord)
    .filter((record) => record !== undefined)
}

/** The first usable field among those named. Texts come without secrets. */
export class ReportFields {
  readonly #record: JsonRecord
  constructor(record: JsonRecord) {
    this.#record = record
  }

  text(...names: string[]): string | undefined {
    const found = this.#first(trimmedTextOf, names)
    return found === undefined ? undefined : redactTokens(found)
  }
  number(...names: string[]): number | undefined {
    return this.#first(numberOf, names)
  }
  flag(...names: string[]): boolean | undefined {
    return this.#first(booleanOf, names)
  }
  /** One of the values that are allowed. */
  oneOf<const Value extends string>(allowed: readonly Value[], ...names: string[]): Value | undefined {
    return this.#first((value) => allowed.find((known) => known === value), names)
  }
  /** A name in both spellings: `loopId` and `loop_id`. */
  raw(name: string): unknown {
    return this.#record[name] ?? this.#record[snakeCase(name)]
  }
  scorecard() {
    const names = ['surgeryScorecard', 'scorecardSummary', 'activeSurgicalScorecard']
    return this.#first(decodeAdapterScorecard, names)
  }

  #first<Value>(read: (value: unknown) => Value | undefined, names: readonly string[]): Value | undefined {
    for (const name of names) {
      const value = read(this.#record[name]) ?? read(this.#record[snakeCase(name)])
      if (value !== undefined) return value
    }
    return undefined
  }
}

const snakeCase = (name: string) => name.replace(/[A-Z]|(?<=[a-z])\d+/g, (part) => `_${part.toLowerCase()}`)

const innerFields = ['loop', 'budget', 'benchmark', 'receipt']
const spendFields = ['usd_spend', 'usdSpend']

/** One flat record: what lies deeper wins. */
export const flattenRsiCardRecord = (record: JsonRecord): JsonRecord =>
  flatten(record, ['loop', 'budget', 'benchmark', 'data', 'result', 'receipt'], innerFields)

export const flattenRsiLoopRecord = (record: JsonRecord): JsonRecord =>
  flatten(
    record,
    ['snapshot', 'loop', 'budget', 'benchmark', ...spendFields, 'data', 'result', 'receipt'],
    ['snapshot', 'loop', 'budget', 'benchmark', ...spendFields, 'receipt'],
  )

function flatten(record: JsonRecord, outer: readonly string[], inner: readonly string[]): JsonRecord {
  const parts = outer.flatMap((name) => {
    const part = recordOf(record[name])
    return part ? [part, ...inner.flatMap((deeper) => recordOf(part[deeper]) ?? [])] : []
  })
  return Object.assign({}, record, ...parts)
}

/** All that tells which action a report answers. */
export const actionTextOf = ({ record, action }: RsiReport): string =>
  [action, trimmedTextOf(record.action) ?? trimmedTextOf(record.tool) ?? trimmedTextOf(record.toolName)]
    .join(' ')
    .toLowerCase()
