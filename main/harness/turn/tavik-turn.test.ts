/*
 * Runs whole chats with a scripted local model and an AgentTavik as neighbour, to pin down what
 * becomes of the briefing after a restart, "Undo", a change of folder and in a fork. `start`
 * prepares folder, plugins and harness; each test then scripts the answers in order, one for each
 * request, and looks at the messages that were sent. An answer that calls a tool is followed by
 * another request, so such a prompt uses up two answers or more.
 */
import { appendFile, mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { Answer } from '#test/peers/chat-model.ts'
import { forgetSessionState } from '../../base/session-state.ts'
import { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import { startLocalHarness } from '../harness.fixture.ts'

const write: Answer = [{ call: 'write', input: { path: 'list.txt', content: 'pears' } }]

async function start(answers: readonly Answer[], host = {}, window = 32_768) {
  const tavik = new AgentTavik()
  const started = await startLocalHarness({ answers, host, window, neighbours: { tavik } })
  const { folder, harness, home, sent } = started
  // The plugins have to be at work on the engine before the first prompt, and list.txt has to
  // exist by then, or the briefing couldn't contain it.
  for (const { effect } of tavik.plugins({ paths: { sessions: path.join(home, 'sessions') } }))
    await Effect.runPromise(Effect.scoped(effect(harness.engine)))
  await writeFile(path.join(folder, 'list.txt'), 'apples\n')
  // A function, because the list of requests grows. As JSON the request has its line breaks
  // escaped, so `.` in a pattern also reaches across lines.
  const told = () => JSON.stringify(sent().at(-1))
  return { ...started, told, addPlums: () => appendFile(path.join(folder, 'list.txt'), 'plums\n') }
}

test('after a restart a chat hears which files of its briefing have changed, and replaces none of them', async () => {
  const { addPlums, ask, results, sent, sessionID } = await start([['Fine.'], write, ['No.'], write, ['No.']])
  await ask('How is list.txt?')
  const [before = []] = sent()
  await addPlums()
  // Two rounds, because a refused write must not count as having read the file: after the next
  // restart the news and the refusal have to come again.
  for (const prompt of ['Put pears into list.txt.', 'Do it.']) {
    forgetSessionState(sessionID)
    await ask(prompt)
    // Each of these prompts makes two requests: one answered by the write, and one that brings its
    // result. The last but one is therefore the first to carry the prompt and the note.
    const now = sent().at(-2)!
    expect(now.slice(0, before.length)).toEqual(before)
    expect(now.at(-1).content).toMatch(/since you read them in .*: list\.txt/)
    expect((await results()).at(-1)).toContain('list.txt has changed on disk')
  }
})

test('nor one that has changed before the restart, and was read only in part since', async () => {
  // With a limit of one line the model sees "apples" but not the "plums" added below, so this look
  // must not make the changed file count as read whole.
  const look: Answer = [{ call: 'read', input: { path: 'list.txt', limit: 1 } }]
  const { addPlums, ask, results, sessionID } = await start([['Fine.'], look, ['Apples.'], write, ['No.']])
  await ask('How is list.txt?')
  await addPlums()
  await ask('What comes first?')
  forgetSessionState(sessionID)
  await ask('Put pears into list.txt.')
  expect((await results()).at(-1)).toContain('list.txt has changed on disk')
})

test('a briefing belongs to the first prompt', async () => {
  const { addPlums, ask, engine, event, sessionID, told, transcript } = await start([
    ['Fine.'],
    ['Yes.'],
    write,
    ['No.'],
  ])
  await ask('How is list.txt?')
  await addPlums()
  const [{ id: messageID } = { id: '' }] = await transcript()
  // Goes back to before the first prompt. The next one has another id, so `brief` no longer finds
  // the same conversation and looks around again, this time with the plums in the file.
  await Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID, files: true }))
  await event('session.reverted')
  await ask('Put pears into list.txt.')
  expect(told()).toMatch(/step_zero_briefing.*plums/)
})

