import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import type { ExternalSubagentAdapter } from '../../delegates/subagent-adapter.ts'
import type { ArchivedConversation } from '../../memory/host-stores.ts'
import { heard, startTestHost } from '../engine-host.fixture.ts'
import { findPlace } from '../place.ts'
import { setConversation, setCwd } from '../selection.ts'
import { isSomebodyElses } from '../sessions.ts'
import { startEngine } from '../start.ts'
import { keepFastAnswer } from '../turns/keep-fast-answer.ts'
import { sendPrompt } from '../turns/send-prompt.ts'
import { replyPermission, replyQuestion } from './answer-requests.ts'
import { getConfigFilePath } from './mcp-servers.ts'
import { readConversation } from './session-context.ts'
import { compactSession, exportSessionMarkdown, forkSession, putBackTurn, revertLastTurn } from './shown-session.ts'
import { askSideQuestion } from './side-question.ts'
import { readLedgerOf } from './symbolic-ledger.ts'
import { waitForIdle, waitForIdleTree } from './wait-for-idle.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

const { runPromise } = Effect
const inOne = { conversationId: 'one' }

test('a fork takes the conversation along and works where the original does', async () => {
  let accountId = ''
  const answers = [['One.'], ['Two.'], ['Noted.'], ['Three.']]
  host = await startTestHost({ answers, host: { getAccountId: () => accountId } })
  expect(await runPromise(forkSession(host.ctx))).toEqual({ ok: false, error: 'No active session to fork.' })
  const cwd = join(host.folder, 'elsewhere')
  await mkdir(cwd)
  await host.ask('1', { ...inOne, cwd })
  const original = host.ctx.activeSessionId!
  const forked = await runPromise(forkSession(host.ctx))
  const fork = host.ctx.activeSessionId!
  expect(forked).toEqual({ ok: true, sessionId: fork })
  expect(fork).not.toBe(original)
  expect(host.ctx.sessions.get(fork)).toMatchObject({ cwd, conversationId: 'one', model: 'test/small' })

  // One with an id of its own leaves this one where it is, also after a restart, and has no account either.
  accountId = 'ada'
  const own = await runPromise(forkSession(host.ctx, { conversationId: 'two', originalId: 'one' }))
  const sessionsOf = ['one', 'two'].map((id) => host.ctx.conversations.get(id)?.sessionId)
  expect([sessionsOf, own]).toEqual([[fork, expect.any(String)], { ok: true, sessionId: sessionsOf[1] }])
  expect(host.ctx.conversations.get('two')).toMatchObject({ accountId: '' })

  await host.ask('2', { ...inOne, cwd })
  // What the original has left running wakes it up.
  await runPromise(host.ctx.engine!.sessions.synthetic({ sessionID: original, text: 'News', resume: true }))
  await heard(host.ctx, 'ended')
  await host.restart()
  await host.ask('3', { ...inOne, cwd })
  const { messages } = (await host.model.request(4)).body
  expect(messages.filter(({ role }) => role === 'user').map(({ content }) => content)).toEqual(['1', '2', '3'])
})

test('a fork from an earlier reply leaves the prompts below it behind, also those that were answered at once', async () => {
  host = await startTestHost({ answers: [['One.'], ['Two.'], ['Three.']] })
  await host.ask('1', inOne)
  const stats = { model: 'test/small', ttftMs: 1, decodeMs: 0, outputTokens: 0, tokPerSec: 0 }
  const fast = { prompt: 'Thanks', text: 'Sure.', note: '', stats }
  await runPromise(keepFastAnswer(host.ctx, { ...inOne, model: 'test/small' }, fast))
  await host.ask('2', inOne)
  await host.ask('3', inOne)
  const prompts = async (promptsBelow: number) => {
    const conversationId = `below-${promptsBelow}`
    const { ok } = await runPromise(forkSession(host.ctx, { conversationId, originalId: 'one', promptsBelow }))
    const { messages = [] } = (ok && (await runPromise(readConversation(host.ctx, conversationId)))) || {}
    return messages.flatMap((message) => (message.type === 'user' ? message.text : []))
  }
  expect(await prompts(1)).toEqual(['1', 'Thanks', '2'])
  expect(await prompts(3)).toEqual(['1'])
  expect(await prompts(5)).toEqual([])
})

