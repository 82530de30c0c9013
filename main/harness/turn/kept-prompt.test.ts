/*
 * Checks that a chat whose session state was dropped sends a request that begins with the previous
 * one, so a model server can reuse what it has read. A scripted model records the requests. A test
 * takes the newest body, forgets the session, asks again and compares both bodies through `newIn`:
 * the last answer and the next prompt should be all that is new. Where person, folder or first
 * message has changed, the opening must be a fresh one.
 */
import { execFileSync } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ChatRequest } from '#test/peers/chat-model.ts'
import { personLeaves } from '../../base/person.ts'
import { forgetSessionState } from '../../base/session-state.ts'
import { startTestRuntime } from '../../program/runtime.fixture.ts'
import { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import { startLocalHarness } from '../harness.fixture.ts'

type LocalOptions = NonNullable<Parameters<typeof startLocalHarness>[0]>

/**
 * `options` is spread last, so a test may replace the neighbours. The plugins take effect on the
 * engine before the first prompt.
 */
async function start(options: LocalOptions) {
  const tavik = options.provider === 'quorlix' ? undefined : new AgentTavik()
  const started = await startLocalHarness({ neighbours: { tavik }, ...options })
  const { engine, folder, harness, home, model, sessionID } = started
  for (const plugin of tavik?.plugins({ paths: { sessions: path.join(home, 'sessions') } }) ?? []) {
    await Effect.runPromise(Effect.scoped(plugin.effect(harness.engine)))
  }
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'user.name=A', '-c', 'user.email=a@a', ...args])
  git('init', '-q')
  git('commit', '-q', '--allow-empty', '-m', 'Begin')
  const askIn = async (id: string, text: string) => {
    await Effect.runPromise(engine.sessions.prompt({ sessionID: id, text }))
    await Effect.runPromise(engine.sessions.wait({ sessionID: id }))
  }
  const newest = () => model.requests.at(-1)!.body
  return { ...started, askIn, git, newest, forget: () => forgetSessionState(sessionID) }
}

/** What a server has to read anew. Undefined when the later request doesn't begin with the earlier one. */
function newIn(before: ChatRequest['body'], after: ChatRequest['body']) {
  const begins = after.messages.slice(0, before.messages.length)
  // Tools count too, and so does the order of keys. A later request with fewer messages fails here
  // as well.
  const isSame = JSON.stringify([before.tools, before.messages]) === JSON.stringify([after.tools, begins])
  return isSame ? after.messages.slice(before.messages.length) : undefined
}

test.each(['agent-tavik', 'quorlix'])('a chat with %s that has left memory goes on where it was', async (provider) => {
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-23T12:00:00Z') })
  const { ask, folder, forget, git, newest } = await start({
    provider,
    answers: [
      [{ call: 'write', input: { path: 'a.txt', content: 'a' } }],
      [{ call: 'shell', input: { command: 'cat a.txt; echo b > b.txt' } }],
      ['Written.'],
      ['One.'],
      ['Two.'],
      ['Three.'],
    ],
  })
  await ask('Write a.txt in fast mode.')
  const written = newest()
  forget()
  await ask('Go on.')
  const same = newest()
  // The first prompt took three requests, so `written` already holds both calls and their results.
  // A note may follow `Go on.`, since a.txt and b.txt have appeared in the folder.
  expect(newIn(written, same)).toMatchObject([{ content: 'Written.' }, { content: expect.stringMatching(/^Go on\./) }])

  git('add', '.')
  // `$&` and `$1` are patterns to `String.replace`. They must reach the model letter for letter,
  // not expanded.
  git('commit', '-qm', '$& $1')
  await writeFile(path.join(folder, 'c.txt'), 'c')
  vi.setSystemTime(new Date('2026-12-24T12:00:00Z'))
  forget()
  await ask('Go on.')
  // The first new message is the answer `One.`. If the beginnings differ, `told` is undefined and
  // the next statement throws.
  const [, told] = newIn(same, newest()) ?? []
  expect(told.content).toMatch(
    /^Go on\..*The repository has changed.*Last commit: \w+ \$& \$1.*\?\? c\.txt.*Today's date is now: Thu Dec 24/s,
  )
  const later = newest()
  forget()
  await ask('Go on.')
  // Nothing has changed since, so the prompt stands alone: the news isn't told twice.
  expect(newIn(later, newest())).toMatchObject([{ content: 'Two.' }, { content: 'Go on.' }])
})

test('so does one whose engine has started anew', async () => {
  const { model, page, say } = await startTestRuntime({ answers: [['Hello.'], ['Yes.']] })
  say({ method: 'submit', conversationId: 'c1', text: 'Plan a page.' })
  await page.hears({ kind: 'ended' })
  personLeaves()
  say({ method: 'submit', conversationId: 'c1', text: 'Go on.' })
  const [before, after] = [await model.request(1), await model.request(2)]
  expect(newIn(before.body, after.body)).toMatchObject([{ content: 'Hello.' }, { content: 'Go on.' }])
})

