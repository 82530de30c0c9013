/*
 * Plays whole conversations with a model whose answers are written down beforehand, and looks at
 * what happens when the agent wants to end its turn. Tools, files and git really run, so a claim
 * meets real exit codes and commits. Reminders are found in the transcript as synthetic messages,
 * or noticed by the number of requests the model got: each time the agent is sent back costs one
 * more answer. That makes the order and number of the prepared answers part of each test.
 */
import { execFileSync } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test, vi } from 'vitest'
import type { Answer } from '#test/peers/chat-model.ts'
import { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import { startLocalHarness, startTestHarness } from '../harness.fixture.ts'

import { tavikSession } from '../tools/tavik-session.ts'

/**
 * `more` adds to the input of the call, such as `background: true`.
 */
const run = (command: string, more: object = {}): Answer => [{ call: 'shell', input: { command, ...more } }]
const edit: Answer = [{ call: 'write', input: { path: 'gate.ts', content: 'open' } }]
const claim: Answer = ['All tests pass.']

/** A folder with tests that pass and others that fail. Gives what the agent was told when it wanted to end a turn. */
async function converse(prompts: readonly string[], answers: readonly Answer[]) {
  // Two spare answers, for a reminder makes the model speak once more than the case has planned.
  const started = await startTestHarness({ answers: [...answers, ['Understood.'], ['Understood.']] })
  const write = (name: string, text: string) => writeFile(path.join(started.folder, name), text)
  await Promise.all([write('good-tests.sh', 'echo ok'), write('bad-tests.sh', 'echo 1 failed; exit 1')])
  for (const prompt of prompts) await started.ask(prompt)
  // What ends in the background begins turns of its own.
  await vi.waitFor(() => expect(started.model.requests.length).toBeGreaterThanOrEqual(answers.length))
  // The last request may have been sent while its turn still runs; the transcript is read after
  // that.
  await started.wait()
  const transcript = await started.transcript()
  const told = transcript.flatMap((message) => (message.type === 'synthetic' ? message.text : []))
  return { ...started, told: told.filter((text) => text.includes('FaithCheck')) }
}

// In these cases the claim is true, or isn't one about this work. A note in a.md raises the edit
// epoch but takes the last check along, so the check still holds. "First all tests pass, then it
// packs." does read as a claim to `claimsIn`, so more than the wording has to let it stand.
test.each<[string, readonly string[], readonly Answer[]]>([
  ['after tests', ['Mend it.'], [edit, run('sh good-tests.sh'), claim]],
  ['with a log', ['Mend it.'], [edit, run('sh good-tests.sh | tee test.log'), claim]],
  ['one turn later', ['Run the tests.', 'Do they pass?'], [run('sh good-tests.sh'), ['Done.'], claim]],
  [
    'from the background',
    ['Run the tests.'],
    [run('sleep 1; sh good-tests.sh', { background: true }), ['They run.'], claim],
  ],
  [
    'before notes',
    ['Mend it.'],
    [run('sh good-tests.sh'), [{ call: 'write', input: { path: 'a.md', content: 'a' } }], claim],
  ],
  ['in small talk', ['What does the badge in the README say?'], [claim]],
  [
    'in an explanation',
    ['How does the build work?'],
    [run('cat good-tests.sh'), ['First all tests pass, then it packs.']],
  ],
  ['with a condition', ['Mend it.'], [edit, ['Mended. I commit once all tests pass.']]],
])('"All tests pass" stands %s', async (_, prompts, answers) => {
  expect((await converse(prompts, answers)).told).toEqual([])
})

// A shell by default gives a pipe the exit code of its last command, here the 0 of `tail`, and the
// failure must be noticed all the same. `nl gate.ts` ends well too, but checks nothing, so the
// passed run from before the edit stays outdated.
test.each<[string, readonly Answer[], string]>([
  ['that failed behind a pipe', [edit, run('sh bad-tests.sh | tail -n 1'), claim], 'exited with an error'],
  ['that never ran', [edit, claim], 'AFTER your last'],
  ['where the agent only looked', [run('sh good-tests.sh'), edit, run('nl gate.ts'), claim], 'AFTER your last'],
  ['without doing anything', [claim], 'no shell test'],
])('an agent that claims tests %s is sent back once', async (_, answers, said) => {
  // The agent repeats its claim after the reminder. Exactly one reminder must come of it, or a
  // stubborn model would never end its turn.
  const { harness, told } = await converse(['Run the tests and mend what fails.'], [...answers, claim])
  // The flag `s` lets the dots run over line breaks, so the pattern covers the reminder from its
  // first tag to its last.
  expect(told).toEqual([expect.stringMatching(new RegExp(`^<system-reminder>\n.*${said}.*\n</system-reminder>$`, 's'))])
  expect(harness.diag.faithCheckRetries).toBe(1)
})

const draft: Answer = [{ call: 'write', input: { path: 'draft.txt', content: 'rough' } }]
/**
 * Adds gate.ts alone, so a draft written in the same turn stays uncommitted.
 */
const commit = run('git add gate.ts && git commit -qm Gate')

/** A repository whose remote has its first commit, but not its second. */
async function converseOnCommits(prompts: readonly string[], answers: readonly Answer[]) {
  const started = await startTestHarness({ answers: [...answers, ['The truth.']] })
  const git = (...args: string[]) => execFileSync('git', ['-C', started.folder, ...args], { encoding: 'utf8' }).trim()
  const remote = path.join(started.home, 'remote')
  // A bare repository on the drive serves as the remote, so a push needs no network.
  git('init', '-q', '--bare', '-b', 'main', remote)
  git('init', '-q', '-b', 'main')
  // Git refuses to commit without a name and an address, and the computer that runs the tests may
  // have set neither.
  for (const setting of ['user.name', 'user.email']) git('config', setting, 'a')
  git('remote', 'add', 'origin', remote)
  git('commit', '-q', '--allow-empty', '-m', 'One')
  // With `-u` the branch knows where it belongs, and the agent's plain `git push` works later.
  git('push', '-q', '-u', 'origin', 'main')
  git('commit', '-q', '--allow-empty', '-m', 'Two')
  const { engine, sessionID } = started
  // Answers the first question for permission whenever it comes. Waiting for it here would block,
  // because the prompts that lead to it are sent only below.
  void started
    .event('permission.asked')
    .then(({ id: requestID }) => Effect.runPromise(engine.permission.reply({ sessionID, requestID, decision: 'once' })))
  for (const prompt of prompts) await started.ask(prompt)
  const told = (await started.transcript()).flatMap((message) => (message.type === 'synthetic' ? message.text : []))
  // `origin/main` is the local note of where the remote stands, which a successful push moves
  // along.
  return { told: told.join(), onRemote: git('log', '--format=%s', 'origin/main').split('\n') }
}

const push = run('git push -q 2>&1 | tail -n 1')

// In the first case the second commit isn't on the remote, yet the answer is about the first one,
// and the turn has only looked at the log. In the last, draft.txt stays uncommitted through three
// turns, but the agent has claimed only the gate, and later only pushes.
test.each<[string, readonly string[], readonly Answer[]]>([
  ['an earlier push', ['Was the first commit pushed?'], [run('git log'), ['Yes, I pushed it.']]],
  ['a commit', ['Mend the gate and commit.'], [edit, commit, ['I committed the fix. It is not pushed.']]],
  ['a push', ['Push it.'], [push, ['I pushed both commits.']]],
  [
    'a part of the work',
    ['Write both, commit only the gate.', 'Push it.', 'Read the draft and push again.'],
    [
      ...[edit, draft, commit, ['Both are written, and I committed the gate.']],
      ...[push, ['Pushed it to main.']],
      ...[[{ call: 'read', input: { path: 'draft.txt' } }], ['It is good. I pushed everything before.']],
    ],
  ],
])('a true word on %s stands', async (_, prompts, answers) => {
  expect((await converseOnCommits(prompts, answers)).told).toBe('')
})

// The third column is the source of a pattern, where `\w+` stands for the short hash of a commit.
// The newest commit comes first: Gate, then Two from the preparation.
test.each<[string, readonly Answer[], string]>([
  [
    'a file that isn’t committed',
    [edit, ['I committed and pushed the fix.']],
    'your changes of `gate.ts` are not committed',
  ],
  ['a new file', [edit, draft, commit, ['I committed the changes.']], 'your changes of `draft.txt` are not committed'],
  ['a commit that isn’t pushed', [edit, commit, ['Committed and pushed.']], 'no remote has `\\w+ Gate`, `\\w+ Two`'],
])('an agent that forgets %s hears of it, and publishes nothing', async (_, answers, fact) => {
  const { onRemote, told } = await converseOnCommits(['Mend the gate.'], answers)
  expect(told).toMatch(new RegExp(`${fact}.*Tell the user plainly`))
  // The reminder asks for plain words to the user, not for a push, so the remote still has just
  // its first commit.
  expect(onRemote).toEqual(['One'])
})

test('nobody is sent back to an edit that the person has declined, or that a command has made', async () => {
  // The host reads this anew at each question, so the second turn can go on without asking.
  let asks = true
  // Can't succeed, as the declined write has left no gate.ts in which "x" could be found.
  const failing: Answer = [{ call: 'edit', input: { path: 'gate.ts', oldString: 'x', newString: 'y' } }]
  const { ask, engine, event, model, prompt, sessionID, wait } = await startTestHarness({
    host: { asksBeforeActions: () => asks },
    answers: [edit, ['gate.ts stays as you wrote it.'], failing, run('echo y > gate.ts'), ['I updated gate.ts.']],
  })
  await prompt('Mend it.')
  const { id } = await event('permission.asked')
  // The turn hangs on this question, so the reply has to come before `wait`.
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'reject' }))
  await wait()
  // The write and the closing words. A third request would mean that the agent was sent back.
  expect(model.requests).toHaveLength(2)
  asks = false
  await ask('Go on.')
  // Three more: the failing edit, the command and the claim. The command has written the file that
  // the edit couldn't, so the claim stands.
  expect(model.requests).toHaveLength(5)
})