test('and to the folder, or none if the tools work elsewhere', async () => {
  let [place, remote] = ['', null as never]
  // The host is asked through functions, so assigning `place` or `remote` takes effect with the
  // next prompt.
  const host = { getCwd: () => place, getSessionRemoteExecution: () => remote }
  const { ask, home, told } = await start([['Fine.'], ['Fine.'], ['Fine.']], host)
  for (const shop of ['shop', 'blog']) {
    place = path.join(home, shop)
    await mkdir(place)
    await writeFile(path.join(place, 'AGENTS.md'), `Rules of the ${shop}`)
    await writeFile(path.join(place, 'list.txt'), `List of the ${shop}`)
    await ask('How is list.txt?')
    // Compares all matches and not just the new ones: for the second folder, rules or lists left
    // over from the first would show up here.
    expect(told().match(/(Rules|List) of the \w+/g)).toEqual([`Rules of the ${shop}`, `List of the ${shop}`])
  }
  // Any object will do for a remote. The folder of the briefing is then empty, and with it the
  // briefing.
  remote = {} as never
  await ask('And there?')
  expect(told()).not.toContain('of the blog')
})

test('it leaves their room to the documents of its prompt', async () => {
  const { ask, folder, sent } = await start([['Fine.']], {}, 8192)
  for (const name of ['AGENTS.md', 'list.txt']) await writeFile(path.join(folder, name), 'It is green.\n'.repeat(300))
  // The log alone is about 10,000 tokens at four characters a token, more than the window of 8192,
  // so it has to be cut and the briefing must still find room.
  await ask(`How is list.txt?\n\n[Attached file: a.log]\n${'1'.repeat(40_000)}`)
  const { content } = sent()[0]!.at(-1)
  const [briefing = '', log = ''] = content.split('</step_zero_briefing>')
  expect(briefing).toContain('It is green.')
  expect(briefing.length + log.match(/1+/)[0].length).toBeLessThan(8192)
})

test('after "Undo" a shortened chat keeps the results that come new', async () => {
  const names = Array.from({ length: 7 }, (_, at) => `${at}.txt`)
  const reads = names.map((name): Answer => [{ call: 'read', input: { path: name } }])
  const yes: Answer = ['Yes.']
  const { ask, engine, event, folder, harness, sessionID, told, transcript } = await start([
    yes,
    ...reads,
    yes,
    ...reads,
    yes,
  ])
  // 4000 words make 20,000 characters a file, 140,000 for seven, or some 35,000 tokens at four
  // characters each: too much for the window of 32,768.
  const write = (size: number) =>
    Promise.all(names.map((name) => writeFile(path.join(folder, name), `${'word '.repeat(size)}in ${name}`)))
  await ask('Hello.')
  await write(4000)
  await ask('Read all.')
  expect(harness.diag.tavikZeroLlmToolPrunes).toBe(1)
  const { id: messageID } = (await transcript()).findLast(({ type }) => type === 'user')!
  await Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID, files: true }))
  await event('session.reverted')
  // Now a file has some 500 characters, still above the 320 from which results are pruned. A count
  // of pruned messages kept from the longer chat would leave these new results out as well.
  await write(100)
  await ask('Read all.')
  // Lists the names that are missing, so a failure tells which results were lost.
  expect(names.filter((name) => !told().includes(`in ${name}`))).toEqual([])
})

test('a fork begins as its parent, also with a document that was cut and a note below it', async () => {
  const fork = { agent: 'general', description: 'Look', prompt: 'Look at it.', fork: true }
  const answers: Answer[] = [['Fine.'], [{ call: 'subagent', input: fork }], ['I wait.'], ['Seen.'], ['Fine.']]
  const { ask, event, sent } = await start(answers, {}, 8192)
  await ask(`Why? In fast mode.\n\n[Attached file: a.log]\n${'1'.repeat(40_000)}`)
  await ask('Let somebody look.')
  await event('session.execution.succeeded', 4)
  // The second request is the one answered by the call for the fork. The fork's own is searched
  // for by its directive, as its place among the parent's requests isn't certain.
  const [, parent] = sent()
  const forked = sent().find((messages) => JSON.stringify(messages).includes('<fork_directive>'))
  expect(forked?.slice(0, parent!.length)).toEqual(parent)
})
