/*
 * Plays three turns against a test engine in which the model calls the question tool, and lets
 * each end another way. The first form is answered, the second cancelled with a message, and the
 * third is open when the turn is interrupted. Each time the test waits for the form's event,
 * because its id is needed to answer.
 */
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import { startTestEngine } from '../test-engine.ts'

/**
 * Set by the test and closed after it, even when an expectation fails.
 */
let engine: Awaited<ReturnType<typeof startTestEngine>>
afterEach(() => engine.close())

const ask = (...questions: object[]) => [{ call: 'question', input: { questions } }]
/**
 * The last tool result in the transcript, so it must be read after the turn has ended.
 */
const result = async () =>
  (await engine.transcript())
    .flatMap((message) => (message.type === 'assistant' ? message.content : []))
    .findLast((part) => part.type === 'tool-result')?.result

test('the user answers, dismisses the questions, or stops the turn', async () => {
  // A null for `multiple` is taken like one left out: the field below has the type "string".
  const color = { question: 'Which colour?', options: ['Red', 'Blue'], header: 'Colour', multiple: null }
  const sizes = { question: 'Sizes?', options: [{ label: 'S', description: 'Small' }], multiple: true, custom: false }
  // The last call has no "Fine." behind it, since that turn is interrupted while the form is open.
  engine = await startTestEngine({ answers: [ask(color, sizes), ['Fine.'], ask(color), ['Fine.'], ask(color)] })
  const { sessionID } = engine
  const { form } = engine.engine.sessions

  await engine.prompt('Paint')
  const first = await engine.event('form.created')
  expect(first.form).toMatchObject({
    sessionID,
    title: 'Colour',
    fields: [
      { key: 'q1', type: 'string', title: 'Which colour?', required: true, custom: true },
      { key: 'q2', type: 'multiselect', custom: false, options: [{ value: 'S', label: 'S', description: 'Small' }] },
    ],
  })
  await Effect.runPromise(form.reply({ sessionID, formID: first.form.id, answer: { q1: 'Green', q2: ['S', 'M'] } }))
  await engine.wait()
  // One line for each question, with several choices joined by commas; the metadata keeps them as
  // a list.
  expect(await result()).toEqual({ type: 'text', value: 'Which colour? Green\nSizes? S, M' })
  expect(await engine.event('session.tool.success')).toMatchObject({ metadata: { answers: ['Green', ['S', 'M']] } })

  await engine.prompt('Again')
  const { id: formID } = (await engine.event('form.created', 2)).form
  await Effect.runPromise(form.cancel({ sessionID, formID, message: 'You know it.' }))
  await engine.wait()
  expect(await result()).toEqual({ type: 'error', value: 'The user dismissed the questions. You know it.' })

  await engine.prompt('Again')
  const last = (await engine.event('form.created', 3)).form
  await engine.interrupt()
  expect(await engine.event('form.cancelled', 2)).toEqual({ sessionID, id: last.id })
  // `flip` makes the failure the value, so a reply that was accepted would fail the test.
  const late = form.reply({ sessionID, formID: last.id, answer: {} }).pipe(Effect.flip)
  expect(await Effect.runPromise(late)).toMatchObject({ code: 'not_found' })
})
