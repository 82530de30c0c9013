/*
 * Plays whole sequences of calls and compares what the guards say to each one. `wordsOfGuards`
 * sets up a small Git project, runs the answers in one turn and reduces each result to the guards'
 * words. The first table holds sensible ways of working that must stay without remarks, the second
 * holds futile ones with the exact call at which a remark is due. The failing test script prints
 * changing times, so repeated failures must be recognised although their output differs.
 */
import { execFileSync } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { startTestHarness } from '../harness.fixture.ts'

const call = (name: string, input: object) => [{ call: name, input }]
const shell = (command: string) => call('shell', { command })
const read = (name: string) => call('read', { path: name })
const write = (name: string, content: string) => call('write', { path: name, content })
const times = <Item>(count: number, make: (index: number) => Item) => Array.from({ length: count }, (_, at) => make(at))
/** Fails with these words, and says how long it took. */
const failingTest = (words: string) =>
  write('test.sh', `echo "Error: ${words}"; echo "Duration $(date +%N)ms"; echo "1 failed in $(date +%N) ms"; exit 1`)

/**
 * A ToolPulse text is cut at the first of `.`, `,`, `—` or `(`, so `[ToolPulse: Failure Inertia —
 * identical…` leaves `[ToolPulse: Failure Inertia ` with its final space. Hints that begin with
 * `Blind Edit` are left out, as they aren't about the way taken.
 */
