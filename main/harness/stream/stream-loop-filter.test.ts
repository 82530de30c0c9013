/*
 * Checks the detector alone with whole texts, then the filter around it with server-sent events as
 * a model streams them. The detector's cases lie in pairs just below and just above a limit, so a
 * changed limit shows up here. For the filter, what counts is which text is let through, what it
 * reports and what it sends in place of the rest.
 */
import { expect, test } from 'vitest'
import { RepetitionLoopDetector } from './repetition-detector.ts'
import { type LoopStop, StreamLoopFilter } from './stream-loop-filter.ts'

const phrase = 'the cat sat on a mat'
/**
 * With its line end 60 characters, but the detector counts the 59 before it.
 */
const line = `${'A line of sixty characters that says nothing new at all.'.padEnd(59, '!')}\n`
const fence = '```\n'

// Both the number of repetitions and the length must suffice: eleven phrases cover 220 characters
// but are one too few, while ten letters reach twelve repetitions early and must go on to 220.
// Blank lines are left out, so the line between them has period 1; six make 354 characters, below
// 360, and the seventh makes 413.
test.each([
  ['a phrase twelve times', phrase.repeat(12), 'single_line_periodic(period=20,reps=12)'],
  ['eleven times', phrase.repeat(11), undefined],
  ['in code', fence + phrase.repeat(17), undefined],
  ['more often in code', fence + phrase.repeat(18), 'single_line_periodic(period=20,reps=18)'],
  ['a short phrase', 'abcdefghij'.repeat(22), 'single_line_periodic(period=10,reps=22)'],
  ['rules and blanks', `${'-'.repeat(300)}\n${' '.repeat(300)}\n${'|----'.repeat(80)}`, undefined],
  ['a form', 'Datum: ________ Stunden: ________ Unterschrift: ________________\n'.repeat(20), undefined],
  ['a few bits', '01'.repeat(255), undefined],
  ['many bits', '01'.repeat(256), 'single_line_periodic(period=2,reps=256)'],
  ['a line five times', line.repeat(5), undefined],
  ['with blank lines between', `${line}\n\n`.repeat(7), 'multi_line_periodic(lines=1,reps=7,chars=413)'],
  ['in code', fence + line.repeat(9), undefined],
  ['two lines in turn', `${line}Another one.\n`.repeat(6), 'multi_line_periodic(lines=2,reps=6,chars=426)'],
  ['lines that differ', Array.from({ length: 400 }, (_, index) => `Step ${index * 7919}`).join('\n'), undefined],
])('%s', (_case, text, reason) => {
  const whole = new RepetitionLoopDetector()
  const inPieces = new RepetitionLoopDetector()
  whole.add(text)
  // Counts are carried from one call to the next, so where the text is cut must not change the
  // reason.
  for (const piece of text.match(/.{1,7}/gs) ?? []) inPieces.add(piece)
  expect([whole.reason, inPieces.reason]).toEqual([reason, reason])
})

const numbered = (lines: number, item: (number: number) => string) =>
  Array.from({ length: lines }, (_, index) => `${item(index + 1)}\n`).join('')

test.each([
  ['blank lines', '\n'.repeat(400), true],
  ['rules', 'The end.\n\n---\n\n'.repeat(30), true],
  ['code without code', '```\n```\n'.repeat(60), true],
  ['the same under each number', numbered(80, (number) => `${number}. Apple`), true],
  ['ten of a kind', numbered(9, (number) => `${number}. ${phrase.repeat(3)}`), false],
  ['what counts up', numbered(400, (number) => `Day ${number}: I walked on.`), false],
  ['rows of zeros', '0, 0, 0, 0, 0, 0, 0, 0,\n'.repeat(100), false],
  ['an empty table', '| | | | | |\n'.repeat(100), false],
])('of a small model: %s', (_case, text, isLoop) => {
  expect(new RepetitionLoopDetector({ isOfSmallModel: true }).add(text)).toBe(isLoop)
  // By default the same texts pass: blank lines, rules and fences are skipped, and "The end."
  // thirty times makes only 240 characters.
  if (isLoop) expect(new RepetitionLoopDetector().add(text)).toBe(false)
})

const event = (delta: object) => `data: ${JSON.stringify({ id: 'c1', model: 'm', choices: [{ delta }] })}\n\n`
const call = (text: string) => event({ tool_calls: [{ function: { arguments: text } }] })

async function pass(pieces: readonly string[]) {
  const stops: LoopStop[] = []
  const filter = new StreamLoopFilter((stop) => stops.push(stop))
  // What the filter gives out at the end belongs to the passed text too.
  const passed = pieces.map((piece) => filter.take(piece)).join('') + filter.end()
  return { passed, stops, last: (await (await filter.continueWith?.())?.text()) ?? '' }
}

test('a text that repeats itself ends with a note', async () => {
  const pieces = Array.from({ length: 20 }, () => event({ content: phrase }))
  const { last, passed, stops } = await pass(pieces)
  expect(stops).toMatchObject([{ channel: 'text' }])
  // The twelfth phrase completes the loop, so its event is held back.
  expect(passed).toBe(pieces.slice(0, 11).join(''))
  expect(last).toMatch(
    /^data: .*"model":"m".*repetitive output loop detected.*"finish_reason":"stop".*\n\ndata: \[DONE\]\n\n$/,
  )
  expect((await pass([event({ content: phrase.repeat(50) })])).stops).toEqual([]) // too few pieces to tell
})

test('a call with arguments without end is never complete', async () => {
  const { last, stops } = await pass(Array.from({ length: 200 }, () => call(phrase)))
  expect(stops).toMatchObject([{ channel: 'tool_json' }])
  // No finish reason is sent here, unlike after a text, so nothing marks the call as finished.
  expect(last).toBe('data: [DONE]\n\n')

  const rows = Array.from({ length: 31 }, () => call(`<tr>${'<td></td>'.repeat(5)}</tr>\\n`))
  expect((await pass(rows)).stops).toEqual([]) // an empty form
})

test('anything else passes as it came', async () => {
  const text = [event({ content: 'Hello' }), ': note\n\n', call('{"path": "a"}'), 'data: [DONE]'].join('')
  // The cuts fall inside events, and the last one lacks its blank line; joined together, the
  // output must still equal the input.
  expect(await pass(text.match(/.{1,9}/gs) ?? [])).toEqual({ passed: text, stops: [], last: '' })
})
