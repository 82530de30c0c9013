/*
 * Checks how a prompt becomes a list of suggestions: finding the trigger, scoring a text against a
 * query, and searching the sources. The first tables call one function each, while the last chains
 * detection and search over the shared `sources`, as the popover does.
 */
import { expect, test } from 'vitest'
import { scoreMatch } from './score-match.ts'
import { searchComposerSuggestions } from './search.ts'
import { detectComposerTrigger } from './trigger.ts'
import type { SuggestionSources } from './types.ts'

test.each([
  ['hello /pl', { kind: 'slash-command', query: 'pl', from: 6, to: 9, atPromptStart: false }],
  ['/usr/bin', null],
  ['see #12', { kind: 'pull-request', query: '12' }],
  ['## Heading', null],
  ['a\n@no', { kind: 'mention', query: 'no', from: 2 }],
  ['mail@me', null],
  ['请看@main', { kind: 'mention', query: 'main', from: 2, to: 7 }],
  ['@claude、@ma', { kind: 'mention', query: 'ma', from: 8 }],
  ['请看a@main', null],
  ['見て＠main', { kind: 'mention', query: 'main', from: 2, to: 7 }],
  ['/tbench --tb2 ', { kind: 'tbench-arg', query: '', tbench: { suite: 'tb2', taskOnly: false } }],
  ['/tb run fi', { kind: 'tbench-arg', query: 'fi', from: 8, tbench: { suite: 'auto', taskOnly: true } }],
  ['/tbench --pu', null],
])('%j asks for %j', (prompt, trigger) => {
  if (trigger) expect(detectComposerTrigger(prompt)).toMatchObject(trigger)
  else expect(detectComposerTrigger(prompt)).toBeNull()
})

test('text without spaces is read as fast as any other', () => {
  const start = performance.now()
  // The blank is at 60,000 and the sign at 60,001. A search that began anew at each letter would
  // run to the blank each time, some 1.8 billion steps.
  expect(detectComposerTrigger(`${'漢'.repeat(60_000)} @no`)).toMatchObject({ from: 60_001 })
  expect(performance.now() - start).toBeLessThan(1000)
})

test.each([
  ['src/main.rs', 'main', 10.03],
  ['remain', 'main', 30.02],
  ['mxaxixn', 'main', 103.03],
  ['main', 'MAIN', 0],
  ['main', 'maim', null],
])('%s scores %s', (text, query, score) => {
  expect(scoreMatch(text, query)).toBe(score)
})

/**
 * `Main off` matches `main` but is disabled, so no row expects it. The pull requests stand with
 * 123 first, so that `#12` shows the exact number overtaking it.
 */
const sources: SuggestionSources = {
  models: [
    { id: 'p/main', label: 'Main', provider: 'P' },
    { id: 'p/off', label: 'Main off', provider: 'P', disabled: true },
  ],
  mentionFiles: [
    { path: 'src/main.rs', name: 'main.rs', kind: 'file' },
    { path: '.env', name: '.env', kind: 'file' },
    { path: 'main', name: 'main', kind: 'dir' },
  ],
  mentionThreads: [{ id: 't', title: 'Mainline', kind: 'thread' }],
  externalDelegates: [{ id: 'antigravity', label: '@agy', detail: 'Helps', mention: '@agy', slashCommand: 'agy' }],
  mentionPrs: [123, 12].map((prNumber) => ({ id: `${prNumber}`, prNumber, title: 'T', repoSlug: 'r', status: 'open' })),
}

test.each([
  ['/compa', ['/compact']],
  ['/deleg', ['/delegate', '/agy']],
  ['ask /deleg', []],
  ['files in /tmp', []],
  ['go on /clear', []],
  ['@main', ['main.rs', 'Mainline', 'Main']],
  ['@model:', ['Main']],
  ['@thread', ['Mainline']],
  ['@read', []],
  ['@', ['@agy', '.env', 'main.rs']],
  ['#12', ['#12 T', '#123 T']],
  ['#', ['#123 T', '#12 T']],
  ['/tbench tb4/c', ['cad-model', 'coq-block-bound', 'cargo-flight-dispatch']],
  ['/tbench load fix-g', ['fix-git']],
])('%s finds %j first', (prompt, labels) => {
  const found = searchComposerSuggestions(detectComposerTrigger(prompt)!, sources)
  // A row with fewer than three labels claims that nothing else is found.
  expect(found.map(({ label }) => label).slice(0, 3)).toEqual(labels)
})
