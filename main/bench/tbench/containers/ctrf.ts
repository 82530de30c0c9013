import { listOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import type { TBenchCriterion } from '../records.ts'

const longestMessage = 260

/** The tests that a report in the Common Test Report Format names; none when it can't be read. */
export function parseCtrfCriteria(report: string): readonly TBenchCriterion[] {
  const all = parseRecord(report)
  return listOf((recordOf(all?.results) ?? all)?.tests, (entry) => {
    const test = recordOf(entry)
    if (!test) return null
    const status = textOf(test.status)?.toLowerCase()
    return {
      name: textOf(test.name) ?? 'criterion',
      status: status === 'passed' || status === 'failed' ? status : 'other',
      message: (textOf(test.message) ?? textOf(test.trace) ?? '').trim().slice(0, longestMessage),
    }
  })
}
