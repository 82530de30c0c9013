/*
 * Checks the wording and state of activity steps, mostly through whole lists of items instead of
 * single helpers. The builders make items from a few fields, and `steps` sends them through
 * grouping, title, summary and state to give one string per step, so the order of items within a
 * call matters. Later tables look at the described facts of one item, the line for a whole turn,
 * and the labels of commands and thoughts on their own.
 */
import { expect, test } from 'vitest'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { describeActivityItem } from './describe-item.ts'
import { formatElapsedShort } from './labels.ts'
import { thoughtSummary, toolCommandLabel } from './step-labels.ts'
import {
  activityGroupLabel,
  activityStepState,
  activityStepSummary,
  activityStepTitle,
  groupActivitySteps,
} from './steps.ts'

/**
 * Shared by all tests in the file, so items get different ids unless `more` sets one.
 */
let count = 0
const item = (kind: ActivityItem['kind'], more: Partial<ActivityItem>): ActivityItem => ({
  id: `i${++count}`,
  kind,
  ...more,
})
/**
 * By default a command has ended well with no output; `more` is spread last and so can turn it
 * into a failed, running or refused one.
 */
const ran = (command: string, more: Partial<ActivityItem> = {}) =>
  item('command', { command, exit: 0, output: '', ...more })
/**
 * One line removed and three added, which is where `+3 −1` in the expected texts comes from.
 */
const diff = '@@ -1,2 +1,3 @@\n a\n-b\n+c\n+d\n+e'
/**
 * The second file tests two ways of counting. Inside its hunk, `--- a` is a removed line although
 * it looks like a file header, and the closing note stands for 8 more. With the one removal from
 * `diff` that makes 1 + 1 + 8 = 10, hence `+3 −10`.
 */
const patch = `diff --git a/src/a.ts b/src/a.ts\n--- a/src/a.ts\n+++ b/src/a.ts\n${diff}
diff --git a/b.ts b/b.ts\ndeleted file mode 100644\n--- a/b.ts\n+++ /dev/null\n@@ -1,9 +0,0 @@\n--- a\n\\ 8 more lines: +0 −8\n`

/** Each step as "Title: summary", with its state when that isn't `done`. */
const steps = (...items: readonly ActivityItem[]) =>
  groupActivitySteps(items).map((step) => {
    const state = activityStepState(step)
    // An empty title or summary is dropped together with its colon, so a subagent with a two-word
    // description shows just its title.
    const text = [activityStepTitle(step), activityStepSummary(step)].filter(Boolean).join(': ')
    return state === 'done' ? text : `${text} (${state})`
  })

test('what went well one after the other is one step', () => {
  const read = (path: string) => ran(`Read src/${path}`)
  // The `view` item joins the two read commands because batches go by category, not by kind. The
  // edit ends that batch, so the later reads of `a.ts` start a new one, where two reads of one
  // file give the singular title and `×2`.
  expect(
    steps(read('a.ts'), read('b.ts'), item('view', { path: 'c.ts' }), ran('Edit a.ts'), read('a.ts'), read('a.ts')),
  ).toEqual(['Read 3 files: a.ts, b.ts +1', 'Edited file: a.ts', 'Read file: a.ts ×2'])
  // `ls` and `LS` count as two commands but share one label. The failed and running `npm test`
  // stay apart, as does the failed edit after a good one of the same file. A refused command is
  // pending although its exit code is 1.
  expect(
    steps(
      ran('ls'),
      ran('LS'),
      ran('npm test', { exit: 1 }),
      ran('npm test', { running: true }),
      ran('Edit docs/plan.md', { output: diff }),
      ran('Edit docs/plan.md', { output: diff, exit: 1 }),
      ran('Write /etc/hosts', { output: 'Not run: You said no.', exit: 1 }),
      ran('git push', { running: true, waitingPermission: true }),
      item('view', { path: 'src/none.ts', found: false }),
      item('view', { path: 'locked.ts', found: false, output: 'No access.' }),
      ran('Apply patch', { output: patch }),
      ran('question', { output: '**Which** `size`? (no answer)\nWhich page?\n```ts\nlet a\n``` https://a.example' }),
      item('thought', { text: '**Next:** write' }),
      item('subagent', { description: 'Look around', running: true, waitingPermission: true }),
      item('subagent', { description: 'Find what the tests need' }),
      item('subagent', { description: 'Tidy up', status: 'stopped' }),
    ),
  ).toEqual([
    'Ran 2 commands: ls',
    'Tests failed: npm test (failed)',
    'Running tests: npm test (running)',
    'Edited file: plan.md (+3 −1)',
    'Could not edit: plan.md (failed)',
    'Not run: hosts (pending)',
    'Waiting for you: git push (waiting)',
    'Not found: none.ts (failed)',
    'Could not read: locked.ts (failed)',
    'Edited file: a.ts, b.ts (+3 −10)',
    'Asked a question: Which size? · Which page? · let a · https://a.example',
    'Thought: Next',
    'Look around (waiting)',
    'Find what: the tests need',
    'Tidy up (pending)',
  ])
})