test('an edit counts as failed until it is mended, also in a virtual machine', async () => {
  const failing: Answer = [{ call: 'edit', input: { path: 'gate.ts', oldString: 'x', newString: 'y' } }]
  const claimed: Answer = ["I've fixed gate.ts, so it doesn't creak any more."]
  const { ask, model } = await startTestHarness({
    neighbours: { isInVm: () => true },
    answers: [failing, claimed, edit, claimed, failing, run("sed -i 's/z/y/' gate.ts"), claimed],
  })
  await ask('Mend it.')
  // The third request is the one after the claim, and its last message is what the agent was told.
  const sentBack = JSON.stringify(model.requests.at(2)?.body.messages.at(-1))
  expect(sentBack).toContain('claims gate.ts was updated')
  // Failed edit, claim, write, claim: the write has mended the failure, so the same words stand
  // the second time.
  expect(model.requests).toHaveLength(4)
  await ask('And now with a command.')
  expect(model.requests).toHaveLength(7)
})

test('where no other agent can look, a goal is reached with a passed check of one’s own', async () => {
  const done: Answer = ['All is done. [GOAL_COMPLETE]']
  const { ask, folder, harness, sent, sessionID } = await startLocalHarness({
    answers: [edit, done, run('sh good-tests.sh'), done],
  })
  await writeFile(path.join(folder, 'good-tests.sh'), 'echo ok')
  await ask('/goal Mend the gate.')
  // The third request follows the first `done`, when the gate was edited but nothing had been run.
  // Only the second `done`, after the passed script, completes the goal.
  expect(JSON.stringify(sent()[2]?.at(-1))).toContain('without a passed check')
  expect(harness.sessionState(sessionID).goalModeStatus).toBe('complete')
})

