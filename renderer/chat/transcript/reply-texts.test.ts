/*
 * Checks the short texts around a reply: the progress label, the working status, the line of
 * figures, the error headline and the split of a prompt into its parts. The functions are called
 * directly with plain values, and nothing is drawn. Most tables hold only what differs from a base
 * object declared above them, which is spread in first.
 */
import { expect, test } from 'vitest'
import type { TurnStats } from '#shared/contracts/turn-stats.ts'
import { webSourceEntry } from '#shared/text/prompt-context.ts'
import { modelIsAway } from '#shared/text/turn-refusals.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { readPrompt } from '../../session/prompt-parts.ts'
import { errorHeadline } from './message-error.tsx'
import { normalizeProgressLabel, progressDetail } from './progress-label.ts'
import { formatTurnFooterParts, formatTurnStatsLine, formatTurnStatsTooltip } from './turn-stats-line.ts'
import { workingStatus } from './working-status.ts'

// "Warming caches" names neither a model nor hardware, so it passes as two plain words. "Calling
// mcp tool" is as short, but "mcp" counts as technical and only the first word is left. "Tool call
// 3 of 5" is too long and doesn't begin with an "-ing" word, which leaves "Working".
test.each([
  ['…', 'Working'],
  ['Loading Qwen4 weights…', 'Loading model'],
  ['Warming model', 'Loading model'],
  ['Warming caches', 'Warming caches'],
  ['Prefilling prompt', 'Starting'],
  ['Calling mcp tool', 'Calling'],
  ['Running the test suite in packages', 'Running'],
  ['Tool call 3 of 5', 'Working'],
])('"%s" is shown as "%s"', (phase, label) => {
  expect(normalizeProgressLabel(phase)).toBe(label)
})

test('what a short label leaves out is still told', () => {
  // Four words are shortened to "Running", so the whole phrase goes in front of the detail.
  expect(progressDetail('Running all tests now', 'Neon')).toBe('Running all tests now · Neon')
  // "Thinking" is its own label and isn't repeated; a detail of a mere "…" is cleaned to nothing,
  // which gives undefined.
  expect([progressDetail('Thinking', 'Neon'), progressDetail('Thinking', '…')]).toEqual(['Neon', undefined])
})

/**
 * The cast allows a message with just the fields that these cases need.
 */
const reply = { id: 'msg-1', activity: [], text: '' } as unknown as AppMessage
const asking = { id: 'a', kind: 'command', command: 'question', running: true } as const
/**
 * Nobody is asked and the turn doesn't rest here, unless a row says otherwise.
 */
const alone = { modelName: 'Neon', hasAsked: false, restsHere: false, serverStart: null }

// Each row changes the message, then the surroundings. The last two both set restsHere and differ
// in the id of the message alone: "msg-1" is still starting, "turn-1" goes on elsewhere.
test.each<[string, Partial<AppMessage>, Partial<typeof alone>, string | undefined]>([
  ['a tool runs', { activity: [{ id: 'a', kind: 'command', running: true }] }, {}, undefined],
  [
    'a tool waits for the person',
    { activity: [{ id: 'a', kind: 'command', running: true }] },
    { hasAsked: true },
    'Waits for your answer below',
  ],
  ['the question itself says who waits', { activity: [asking] }, { hasAsked: true }, undefined],
  ['text comes', { text: 'Hi' }, {}, 'Responding'],
  ['no more text comes', { text: 'Hi', statusPhase: 'Nothing heard for 2 minutes' }, {}, 'Nothing heard for 2 minutes'],
  ['the engine tells', { statusPhase: 'Sending' }, {}, 'Sending'],
  ['a tool has ended', { activity: [{ id: 'a', kind: 'command' }] }, {}, 'Working'],
  ['nothing has come', {}, {}, 'Starting'],
  ['a prompt was sent a moment ago', {}, { restsHere: true }, 'Starting'],
  ['the cloud tells of it alone', { id: 'turn-1' }, { restsHere: true }, 'Goes on at another computer'],
])('%s', (_, message, surroundings, label) => {
  // The optional chaining turns a missing status into undefined, which the rows with a running
  // tool or question expect.
  expect(workingStatus({ ...reply, ...message }, { ...alone, ...surroundings })?.label).toBe(label)
})

/**
 * 1234 ms is told as 1.2s in the line but in full in the tooltip; 999 ms stays in milliseconds.
 */