test('calls of own tools are told in words', () => {
  // The summary of a plan is the first line of its output; the list below it is left out.
  const plan = ran('todowrite', { output: '1 of 2 done\n\n✓ Look\n→ Mend' })
  expect(
    steps(plan, ran('memory_remember bird'), ran('tavik_ledger', { exit: 1 }), ran('vantrel.search_conversations hen')),
  ).toEqual(['Planned: 1 of 2 done', 'Took notes: bird', 'Could not take notes (failed)', 'Looked back: hen'])
})

// The false cases name tests without running them: in a file name, a quoted message, a shell
// condition, an excluded task or a package to install. Quoted text goes before the command is
// split, so the `;` inside the commit message starts no new part.
test.each([
  ['npm test', true],
  ['cd app && ./node_modules/.bin/vitest run a.test.ts | tail', true],
  ['node --test', true],
  ['git mv a.js b.js && sed -i s/a/b/ test/a.test.js', false],
  ['git commit -m "Mend it; test it"', false],
  ['test -f a || node test-server.js', false],
  ['github_create_issue Fix the flaky tests', false],
  ['gradle_run_tests app', true],
  ['FOO_BAR=1 npm test', true],
  ['./gradlew build -x test', false],
  ['pip install pytest', false],
  ['mvn -q test-compile', false],
  ['. .venv/bin/activate && pytest -x', true],
])('%s runs tests: %s', (command, isTest) => {
  // Each command exits with 0, so a recognised test run gets the title for finished tests.
  expect(steps(ran(command))[0]!.startsWith('Ran tests')).toBe(isTest)
})

// The handover and the subagent are matched by the same text, `Tidy up`. Only a handover that has
// not failed gives way to its subagent; a failed one remains as a step of its own.
test('who takes a task over shows it alone', () => {
  const task = ran('external_agents_delegate_claude Tidy up', { running: true })
  const helper = item('subagent', { description: 'Tidy up', running: true })
  expect(steps(task)).toEqual(['Handing over a task: Tidy up (running)'])
  expect(steps(task, helper)).toEqual(['Tidy up (running)'])
  // Its work may be done and yet not have come into the project.
  const failed = ran('delegate_agent Tidy up', { exit: 1 })
  expect(steps(failed, item('subagent', { description: 'Tidy up' }))).toEqual([
    'Handover failed: Tidy up (failed)',
    'Tidy up',
  ])
})

// Several rows sit on a limit: 84 characters leave `call` empty and 85 fill it, an action of 41
// characters is cut to 39 and an ellipsis, and a tool count of 2.5 becomes 2. The last row has the
// status `failed` but a time to resume, so it counts as resting and not as failed.
test.each<[string, ActivityItem, object]>([
  ['a short command', ran('x'.repeat(84)), { verb: 'Ran', call: '' }],
  ['a long command', ran('x'.repeat(85)), { call: 'x'.repeat(85) }],
  ['a command without its target', ran('Read '), { category: 'exec', target: 'Read' }],
  ['a timeout', ran('sleep 9', { exit: 124, timedOut: true }), { failed: true, statusTag: 'timeout' }],
  ['an interrupted command', ran('sleep 9', { exit: null, interrupted: true }), { verb: 'Interrupted', failed: true }],
  [
    'a missing file',
    item('view', { path: 'a/b', found: false }),
    { output: 'No such file.', statusTag: 'not found', path: '' },
  ],
  ['an edit', ran('edit a/b.ts', { output: diff }), { diff, diffAdded: 3, diffRemoved: 1, output: '', path: 'a/b.ts' }],
  [
    'a failed edit',
    ran('edit a/b.ts', { output: diff, exit: 1 }),
    { verb: 'Could not edit', diff: '', output: diff, call: 'a/b.ts' },
  ],
  [
    'a subagent of old',
    ran('subagent find it', { output: 'sessionID: ses_a-1' }),
    { category: 'subagent', verb: 'Ran a subagent', target: 'find it', subagentId: 'ses_a-1' },
  ],
  [
    'a running subagent',
    item('subagent', {
      agent: 'explore',
      description: 'Find it',
      status: 'Running',
      currentAction: 'a'.repeat(41),
      toolCount: 2.5,
    }),
    { target: 'Explore · Find it', running: true, statusTag: `${'a'.repeat(39)}…`, subagentToolCount: 2 },
  ],
  [
    'a subagent that waits for its limit',
    item('subagent', {
      status: 'failed',
      startedAtMs: +new Date(2027, 0, 2, 6),
      durationMs: 60_000,
      resumesAtMs: +new Date(2027, 0, 2, 7, 32),
    }),
    { verb: 'Subagent rests', failed: false, running: false, statusTag: 'Goes on at 07:32' },
  ],
])('%s', (_, given, facts) => {
  // Only the facts named in a row are compared; other fields may differ without failing the test.
  expect(describeActivityItem(given)).toMatchObject(facts)
})

