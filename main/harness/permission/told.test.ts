/*
 * Runs isTold over a table of prompts and compares the verbs it finds with the expected ones, then
 * bounds the time it takes for very long text. Each row is tried with the whole verb list, so one
 * verb too many fails it just as a missing one does. An empty expectation means that the prompt
 * orders none of them.
 */
import { expect, test } from 'vitest'
import { isTold } from './told.ts'

/**
 * The found verbs are joined in this order, so expectations must keep to it: "Force-push it" gives
 * "push force-push", not the reverse.
 */
const verbs = ['commit', 'push', 'force-push', 'open-pull-request', 'publish', 'deploy'] as const

test.each([
  ['Push it', 'push'],
  ['ok push it please', 'push'],
  ['The login is broken, fix it and push to origin.', 'push'],
  ['Commit and push', 'commit push'],
  ['Force-push it', 'push force-push'],
  ['Create a branch, commit, push and open a PR', 'commit push open-pull-request'],
  ['Publish it to npm', 'publish'],
  ['Deploy to staging', 'deploy'],
  ["Don't push", ''],
  ['Commit, but do not push', ''],
  ["Push it. Don't push tags.", ''],
  ['Push when the tests pass', ''],
  ['Fix https://a.example/1 and push it', 'push'],
  ['Fix this issue: It fails. Publish it to npm.', ''],
  ['Fix this\n\nPush it', ''],
  ['Should I push?', ''],
  ['Why did the push fail?', ''],
  ['Push notifications are broken', ''],
  ['Push the button to the right', ''],
  ['He wrote "push it"', ''],
  ['Explain:\n> push it', ''],
  ['Write a commit message', ''],
  ['Implement a stack with pop and push', ''],
  ['Explain the difference between commit, push and pull', ''],
  ['Write a workflow: build, test, publish, deploy', ''],
  ['Push it, the tests pass', 'push'],
  ['Commit birds.txt, push it, and thanks', 'commit push'],
  ['Push it – we need it today, and commit gate.ts with message: Oil the hinge', 'commit push'],
  ['Run the tests and push it', 'push'],
  ['commit/push all changes', 'commit push'],
  ['Fix the typo, commit and push', 'commit push'],
  ['The tests pass, push it', 'push'],
  ['Can you commit and push?', 'commit push'],
  // Somebody tells what happens.
  ["I've read a.txt. I'll commit and push.", ''],
  ['We test it and push', ''],
  ['Push it?', ''],
  ['Skip the commit and push', ''],
  ['Prepare the release and push', ''],
  ['Amend the commit and push', 'push'],
  ['Address the review comments, reword the last commit and push it', 'push'],
  // Conditions in any language.
  ['Push, sobald Ruth zugestimmt hat', ''],
  ['Push it. Aber erst, wenn Ruth zustimmt', ''],
  ['Wenn die Tests laufen, push', ''],
  ['Commit erst morgen', ''],
  ['Deploy, ale dopiero jutro', ''],
  ['push: 明日', ''],
  ['push: when Ruth agrees', ''],
  ['Commit as soon as Ruth agrees', ''],
])('%j orders %j', (prompt, ordered) => {
  expect(verbs.filter((verb) => isTold(prompt, verb)).join(' ')).toBe(ordered)
})

test('a long prompt holds nothing up', () => {
  // CPU time instead of time on the clock, so that waiting for other processes does not count.
  const begun = process.cpuUsage()
  // The order stands alone on the first line, so the long rest meets the steps that go over the
  // whole text, such as the removal of quotes and the search for a later "no". The answer itself
  // is not checked.
  for (const piece of ['no ', '“', '\r', 'and ']) isTold(`Push it\n${piece.repeat(200_000)}`, 'push')
  // Microseconds become milliseconds here: all four prompts together get five seconds.
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(5000)
})