test('the last turn can be taken back, but never what somebody else has written since', async () => {
  const write = (path: string) => ({ call: 'write', input: { path, content: 'agent' } })
  const run = (command: string) => ({ call: 'shell', input: { command } })
  host = await startTestHost({
    answers: [
      ['Hello.'],
      [write('a.txt'), write('b.txt'), run('ls'), run('echo c > c.txt'), run('touch /no/such/place')],
      ['Done.'],
      [{ until: new Promise(() => {}) }],
    ],
  })
  await host.ask('Hi', inOne)
  await host.ask('Write', inOne)
  const [a, b] = [join(host.folder, 'a.txt'), join(host.folder, 'b.txt')]
  await writeFile(b, 'person')
  const stats = { model: 'test/small', ttftMs: 1, decodeMs: 0, outputTokens: 0, tokPerSec: 0 }
  const fast = { prompt: 'Thanks', text: 'Sure.', note: '', stats }
  await runPromise(keepFastAnswer(host.ctx, { ...inOne, model: 'test/small' }, fast))
  expect(await runPromise(revertLastTurn(host.ctx))).toEqual({
    ok: true,
    skippedFiles: [],
    unclearFiles: [],
    commands: [],
  })
  const reverted = heard(host.ctx, 'reverted')
  setConversation(host.ctx, 'two') // in another window
  const commands = ['touch /no/such/place']
  expect(await runPromise(revertLastTurn(host.ctx, { conversationId: 'one' }))).toEqual({
    ok: true,
    skippedFiles: [b],
    unclearFiles: [],
    commands,
  })
  const told = { kind: 'reverted', files: true, skippedFiles: [b], unclearFiles: [], conversationId: 'one' }
  expect(await reverted).toEqual(told)
  await expect(readFile(a)).rejects.toThrow('ENOENT')

  setConversation(host.ctx, 'one')
  const exported = await runPromise(exportSessionMarkdown(host.ctx))
  const [head, ...said] = exported.ok ? exported.markdown.split('\n\n## ') : []
  expect(head).toContain(`- **Workspace:** \`${host.folder}\`\n- **Exported:** 2`)
  expect(said).toEqual(['User\n\nHi', 'Assistant\n\nHello.\n'])

  await runPromise(sendPrompt(host.ctx, 'Again', inOne))
  expect(await runPromise(revertLastTurn(host.ctx))).toMatchObject({
    error: 'Cannot revert while a turn is running.',
  })
  expect(await runPromise(forkSession(host.ctx))).toMatchObject({ error: 'Cannot fork while a turn is running.' })
})

const placeOf = async (id: string) =>
  (await runPromise(findPlace(host.ctx, await runPromise(startEngine(host.ctx)), id))).folder

test('a conversation stays in the folder that was chosen last, and what was taken back can still be put back', async () => {
  host = await startTestHost({ answers: [['Hello.']] })
  await host.ask('Hi', inOne)
  await runPromise(revertLastTurn(host.ctx))
  const chosen = join(host.folder, 'chosen')
  await mkdir(chosen)
  expect(setCwd(host.ctx, chosen)).toBe(true)
  for (const again of [async () => {}, host.restart]) {
    await again()
    expect(await placeOf('one')).toBe(chosen)
    expect(await runPromise(readConversation(host.ctx, 'one'))).toMatchObject({ canPutBack: true })
  }

  // One of another device has no session here yet.
  setConversation(host.ctx, 'two')
  setCwd(host.ctx, host.folder)
  expect(await placeOf('two')).toBe(host.folder)
})

test('a person learns whether a session was compacted', async () => {
  let summary: string[] = []
  host = await startTestHost({
    answers: [['One.'], ['Two.']],
    aside: ({ body }) => (JSON.stringify(body.messages.at(-1)).includes('summary') ? summary : undefined),
  })
  await host.ask('1', inOne)
  expect(await runPromise(compactSession(host.ctx))).toEqual({
    ok: false,
    error: 'The session could not be compacted.',
  })
  summary = ['They counted.']
  expect(await runPromise(compactSession(host.ctx))).toEqual({ ok: true })
  expect(await runPromise(compactSession(host.ctx))).toEqual({ ok: true })
  await host.ask('2', inOne)
  expect(JSON.stringify((await host.model.request(2)).body.messages)).toContain('They counted.')
})

test('a side question that fails says why', async () => {
  host = await startTestHost({ answers: [{ status: 400, error: 'No such model.' }], host: { requireAuth: true } })
  const ask = () => runPromise(askSideQuestion(host.ctx, 'Why?'))
  expect(await ask()).toEqual({ ok: false, error: 'Log in to Vantrel to ask side questions.' })
  host.ctx.authHeader = 'Bearer x'
  expect(await ask()).toEqual({ ok: false, error: 'No such model.' })
})

test('a conversation is kept when it has come to rest, with the subagents that worked for it', async () => {
  const kept: ArchivedConversation[] = []
  const archive = {
    save: async (conversation: ArchivedConversation) => void kept.push(conversation),
    isIncomplete: () => false,
    isListed: () => true,
    placeOf: () => undefined,
    copyHost: async () => {},
    noteComplete() {},
    saveCloud: async () => ({ total: 0, reindexedCount: 0 }),
    forgetCloud: async () => {},
  }
  const task = { agent: 'general', description: 'Count', prompt: 'How many?' }
  host = await startTestHost({
    answers: [[{ call: 'subagent', input: task }], ['I wait.'], ['There are 3.']],
    aside: ({ body }) => (body.messages[1].content.startsWith('You are a subagent') ? ['3.'] : undefined),
    host: { archive },
  })
  await runPromise(sendPrompt(host.ctx, 'Count them', inOne))
  await runPromise(waitForIdleTree(host.ctx, 'one'))
  expect(host.model.requests).toHaveLength(3)
  await runPromise(waitForIdle(host.ctx, 'one'))
  expect(kept.at(-1)).toMatchObject({ conversationId: 'one', workspaceRoot: host.folder })
  const [subagentId] = host.ctx.subagents.keys()
  expect(kept).toContainEqual(expect.objectContaining({ conversationId: 'one', subagentId }))
})

