/*
 * Runs whole conversations against a scripted model and looks at the requests it was sent. The
 * tests check what survives a compaction: attached documents and pictures stay, once each, while
 * finished or withdrawn orders don't return. They also check that the opening is the same after a
 * restart and is made anew for another window size. Text lengths are chosen against the window, so
 * changing a repeat count can leave a test without a compaction.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { attachedFileBlock } from '#shared/text/prompt-context.ts'
import type { ChatRequest } from '#test/peers/chat-model.ts'
import { forgetSessionState } from '../../base/session-state.ts'
import { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import { startLocalHarness, startTestHarness } from '../harness.fixture.ts'

const picture = `data:image/png;base64,${'A'.repeat(4000)}`
/**
 * About 10,200 characters, or some 2,550 tokens at four characters each.
 */
const spec = `# A shop\n${'It sells boards, nails and paint. '.repeat(300)}\nThe till is green.`
const task = `Build what spec.md asks for\n\n${attachedFileBlock({ name: 'spec.md', mimeType: 'text/markdown', extractedText: spec })}`
const change = 'I have changed my mind about the till. Make it a blue one, and put it to the left of the door.'

test.each([
  ['agent-tavik', new AgentTavik()],
  ['quorlix', undefined],
])('what was attached to a task stays, however often the work fills the window of %s', async (provider, tavik) => {
  const requests: string[] = []
  // Every eighth request ends the turn. The others each write 8,000 characters, about 2,000
  // tokens, so the chat keeps growing. The usage follows the real length of the request, a quarter
  // of its characters, so that the reported size grows with it.
  const work = ({ messages }: ChatRequest['body']) => {
    const told = messages.map((message) => JSON.stringify(message)).join()
    requests.push(told)
    const usage = { prompt_tokens: Math.ceil(told.length / 4), completion_tokens: 2000 }
    if (requests.length % 8 === 0) return ['A part is done.', { end: 'stop', usage }]
    const input = { path: `part-${requests.length}.txt`, content: 'Boards. '.repeat(1000) }
    return [
      { call: 'write', input },
      { end: 'tool_calls', usage },
    ]
  }
  const { engine, harness, home, sessionID, wait } = await startLocalHarness({
    provider,
    input: ['text', 'image'],
    neighbours: { tavik },
    aside: ({ body }) => work(body),
  })
  for (const plugin of tavik?.plugins({ paths: { sessions: path.join(home, 'sessions') } }) ?? []) {
    await Effect.runPromise(Effect.scoped(plugin.effect(harness.engine)))
  }
  // Goes with the first prompt alone; later requests can only have the picture because it was
  // carried on.
  const files = [{ uri: picture, name: 'till.png', source: { type: 'inline' as const } }]
  for (const prompt of [{ text: task, files }, { text: 'Go on.' }, { text: change }, { text: 'Go on.' }]) {
    await Effect.runPromise(engine.sessions.prompt({ sessionID, ...prompt }))
    await wait()
  }
  // Counts how often each text occurs. The requests are JSON, so the texts are escaped in the same
  // way, without their outer quotes. The heading is counted apart from the whole document because
  // a second, shortened copy would raise only that number.
  const holds = (request: string) =>
    [spec, '# A shop', picture].map((text) => request.split(JSON.stringify(text).slice(1, -1)).length - 1)
  expect(requests.map(holds)).toEqual(requests.map(() => [1, 1, 1]))
  // A request that merely adds messages starts with the one before it; one that doesn't has begun
  // anew. The first is compared with an empty string and never counts. Without this check the test
  // could pass though nothing was ever compacted.
  const begunAnew = requests.filter((request, index) => !request.startsWith(requests[index - 1] ?? ''))
  expect(begunAnew.length).toBeGreaterThan(1)
})

test('an order that was carried out does not come back when logs without a word follow it', async () => {
  const { ask, sent } = await startLocalHarness({ answers: Array.from({ length: 4 }, () => ['Done.']) })
  await ask('Delete the branch.')
  // 45,000 characters without a typed word, so none of the three pastes brings a new request that
  // could take the place of the old order.
  const log = attachedFileBlock({ name: 'log.txt', mimeType: 'text/plain', extractedText: 'It fails. '.repeat(4500) })
  for (let pasted = 0; pasted < 3; pasted++) await ask(log)
  const told = JSON.stringify(sent().at(-1))
  expect(told).toContain('Current user request:\\nLook at what was attached last.')
  expect(told).not.toContain('Go on with it')
})

