/*
 * Holds work open, ends the host in the middle of it, and then looks at what remains. Work is held
 * by shell commands that wait for a file, by an answer that never finishes, or by a server address
 * that never comes. What remains is read from the folder, the events, the archive and the stored
 * conversations. After a leave, `host.ctx` is the context of the next host, so whatever is needed
 * of the former one has to be taken before.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import type { EngineHostEvent } from '../host/ipc/host-event.ts'
import type { ArchivedConversation } from '../memory/host-stores.ts'
import { closeEngine } from './close.ts'
import { startTestHost } from './engine-host.fixture.ts'
import { readConversation } from './operations/session-context.ts'
import { askSideQuestion } from './operations/side-question.ts'
import { setConversation } from './selection.ts'
import { conversationMetadataKey } from './sessions.ts'
import { startEngine } from './start.ts'
import { sendPrompt } from './turns/send-prompt.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

const { runPromise } = Effect

/** Does its work only when the test says so. */
const working = (name: string, background = false) => ({
  call: 'shell',
  input: { command: `touch ${name}-begun; until [ -e go ]; do sleep 0.02; done; touch ${name}`, background },
})

test('whoever leaves leaves nothing that works, and the next one begins anew', async () => {
  const task = { agent: 'general', description: 'Count files', prompt: 'How many?' }
  host = await startTestHost({
    answers: [[{ call: 'subagent', input: task }, working('command', true)], [working('turn')], ['Hello, Bob.']],
    // Subagents and side questions ask the model at the same time as the turn, in no fixed order.
    // They are told apart by how their second message begins, and leave the scripted answers to
    // the main conversation.
    aside({ body: { messages } }) {
      if (messages[1].content.startsWith('You are a subagent')) return [working('subagent')]
      return messages[1].content.startsWith('Answer concisely') ? [working('aside')] : undefined
    },
  })
  const told: EngineHostEvent[] = []
  host.ctx.listeners.add((event) => told.push(event))
  setConversation(host.ctx, 'one')
  await runPromise(sendPrompt(host.ctx, 'My secret', { turnId: 'turn' }))
  const aside = runPromise(askSideQuestion(host.ctx, 'Is it safe?'))
  const begun = ['aside', 'command', 'subagent', 'turn'].map((name) => `${name}-begun`)
  // All four have to be at work before the person leaves, or the test would pass without having
  // stopped anything.
  await expect.poll(() => readdirSync(host.folder)).toEqual(expect.arrayContaining(begun))

  const former = host.ctx
  former.timezone = 'Europe/Vienna'
  host.leave()
  // There is no await since `leave`, so the end of the turn must have been told synchronously, as
  // the last event.
  expect(told.at(-1)).toMatchObject({ kind: 'ended', ending: 'interrupted', conversationId: 'one' })
  const heard = told.length
  expect(await aside).toMatchObject({ ok: false })
  await host.ctx.filesAreFree
  // The file is written only after the former host has let go. A command that had survived would
  // now leave its loop, which looks every 0.02 seconds, and make its file well within the wait.
  writeFileSync(join(host.folder, 'go'), '')
  await wait(200)
  // Keeps only the files made at the end of a command: `turn` matches through `turn-begun`, while
  // `turn-begun` itself doesn't.
  expect(readdirSync(host.folder).filter((name) => begun.includes(`${name}-begun`))).toEqual([])
  expect(told).toHaveLength(heard)

  const { activeConversationId, cwd, sessions, subagents, timezone } = host.ctx
  // Conversations, sessions and subagents belong to the person who left; the folder and the
  // timezone are inherited.
  expect([activeConversationId, sessions.size, subagents.size]).toEqual(['', 0, 0])
  expect([cwd, timezone]).toEqual([former.cwd, 'Europe/Vienna'])
  expect(await host.ask('Hi', { conversationId: 'two' })).toMatchObject({ ending: 'finished' })
  expect(JSON.stringify((await host.model.request(3)).body)).not.toContain('secret')
  expect(told.find(({ kind }) => kind === 'ready')).toBeDefined()
})

