/*
 * Checks updates as plain functions, without a page: `update` takes a model, a message and props,
 * and gives the next model with the requests as data, so no command runs. It also checks how
 * handler tables are merged, both at run time and in their types.
 */
import { expect, expectTypeOf, test } from 'vitest'
import { JobCard, type JobCardShape } from './example/job-card.tsx'
import { type Handlers, mergeHandlers, set, tagged } from './index.ts'
import { update } from './testing.ts'

const Msg = tagged<JobCardShape['messages']>()
const model: JobCardShape['model'] = { lines: [], note: ' ', error: null, copies: 0 }
const props = { jobId: 'job-1', running: true }

test('an update tells the next model and what was asked for', () => {
  // The note is a single space, which counts as empty, so the card asks for a reason and no
  // `Stopped` goes out.
  expect(update(JobCard, model, Msg.ClickedStop(), props)).toEqual({
    model: { ...model, error: 'Say why.' },
    asked: [{ focus: 'note' }],
  })
  expect(update(JobCard, model, Msg.Ticked(), props).asked).toEqual([
    { run: 'vantrel/FetchJobLog', args: { jobId: 'job-1' } },
  ])
  const noted = { ...model, note: 'done' }
  expect(update(JobCard, noted, Msg.ClickedStop(), props)).toEqual({
    model: noted,
    asked: [{ event: { _tag: 'Stopped', jobId: 'job-1', note: 'done' } }],
  })
  // `toBe` asks for the same object, not an equal one: unchanged values must not make a new model.
  expect(set(model, { note: ' ', error: null })).toBe(model)
  expect(tagged<{ Moved: { x: number } | { y: number } }>().Moved({ y: 1 })).toEqual({ _tag: 'Moved', y: 1 })
})

test('update tables are merged, each tag from one of them', () => {
  const note = { ChangedNote: (model, { value }) => set(model, { note: value }) } satisfies Partial<
    Handlers<JobCardShape>
  >
  const clock = { Ticked: (model) => model } satisfies Partial<Handlers<JobCardShape>>
  expect(mergeHandlers(note, clock)).toEqual({ ...note, ...clock })
  expect(() => mergeHandlers(note, clock, note)).toThrow('ChangedNote')

  expectTypeOf(mergeHandlers(note, clock)).toExtend<Handlers<JobCardShape, 'ChangedNote' | 'Ticked'>>()
  // A tag found in two tables gets a string as its type instead of a handler, so the clash also
  // shows when types are checked.
  expectTypeOf<ReturnType<typeof mergeHandlers<[typeof note, typeof clock, typeof note]>>['ChangedNote']>().toBeString()
  // @ts-expect-error LogLoaded and others have no handler
  mergeHandlers(note, clock) satisfies Handlers<JobCardShape>
})