test('after a restart a conversation begins as it did before', async () => {
  const answers = [['It is built. '.repeat(1000)], ['It is blue.'], ['Yes.']]
  const { ask, engine, model, sessionID, wait } = await startTestHarness({ answers })
  await ask(task)
  await Effect.runPromise(engine.sessions.compact({ sessionID }))
  await wait()
  // Comes after the compaction and is over 11,500 characters long. If makeOpening counted it, the
  // opening built after the restart would differ from the first.
  await ask(`${change} ${'Blue is a fine colour. '.repeat(500)}`)
  // Plays the restart: what was remembered is gone, and the opening has to be built again from the
  // transcript.
  forgetSessionState(sessionID)
  await ask('Go on.')
  const [before, after] = model.requests.slice(-2).map(({ body }) => body.messages)
  expect(after?.slice(0, before?.length)).toEqual(before)
  // Two openings that both lack the document would also be equal, so its full text is checked too.
  expect(JSON.stringify(after?.[1])).toContain(JSON.stringify(spec).slice(1, -1))
})

test('a document for which there is no room can be read in a file', async () => {
  // The red door stands between two runs of 24,000 characters, near the middle, which is where a
  // text that is too long gets cut.
  const long = `${task}\n${'Each board has a price. '.repeat(1000)}The door is red.${' Each nail has one, too.'.repeat(1000)}`
  const { ask, harness, model, sessionID } = await startTestHarness({
    answers: [['It is built. '.repeat(6000)], ['Yes.'], ['Yes.']],
  })
  await ask(long)
  await ask('Go on.')
  const told = JSON.stringify(model.requests.at(-1)!.body.messages)
  expect(told).not.toContain('The door is red.')
  // Takes the path from what the model was told, so this also proves that the model can find the
  // file. The pattern ends at a space, so the folder's path may not contain one.
  const [file = ''] = /[^ ]+handed-over\.txt/.exec(told) ?? []
  expect(path.dirname(file)).toBe(harness.folders.ofSession(sessionID).toolOutputs)
  // Only one text was handed over, so the file equals it exactly, with the part that was left out
  // of the message.
  expect(await readFile(file, 'utf8')).toBe(long)
  forgetSessionState(sessionID)
  await ask('Go on.')
  const [before, after] = model.requests.slice(-2).map(({ body }) => body.messages)
  expect(after?.slice(0, before?.length)).toEqual(before)
})

test('a model with a larger window gets more of a document', async () => {
  const answers = [['It is built. '.repeat(300)], ['Yes.'], ['Yes.']]
  const { ask, engine, sent, sessionID, wait } = await startLocalHarness({ answers, provider: 'quorlix', window: 8192 })
  const holdsAll = () => JSON.stringify(sent().at(-1)).includes(JSON.stringify(spec).slice(1, -1))
  await ask(task)
  await Effect.runPromise(engine.sessions.compact({ sessionID }))
  await wait()
  await ask('Go on.')
  expect(holdsAll()).toBe(false)
  // The checkpoint stays the same and only the window changes. withOpening compares contextTokens
  // as well, or it would send the shortened opening again.
  await Effect.runPromise(engine.sessions.switchModel({ sessionID, model: { providerID: 'test', id: 'small' } }))
  await ask('Go on.')
  expect(holdsAll()).toBe(true)
})

test('a wish that was taken back stands in no checkpoint', async () => {
  // The engine goes by these, and shortens nothing.
  const end = { end: 'stop', usage: { prompt_tokens: 100, completion_tokens: 100 } }
  const answers = [
    ['It stands. '.repeat(2700), end],
    ['It is gone.', end],
    ['It is blue.', end],
  ]
  const { ask, engine, sent, sessionID, transcript } = await startLocalHarness({
    answers,
    provider: 'quorlix',
    window: 8192,
  })
  await ask('Build a page.')
  await ask('Delete the sidebar.')
  // Makes sure that a checkpoint exists before the wish is taken back; otherwise the last check
  // would prove nothing about checkpoints.
  expect(JSON.stringify(sent().at(-1))).toContain('conversation-checkpoint')
  // The newest user message is the sidebar prompt, so the revert begins there and leaves the first
  // task standing.
  const messageID = (await transcript()).findLast(({ type }) => type === 'user')!.id
  await Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID, files: false }))
  await ask('Make it blue.')
  expect(JSON.stringify(sent().at(-1))).not.toContain('Delete the sidebar.')
})