test('outside agents get the answers to their own requests', async () => {
  host = await startTestHost({})
  const answers: unknown[] = []
  const failing = { replyPermission: () => Promise.reject(new Error('Gone.')) }
  const adapter = {
    replyPermission: async (id: string) => id === 'x1',
    replyQuestion: async (_: string, given: unknown) => answers.push(given) > 0,
  }
  host.ctx.externalSubagentAdapters.push(...([failing, adapter] as unknown as ExternalSubagentAdapter[]))
  const replied = heard(host.ctx, 'permission_replied')
  expect(await runPromise(replyPermission(host.ctx, ' x1 ', 'always', 'ext_1'))).toBe(true)
  expect(await replied).toMatchObject({ id: 'x1', sessionId: 'ext_1', reply: 'always' })
  expect(await runPromise(replyPermission(host.ctx, 'x2', 'once'))).toBe(false)

  await runPromise(replyQuestion(host.ctx, 'q', { n: 1, yes: true, list: ['a'], deep: { a: 1 }, none: null }))
  expect(answers).toEqual([{ n: '1', yes: 'true', list: ['a'] }])
})

test('the configuration file is made once and then left alone', async () => {
  host = await startTestHost({})
  const file = await getConfigFilePath(host.ctx)
  expect(await readFile(file, 'utf8')).toBe('{\n  "model": "test/small",\n  "mcp": {}\n}\n')
  await writeFile(file, '{}')
  await getConfigFilePath(host.ctx)
  expect(await readFile(file, 'utf8')).toBe('{}')
})

test('with the words in a cloud only files are taken back, and the next request tells of it', async () => {
  const write = (content: string) => [{ call: 'write', input: { path: 'letter.md', content } }]
  host = await startTestHost({ answers: [write('Dear Ann'), ['Done.'], ['I see.'], ['Fine.']] })
  const letter = join(host.folder, 'letter.md')
  await writeFile(letter, 'Old')
  await host.ask('/llm Write to Ann', inOne)
  const undo = (prompt: string) => runPromise(revertLastTurn(host.ctx, { prompt }))
  expect(await undo('Write to Ben')).toEqual({ ok: false, error: 'This turn ran on another computer.' })
  const reverted = heard(host.ctx, 'reverted')
  expect(await undo('/llm Write to Ann')).toMatchObject({ ok: true })
  expect(await reverted).toMatchObject({ keepsWords: true, conversationId: 'one' })
  expect(await readFile(letter, 'utf8')).toBe('Old')

  // Whoever opens the chat anew sees only that it can be undone.
  await host.restart()
  await runPromise(startEngine(host.ctx))
  setConversation(host.ctx, 'one')
  const again = { conversationId: 'one', prompt: '/llm Write to Ann' }
  expect(await runPromise(revertLastTurn(host.ctx, again))).toMatchObject({ ok: true })
  expect(await runPromise(putBackTurn(host.ctx, 'one'))).toMatchObject({ ok: true })
  expect(await readFile(letter, 'utf8')).toBe('Dear Ann')
  expect(await runPromise(revertLastTurn(host.ctx, again))).toMatchObject({ ok: true })
  await host.restart()

  await host.ask('And now?', inOne)
  const told = JSON.stringify((await host.model.request(3)).body.messages)
  expect(told).toContain('Write to Ann')
  expect(told).toContain('The user has undone what your last turn did to files')

  await undo('And now?')
  await runPromise(putBackTurn(host.ctx))
  await host.ask('Thanks', inOne)
  expect(JSON.stringify((await host.model.request(4)).body.messages.at(-1))).not.toContain('undone')
})

test('whoever comes next reads nothing of a conversation that began in an account, also by its name', async () => {
  let here: string | undefined = 'ada'
  const whoIsHere = () => here
  host = await startTestHost({ answers: [['One.'], ['Two.']], host: { whoIsHere, getAccountId: whoIsHere } })
  await host.ask('1', { conversationId: 'nightly' })
  here = undefined
  await host.ask('2', { conversationId: 'shared' })
  const closedTo = async (person: string | undefined) => {
    here = person
    host.leave()
    const engine = await runPromise(startEngine(host.ctx))
    const ids = ['nightly', 'shared', 'new']
    return Promise.all(ids.map((id) => runPromise(isSomebodyElses(host.ctx, engine, id))))
  }
  expect(await closedTo('bob')).toEqual([true, false, false])
  expect(await runPromise(readLedgerOf(host.ctx, 'nightly'))).toMatchObject({ sessionId: null })
  expect(await closedTo('ada')).toEqual([false, false, false])
})