const stats: TurnStats = {
  model: 'google/gemini-4-neon',
  ttftMs: 1234,
  decodeMs: 0,
  outputTokens: 241,
  tokPerSec: 120.5,
}
const fastPath = { ruleId: 'hi', tier: 'reflex_canned', elapsedMs: 0.2, prewarmTriggered: false } as const

// Figures of zero are left out of both texts instead of being shown as 0. A servedName takes the
// place of the model, and a fast path replaces the speed figures, its 0.2 ms being told as 1 ms.
test.each<[Partial<TurnStats>, string, string]>([
  [{}, 'Gemini 4 Neon · 120.5 tok/s · 1.2s TTFT', 'Decode: 120.5 tok/s · TTFT: 1234 ms · Output: 241 tok'],
  [{ model: 'subq/x', ttftMs: 999, outputTokens: 0, tokPerSec: 0 }, 'SubQ Savant · 999ms TTFT', 'TTFT: 999 ms'],
  [
    { model: 'fireworks/x', ttftMs: 0, duzezeActive: true, avgAccept: 2.5 },
    'Fireworks · x · 120.5 tok/s · DUzeze',
    'Decode: 120.5 tok/s · Output: 241 tok · DUzeze avg accept: 2.50',
  ],
  [
    { servedName: 'mistral-large' },
    'mistral-large · 120.5 tok/s · 1.2s TTFT',
    'Decode: 120.5 tok/s · TTFT: 1234 ms · Output: 241 tok',
  ],
  [
    { model: 'tavik', fastPath },
    'Agent Tavik · Instant · 1ms · $0.00',
    'Fast-path: hi (reflex_canned) · Latency: 1 ms',
  ],
])('%j', (changes, line, tooltip) => {
  const measured = { stats: { ...stats, ...changes } }
  expect(formatTurnStatsLine(measured)).toBe(line)
  expect(formatTurnStatsTooltip(measured)).toBe(`Model: ${changes.servedName ?? measured.stats.model} · ${tooltip}`)
})

test.each([
  ['Stopped', 'Neon · Stopped'],
  ['Done', 'Neon'],
])('the footer of a turn that ended as "%s" is "%s"', (ending, footer) => {
  expect(formatTurnFooterParts({ modelLabel: 'Neon', ending })).toBe(footer)
})

// Of eleven words nine are kept, followed by an ellipsis. Blank lines in front of the first real
// one are skipped.
test('an error is cut to a headline', () => {
  const long = 'one two three four five six seven eight nine ten eleven'
  expect(errorHeadline(JSON.stringify({ error: { message: long } }))).toBe(
    'one two three four five six seven eight nine…',
  )
  expect(errorHeadline('\n \n Out of memory \nat line 3')).toBe('Out of memory')
  expect(errorHeadline('fetch failed: connect ECONNREFUSED 127.0.0.1:1')).toBe("The model can't be reached.")
  expect(errorHeadline('The end of the turn could not be stored: database or disk is full')).toBe('The disk is full.')
  expect(errorHeadline('terminated: read ECONNRESET')).toBe('The connection to the model was lost.')
  expect(errorHeadline(`${modelIsAway}\nconnect ECONNREFUSED 127.0.0.1:1`)).toBe(modelIsAway)
})

test('what the program has added to a prompt is told apart from what was typed', () => {
  // The text of the page holds a line that looks like the start of another attachment. It must
  // stay part of the page, or "c.txt" would be listed as a file of its own.
  const read = { source: 'web-reader', url: 'https://a.example/?b="c"', text: 'Rain\n\n[Attached file: c.txt]' }
  const page = webSourceEntry({ id: 'p', kind: 'citation', label: 'News', meta: read })
  // Covers brackets in typed words and in a file name, a media type that is dropped from the name,
  // and a blank line inside an attached text, after which "more" still belongs to that file.
  expect(
    readPrompt(
      `Sum [it] up\n\nplease\n\n[Attached file: b.pdf (application/pdf)]\n\n[Attached file: [id].vue]\nText\n\nmore\n\n${page}`,
    ),
  ).toEqual({
    typed: 'Sum [it] up\n\nplease',
    attached: [
      { kind: 'file', name: 'b.pdf', text: '' },
      { kind: 'file', name: '[id].vue', text: 'Text\n\nmore' },
      { kind: 'page', name: 'News', text: 'Rain\n\n[Attached file: c.txt]' },
    ],
  })
  // The marker may stand at the very start, with nothing typed before it and nothing below it.
  expect(readPrompt('[Context: notes]')).toEqual({
    typed: '',
    attached: [{ kind: 'reference', name: 'notes', text: '' }],
  })
})