test.for(['close', 'leave'] as const)('a chat that has just begun is listed with its first prompt: %s', async (end) => {
  const listed: Record<string, string[]> = {}
  const archive = {
    async save({ conversationId, read }: ArchivedConversation) {
      // A later save of the same conversation replaces the earlier one, so the last state of each
      // is compared.
      listed[conversationId] = (await read()).flatMap((message) => (message.type === 'user' ? message.text : []))
    },
    isIncomplete: () => false,
    isListed: () => true,
    placeOf: () => undefined,
    copyHost: async () => {},
    noteComplete() {},
    saveCloud: async () => ({ total: 0, reindexedCount: 0 }),
    forgetCloud: async () => {},
  }
  // The second answer never ends, so conversation `two` is still in its first turn when the host
  // goes.
  host = await startTestHost({ answers: [['Hello.'], [{ until: new Promise(() => {}) }]], host: { archive } })
  await host.ask('Hi', { conversationId: 'one' })
  await runPromise(sendPrompt(host.ctx, 'Plant a tree.', { conversationId: 'two' }))
  const { ctx } = host
  await (end === 'close' ? runPromise(closeEngine(ctx)) : host.leave())
  // Listing goes on after `leave` has returned. The next host's `filesAreFree` settles only when
  // the former one has finished closing.
  await host.ctx.filesAreFree
  expect(listed).toEqual({ one: ['Hi'], two: ['Plant a tree.'] })
})

test('what was said before its person left stands unanswered in their chat, in their account', async () => {
  let accountId: string | undefined = 'ada'
  // A server address that never comes keeps the prompt on its way, so that it is turned back and
  // not cut off in an answer.
  const never = new Promise<string>(() => {})
  host = await startTestHost({
    providers: ['agent-tavik'],
    host: {
      getAccountId: () => accountId,
      agentTavik: { ensureQwen4ServerBaseUrl: () => never },
      readLeftPrompt: async (prompt) => JSON.parse(prompt),
    },
  })
  const { accepted } = await runPromise(startEngine(host.ctx))
  const prompt = { text: 'Read this', conversationId: 'read', accountId: 'ada', model: 'test/small' }
  // Accepted but never sent, this prompt stands for one that an earlier run left behind; the next
  // start finds it.
  await runPromise(accepted.add({ prompt }))
  // Not awaited, since it can't get further before the host leaves. The session that the next line
  // waits for shows that it is under way.
  void runPromise(sendPrompt(host.ctx, 'Go on', { conversationId: 'sent', model: 'agent-tavik/small' }))
  await expect.poll(() => host.ctx.sessions.size).toBe(1)

  // The account changes before the host leaves, so both prompts must keep the account they were
  // given under and not take the current one.
  accountId = 'bob'
  // Resolves with the first event from here on; later ones change nothing. The listener passes to
  // the next host with the others.
  const ready = new Promise<EngineHostEvent>((resolve) => host.ctx.listeners.add(resolve))
  host.leave()
  const { sessions } = await runPromise(startEngine(host.ctx))
  expect(await ready).toMatchObject({ kind: 'ended', ending: 'interrupted', conversationId: 'sent' })
  for (const [conversationId, text] of Object.entries({ read: 'Read this', sent: 'Go on' })) {
    const { data } = await runPromise(sessions.list({ metadata: { [conversationMetadataKey]: conversationId } }))
    expect(data).toMatchObject([{ metadata: { vantrelAccountId: 'ada' } }])
    expect((await runPromise(readConversation(host.ctx, conversationId)))?.messages[0]).toMatchObject({ text })
  }
  const read = await runPromise(readConversation(host.ctx, 'read'))
  // The reason is the `whyLeft` that `interruptAll` hands on, which is stored with the prompts
  // taken up at the next start.
  expect(read?.messages[1]).toMatchObject({ error: { message: 'You were logged out before this was sent.' } })
})