const byGuards =
  /\[ToolPulse: (?!Blind Edit)[^.,—(]*|\[Harness: Read-Only Spin \w+|BACKTRACK|Duplicate read|Repeated shell chunk-slicing/g

/** What the guards have said of each call; "" for nothing. */
async function wordsOfGuards(answers: readonly object[][]): Promise<readonly string[]> {
  const { ask, folder, harness, results } = await startTestHarness({ answers: [...answers, ['Done.']] as never })
  const git = (...words: string[]) => execFileSync('git', words, { cwd: folder, stdio: 'ignore' })
  // 400 lines are just enough for eight pieces of 50; the last piece is 351 to 400.
  const lines = Array.from({ length: 400 }, (_, at) => `line ${at}`).join('\n')
  await writeFile(path.join(folder, 'long.txt'), lines)
  await writeFile(path.join(folder, 'a.txt'), 'one')
  git('init', '-q', '-b', 'main')
  git('add', '.')
  // The identity is given in the command, so the commit doesn't depend on the Git settings of the
  // computer.
  git('-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-qm', 'One')
  // Both branches point to the same commit, so `a.txt` reads the same after each switch.
  git('branch', 'other')
  // The notes all differ and the licences are all equal, so that reading many files can be tried
  // with and without new content. 26 is also the length of the spinning sequences below.
  for (let at = 0; at < 26; at++) {
    await writeFile(path.join(folder, `note-${at}.md`), `About ${at}`)
    await writeFile(path.join(folder, `licence-${at}`), 'Free for all')
  }
  // Gives the same answer each time, as a tool may whose effect lies elsewhere: repeating it must
  // not look futile.
  const turnPage = {
    name: 'turn_page',
    description: '',
    input: {},
    execute: () => Effect.succeed({ content: 'Done.' }),
  }
  await Effect.runPromise(harness.engine.tool.transform((registry) => registry.add(turnPage)))
  await ask('Go on.')
  // One entry per call, with several remarks on the same call joined by ` + `.
  return (await results()).map((text) => String(text).match(byGuards)?.join(' + ') ?? '')
}

test.each<[string, object[][]]>([
  ['looks again after something else was done', [1, 2, 3, 4].flatMap((at) => [read('a.txt'), shell(`mkdir b${at}`)])],
  [
    'reads a file on two branches',
    ['other', 'main', 'other'].flatMap((name) => [read('a.txt'), shell(`git switch ${name}`)]),
  ],
  ['waits for a file', times(5, () => shell('sleep 0.01; cat not-yet'))],
  ['runs what goes well again and again', times(5, () => shell('cat a.txt'))],
  ['turns page after page', times(4, () => call('turn_page', {}))],
  ['reads a long file in pieces', times(8, (at) => shell(`sed -n '${at * 50 + 1},${at * 50 + 50}p' long.txt`))],
  ['searches in vain', times(3, (at) => shell(`grep nothing-${at} a.txt`))],
  ['reads all notes', times(26, (at) => read(`note-${at}.md`))],
  ['finds that files are equal', times(26, (at) => read(`licence-${at}`))],
  [
    'writes the tests first, and mends one after the other',
    ['no parser', 'no printer', 'no reader'].flatMap((words, at) => [
      failingTest(words),
      shell('sh test.sh'),
      write('a.txt', `${at}`),
    ]),
  ],
  [
    'installs what was missing',
    [
      write('test.sh', 'echo "Error: module not found"; echo "Found: $(ls modules 2>&1)"; exit 1'),
      shell('sh test.sh'),
      shell('mkdir -p modules/parser'),
      shell('sh test.sh'),
    ],
  ],
])('nobody disturbs an agent that %s', async (_, answers) => {
  // Only remarks are left after the filter, so a failure shows their words.
  expect((await wordsOfGuards(answers)).filter(Boolean)).toEqual([])
})

/**
 * Each round is two calls, an edit and a run. One failing test and four rounds make nine results,
 * and the reminder is due at the ninth. The pipe into `tail` hides the script's exit code, so the
 * failure has to be seen in another way.
 */
const mending = (count: number) =>
  times(count, (at) => [write('a.txt', `${at}`), shell('sh test.sh | tail -n 5')]).flat()
const repetition = '[ToolPulse: Calling Repetition '
const inertia = '[ToolPulse: Failure Inertia '
/**
 * Counted from 0: the 19th call brings the budget warning and the 26th meets the ceiling, with
 * silence in between.
 */
const spinning = times(26, (at) =>
  at === 18 ? '[Harness: Read-Only Spin Budget' : at > 24 ? '[Harness: Read-Only Spin Ceiling' : '',
)

// Where the test passes once, three rounds before it and four after it make 18 results with the
// other calls. The reminder comes only at the last, which shows that a pass starts the count
// afresh.
test.each<[string, object[][], string[]]>([
  [
    'reads the same again and again',
    times(4, () => read('a.txt')),
    ['', repetition, 'Duplicate read', 'Duplicate read'],
  ],
  ['looks for one file after the other that isn’t there', times(3, (at) => read(`none-${at}`)), ['', '', inertia]],
  [
    'fails at the same thing again and again',
    [failingTest('no parser'), ...['', ' -v', ' -q'].map((option) => shell(`sh test.sh${option}`))],
    ['', '', '', inertia],
  ],
  [
    'edits without any effect on the test',
    [failingTest('no parser'), ...mending(4)],
    [...times(8, () => ''), 'BACKTRACK'],
  ],
  [
    'had the test pass once',
    [failingTest('a'), ...mending(3), write('test.sh', 'exit 0'), shell('sh test.sh'), failingTest('b'), ...mending(4)],
    [...times(17, () => ''), 'BACKTRACK'],
  ],
  [
    'reads the same piece of a file over and over',
    times(7, () => shell(`sed -n '1,9p' long.txt`)),
    ['', '', '', '', '[ToolPulse: Repeated shell chunk-slicing warning ', '', 'Repeated shell chunk-slicing'],
  ],
  ['searches on without finding anything', times(26, (at) => call('glob', { pattern: `nothing-${at}` })), spinning],
  ['reads on where a file has ended', times(26, (at) => call('read', { path: 'a.txt', offset: 5 + at })), spinning],
])('an agent hears of it when it %s', async (_, answers, words) => {
  // Compares the silent calls, too, so a remark that comes too early fails the test just like a
  // missing one.
  expect(await wordsOfGuards(answers)).toEqual(words)
})