// The engine goes by these, and shortens nothing.
const end = { end: 'stop', usage: { prompt_tokens: 100, completion_tokens: 100 } }

test.each(['agent-tavik', 'quorlix'])('so does a long one with %s, and a fork of it', async (provider) => {
  const { ask, askIn, engine, forget, newest, sessionID } = await start({
    provider,
    window: 8192,
    answers: [['It stands. '.repeat(2700), end], ...Array.from({ length: 4 }, () => ['Yes.', end])],
  })
  await ask('Build a page.')
  await ask('Make it blue.')
  const shortened = newest()
  // The first answer has 11 × 2700 = 29,700 characters against a window of 8192, which brings
  // about the checkpoint. Without one, the test would say nothing of shortened chats.
  expect(JSON.stringify(shortened)).toContain('conversation-checkpoint')
  forget()
  await ask('Go on.')
  expect(newIn(shortened, newest())).toHaveLength(2)
  const original = newest()
  const fork = await Effect.runPromise(engine.sessions.fork({ sessionID }))
  // The fork has its own id and has sent nothing yet. Its first request must still hold the
  // original's last one, then `Yes.` and this prompt.
  await askIn(fork.id, 'Go on.')
  expect(newIn(original, newest())).toHaveLength(2)
})

test.each([
  ['agent-tavik', 7, 9000],
  ['quorlix', 11, 4600],
])('results that %s no longer sees stay away', async (provider, count, size) => {
  const names = Array.from({ length: count }, (_, index) => `${index}.txt`)
  const reads = names.map((name) => [
    { call: 'read', input: { path: name } },
    { ...end, end: 'tool_calls' },
  ])
  const { ask, folder, forget, newest } = await start({
    provider,
    window: 16_384,
    answers: [...reads, ['Read.', end], ['Yes.', end]],
  })
  for (const name of names) await writeFile(path.join(folder, name), `${name} ${'word '.repeat(size / 5)}`)
  await ask('Read all files.')
  const before = newest()
  // Seven files of 9000 characters make 63,000 alone. A smaller request shows that results were
  // left out, and the restart must not bring them back.
  expect(JSON.stringify(before).length).toBeLessThan(count * size)
  forget()
  await ask('Go on.')
  expect(newIn(before, newest())).toHaveLength(2)
})

test.each(['person', 'folder'])('for another %s the prompt begins anew', async (changed) => {
  let [person, place] = ['Ann', '/shop']
  const { ask, forget, newest } = await start({
    answers: [['Hello.'], ['Yes.'], ['Yes.']],
    whoIsHere: () => person,
    host: { getCwd: () => place, getPinnedContext: () => `${person} likes tea.` },
  })
  await ask('Hi.')
  if (changed === 'person') person = 'Bob'
  else place = '/home'
  forget()
  await ask('Go on.')
  const now = newest()
  const told = JSON.stringify(now.messages)
  expect([told.includes(`${person} likes tea.`), told.includes(`Workspace: ${place}`)]).toEqual([true, true])
  // The old opening must be gone, not merely followed by the new one.
  expect(told).not.toMatch(changed === 'person' ? /Ann/ : /shop/)
  // The new opening has been kept in place of the old one, so a second restart goes on from it.
  forget()
  await ask('Go on.')
  expect(newIn(now, newest())).toHaveLength(2)
})

test('after a compaction the prompt begins anew', async () => {
  let pinned = 'Ann likes tea.'
  const { ask, engine, forget, newest, sessionID, wait } = await start({
    answers: [['Hello. '.repeat(5000)], ['Yes.'], ['Yes.']],
    host: { getPinnedContext: () => pinned },
  })
  await ask('Hi.')
  await ask('Are you there?')
  await Effect.runPromise(engine.sessions.compact({ sessionID }))
  await wait()
  // `takeUpPrompt` compares the digest of the first message, which a compaction replaces. A record
  // that tells of tea no longer fits, so the pinned text is read again.
  pinned = 'Ann likes milk.'
  forget()
  await ask('Go on.')
  const told = JSON.stringify(newest().messages)
  expect([told.includes('milk'), told.includes('tea')]).toEqual([true, false])
})

test('a model that only talks has no tools after a restart, until its server says otherwise', async () => {
  let canOnlyTalk: boolean | undefined = true
  const { ask, forget, newest } = await start({
    answers: [['Hello.'], ['Yes.'], ['Yes.']],
    host: { canOnlyTalk: () => canOnlyTalk },
  })
  await ask('Hi.')
  const before = newest()
  canOnlyTalk = undefined
  forget()
  await ask('Go on.')
  // `newIn` compares the tools too, so an unknown answer from the host must leave them as they
  // were.
  expect(newIn(before, newest())).toHaveLength(2)
  canOnlyTalk = false
  await ask('Go on.')
  // A plain `false` counts without another restart: tools are offered, and the first message names
  // them.
  expect(newest().tools).toBeDefined()
  expect(newest().messages[0].content).toContain('`read`')
})
