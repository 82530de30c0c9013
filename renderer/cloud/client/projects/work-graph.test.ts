/*
 * Checks `computeWorkCapacity` on one set of items, first with the default settings and then with
 * settings outside their ranges.
 */
import { expect, test } from 'vitest'
import { computeWorkCapacity, type WorkItem } from './work-graph.ts'

/**
 * `changes` is spread last, so it can replace whatever is set before it.
 */
const item = (timeboxEstimateDays: number, changes: Partial<WorkItem>): WorkItem => ({
  workItemId: 'w',
  projectId: 'p',
  revision: 1,
  kind: 'work',
  title: '',
  body: '',
  state: 'open',
  relations: [],
  resources: [],
  labels: [],
  createdByAccountId: 'a',
  createdMs: 0,
  updatedMs: 0,
  timeboxEstimateDays,
  ...changes,
})

test('what is to be done is held against the time that there is', () => {
  const items = [
    item(3, { disposition: 'keep_full' }),
    item(2, { disposition: 'defer' }),
    item(1.5, {}),
    item(9, { disposition: 'keep_full', state: 'archived' }),
  ]
  // 60 days less 15 % leave 51, and 3 committed days bring that to 48. The archived 9 days appear
  // nowhere.
  expect(computeWorkCapacity(items)).toMatchObject({
    committedDays: 3,
    deferredDays: 2,
    unscopedDays: 1.5,
    remainingDays: 48,
    overCapacity: false,
    countsByDisposition: { keep_full: 1, defer: 1, untriaged: 1, cut: 0 },
  })
  // The settings are pulled to 0 days and 80 %, so nothing is there to cover the 3 days.
  expect(computeWorkCapacity(items, { availableEngineerDays: -5, riskBufferPct: 95 })).toMatchObject({
    availableEngineerDays: 0,
    riskBufferPct: 80,
    remainingDays: -3,
    overCapacity: true,
  })
})
