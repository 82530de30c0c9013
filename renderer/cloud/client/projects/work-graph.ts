/*
 * Defines the schemas of work items and their graph, and works out how the estimates compare with
 * the days available. `computeWorkCapacity` sorts each open item by its disposition into one of
 * four sums, takes the risk buffer off the available days, and subtracts the committed sum from
 * what is left. It needs no request and changes none of its input.
 */
import type { Schema } from 'effect'
import { flag, list, nullable, number, oneOf, record, text } from '../../contract/fields.ts'
import { projectPrimitives } from '../../contract/project-primitives.ts'

/** What is to be done in a project, and whether there is time for it. */

export const WorkItem = record(projectPrimitives.tables.workItems.fields)
export interface WorkItem extends Schema.Schema.Type<typeof WorkItem> {}

/**
 * Used for the schema of a disposition and again for the names in `countsByDisposition`. A new
 * word here also needs an entry in `sumOf` and in `counts`.
 */
const dispositions = 'keep_full keep_reduced defer cut accepted rejected'
export const Disposition = oneOf(dispositions)
export const WorkItemState = WorkItem.fields.state

/** In days of one engineer. */
export const WorkCapacity = record({
  ...nullable(number('targetLaunchMs')),
  ...number('availableEngineerDays riskBufferPct effectiveCapacityDays'),
  ...number('committedDays deferredDays cutDays unscopedDays remainingDays'),
  ...flag('overCapacity'),
  countsByDisposition: record(number(`${dispositions} untriaged`)),
})
export interface WorkCapacity extends Schema.Schema.Type<typeof WorkCapacity> {}

export const WorkGraph = record({ ...text('projectId'), items: list(WorkItem), capacity: WorkCapacity })
export interface WorkGraph extends Schema.Schema.Type<typeof WorkGraph> {}

export interface CapacitySettings {
  readonly targetLaunchMs?: number
  readonly availableEngineerDays?: number
  /** What is kept free for surprises. */
  readonly riskBufferPct?: number
}

const MOST_BUFFER_PCT = 80
/**
 * Items in these states are skipped whole: neither their days nor their disposition count.
 */
const closed: readonly WorkItem['state'][] = ['archived', 'cancelled', 'superseded']

/** Where the estimate of a piece of work counts. */
const sumOf = {
  keep_full: 'committed',
  keep_reduced: 'committed',
  accepted: 'committed',
  defer: 'deferred',
  cut: 'cut',
  rejected: 'cut',
  untriaged: 'unscoped',
} as const

export function computeWorkCapacity(items: readonly WorkItem[], settings: CapacitySettings = {}): WorkCapacity {
  const availableEngineerDays = Math.max(0, settings.availableEngineerDays ?? 60)
  // Held between 0 and 80, so at least a fifth of the available days remains: 120 becomes 80, and
  // -10 becomes 0.
  const riskBufferPct = Math.min(MOST_BUFFER_PCT, Math.max(0, settings.riskBufferPct ?? 15))
  const counts = { keep_full: 0, keep_reduced: 0, defer: 0, cut: 0, accepted: 0, rejected: 0, untriaged: 0 }
  const days = { committed: 0, deferred: 0, cut: 0, unscoped: 0 }
  // An item without a disposition counts as `untriaged`, and one without an estimate adds 0 days
  // but is still counted.
  for (const { disposition = 'untriaged', state, timeboxEstimateDays = 0 } of items) {
    if (closed.includes(state)) continue
    counts[disposition]++
    // A negative estimate adds nothing, so it can't make room for other work.
    days[sumOf[disposition]] += Math.max(0, timeboxEstimateDays)
  }
  const effectiveCapacityDays = hundredths(availableEngineerDays * (1 - riskBufferPct / 100))
  const committedDays = hundredths(days.committed)
  // Taken from the two rounded figures, so it agrees with what is shown beside it.
  const remainingDays = hundredths(effectiveCapacityDays - committedDays)
  // Exactly 0 days left is not over capacity. Deferred, cut and unscoped days are reported but
  // don't reduce what remains.
  return {
    targetLaunchMs: settings.targetLaunchMs ?? null,
    availableEngineerDays,
    riskBufferPct,
    effectiveCapacityDays,
    committedDays,
    deferredDays: hundredths(days.deferred),
    cutDays: hundredths(days.cut),
    unscopedDays: hundredths(days.unscoped),
    remainingDays,
    overCapacity: remainingDays < 0,
    countsByDisposition: counts,
  }
}

/**
 * Hides the residue of adding fractions: 0.1 + 0.2 comes out as 0.3.
 */
const hundredths = (days: number) => Math.round(days * 100) / 100