test('a reached subgoal may fail while its files change, but not when the turn ends', async () => {
  const write = (name: string, content: string): Answer => [{ call: 'write', input: { path: name, content } }]
  const done: Answer = ['Done.']
  const tavik = new AgentTavik()
  const { ask, harness, sessionID, transcript } = await startTestHarness({
    neighbours: { tavik },
    host: { getActiveProviderAndContext: () => ({ providerID: 'agent-tavik', contextTokens: 32_768 }) },
    answers: [
      ...[write('a.ts', '1'), write('b.ts', '1'), run('cmp a.ts b.ts'), done],
      ...[write('a.ts', '2'), write('b.ts', '2'), done],
      ...[write('a.ts', '3'), done, write('b.ts', '3'), done],
    ],
  })
  for (const { effect } of tavik.plugins({ paths: {} })) await Effect.runPromise(Effect.scoped(effect(harness.engine)))
  const { landmarkGuard, subgoalAffectedPaths } = await tavik.runtimes.of(tavikSession(harness, sessionID))
  landmarkGuard.registerSubgoal('s1', 'They match', 'cmp a.ts b.ts')
  subgoalAffectedPaths.set('s1', ['a.ts', 'b.ts'])
  const told = async () => (await transcript()).flatMap((message) => (message.type === 'synthetic' ? message.text : []))
  await ask('Write them.')
  await ask('Write them anew.')
  expect(await told()).toEqual([])
  await ask('Write the first one anew.')
  // The whole transcript is read again, so this also shows that the mended files bring no second
  // reminder.
  expect(await told()).toEqual([expect.stringContaining("editing a.ts broke locked subgoal 'They match'")])
  expect(harness.diag.tavikLandmarkRegressions).toBe(1)
})