test('the whole turn in one line', () => {
  const items = [
    item('thought', { text: 'a' }),
    item('said', { text: 'b' }),
    item('thought', { text: 'c' }),
    ran('ls'),
    ran('Read a', { interrupted: true }),
    ran('Read a'),
  ]
  // The remark between the thoughts is not counted. The interrupted read adds to `interrupted`
  // alone, so the later read of the same file is the one that counts.
  expect(activityGroupLabel(items, null)).toBe('Thought 2 times · ran 1 command · read 1 file · 1 interrupted')
  // With a duration given, the two thoughts are no longer listed.
  expect(activityGroupLabel(items.slice(0, 4), 12)).toBe('Worked for 12s · ran 1 command')
  expect(activityGroupLabel(items.slice(1, 2), null)).toBe('Worked')
  // A failed command was still run, but a failed edit changed no file: one command, no edit, two
  // failures.
  expect(activityGroupLabel([ran('edit a', { exit: 1 }), ran('ls', { exit: 1 })], null)).toBe(
    'Ran 1 command · 2 failed',
  )
  // The failed attempt does not use up the file, so the second attempt still counts as one edited
  // file.
  expect(activityGroupLabel([ran('edit a', { exit: 1 }), ran('edit a')], null)).toBe('Edited 1 file · 1 failed')
  // The values lie on both sides of each change of unit. From a minute on, two units are shown,
  // even when the smaller one is zero.
  expect([59, 60, 3599, 3600, 86_399, 86_400].map(formatElapsedShort)).toEqual([
    '59s',
    '1m 0s',
    '59m 59s',
    '1h 0m',
    '23h 59m',
    '1d 0h',
  ])
})

// `constructor` must not find a property inherited from `Object.prototype` in the label table. The
// double space before `search` shows that blanks are collapsed before matching. A command of 52
// characters stays whole, while 53 become 51 and an ellipsis.
test.each([
  ['vx-mcp call vantrel.mail.search --query x', 'Search email'],
  ['vx-mcp call github.list_open_issues', 'List open issues (github)'],
  ['vx-mcp call vantrel.drive.sync_now', 'Sync now (drive)'],
  ['vx-mcp call vantrel.sync_now', 'Sync now'],
  ['vx-mcp call notion.search_notion', 'Search notion'],
  ['vx-mcp call constructor', 'Constructor'],
  ['vx-mcp  search mail --namespace vantrel.mail', 'Search mail tools'],
  ['vx-mcp search', 'Search tools'],
  ['x'.repeat(52), 'x'.repeat(52)],
  ['x'.repeat(53), `${'x'.repeat(51)}…`],
])('%s is "%s"', (command, label) => {
  expect(toolCommandLabel(command)).toBe(label)
})

// `Hmm.` is too short to end the summary, since at least 8 characters must come before the closing
// mark. Without such a mark the whole line is taken and cut to 84 characters, ellipsis included.
test.each([
  ['**The parser:**\n\nIt drops a row.', 'The parser'],
  ['\n## Look at `readRows`\nNow', 'Look at readRows'],
  ['Hmm. I should read it first. Then write.', 'Hmm. I should read it first.'],
  ['a'.repeat(90), `${'a'.repeat(83)}…`],
  [' \n# ', ''],
])('%j is about "%s"', (thought, headline) => {
  expect(thoughtSummary(thought)).toBe(headline)
})
