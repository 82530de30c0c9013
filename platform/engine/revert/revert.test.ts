import { readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { startTestEngine } from '../test-engine.ts'

const write = (path: string, content: string) => ({ call: 'write', input: { path, content } })

test('reverting puts files back, but leaves alone what somebody else has changed since', async () => {
  const { engine, event, sessionID, folder, ask, transcript, close } = await startTestEngine({
    answers: [
      [write('a.txt', 'first'), write('b.txt', 'first')],
      ['Done.'],
      [write('a.txt', 'second'), write('b.txt', 'second'), write('new.txt', 'second')],
      [write('a.txt', 'third')],
      ['Done.'],
      ['Hello.'],
    ],
  })
  const at = (name: string) => join(folder, name)
  const { revert } = engine.sessions
  await writeFile(at('a.txt'), 'mine', { mode: 0o640 })
  await ask('Write')
  await ask('Write again')
  await writeFile(at('b.txt'), 'also mine')

  const before = await transcript()
  const { id: messageID } = before.findLast(({ type }) => type === 'user')!
  await Effect.runPromise(revert.stage({ sessionID, messageID, files: true }))
  expect(await transcript()).toEqual(before)
  expect(await Effect.runPromise(revert.commit({ sessionID }))).toEqual({ skippedFiles: [at('b.txt')] })
  const told = { sessionID, messageID, files: true, skippedFiles: [at('b.txt')] }
  expect(await event('session.reverted')).toEqual(told)
  expect(await readFile(at('a.txt'), 'utf8')).toBe('first')
  expect(await readFile(at('b.txt'), 'utf8')).toBe('also mine')
  await expect(stat(at('new.txt'))).rejects.toThrow('ENOENT')
  expect(await transcript()).toEqual(
    before.slice(
      0,
      before.findIndex(({ id }) => id === messageID),
    ),
  )
  expect(await Effect.runPromise(revert.commit({ sessionID }))).toEqual({ skippedFiles: [] })

  await rm(at('a.txt'))
  await ask('Hi')
  await Effect.runPromise(revert.stage({ sessionID, messageID: before[0]!.id, files: false }))
  await Effect.runPromise(revert.commit({ sessionID }))
  expect(await transcript()).toEqual([])
  await close()
})

test("what others did to a file between the agent's edits stays, or the file is left alone", async () => {
  const edit = (path: string, oldString: string, newString: string) => ({
    call: 'edit',
    input: { path, oldString, newString },
  })
  const person = { call: 'shell', input: { command: 'sed -i s/3/three/ a.txt b.txt; sed -i s/5/five/ a.txt' } }
  const { engine, sessionID, folder, ask, transcript, close } = await startTestEngine({
    answers: [
      [edit('a.txt', '1', 'one'), edit('b.txt', '3', '33')],
      [person],
      [edit('a.txt', '7', 'seven'), edit('b.txt', '7', 'seven')],
      ['Done.'],
      ...Array.from({ length: 21 }, () => ['Noted.']),
    ],
  })
  const [a, b] = [join(folder, 'a.txt'), join(folder, 'b.txt')]
  for (const path of [a, b]) await writeFile(path, '1\n2\n3\n4\n5\n6\n7\n')
  await ask('Write')
  // What wakes the agent up doesn't make it forget the turn that a person began.
  for (let round = 0; round < 21; round++) {
    await Effect.runPromise(engine.sessions.synthetic({ sessionID, text: 'News', resume: true }))
    await Effect.runPromise(engine.sessions.wait({ sessionID }))
  }
  await writeFile(a, `0\n${await readFile(a, 'utf8')}`)

  const messageID = (await transcript())[0]!.id
  await Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID, files: true }))
  expect(await Effect.runPromise(engine.sessions.revert.commit({ sessionID }))).toEqual({ skippedFiles: [b] })
  expect(await readFile(a, 'utf8')).toBe('0\n1\n2\nthree\n4\nfive\n6\n7\n')
  expect(await readFile(b, 'utf8')).toBe('1\n2\nthree3\n4\n5\n6\nseven\n')
  await close()
})

test('files whose changes are too old, or those of the original session, are named', async () => {
  const keptTurns = 20
  const { engine, sessionID, folder, ask, close } = await startTestEngine({
    answers: [
      [write('old.txt', '1')],
      ['Done.'],
      ...Array.from({ length: keptTurns }, (_, turn) => [[write('new.txt', `${turn}`)], ['Done.']]).flat(),
    ],
  })
  const { sessions } = engine
  for (let turn = 0; turn <= keptTurns; turn++) await ask('Write')
  const revertAll = async (sessionID: string) => {
    const [first] = await Effect.runPromise(sessions.context({ sessionID }))
    await Effect.runPromise(sessions.revert.stage({ sessionID, messageID: first!.id, files: true }))
    return (await Effect.runPromise(sessions.revert.commit({ sessionID }))).skippedFiles
  }
  const fork = await Effect.runPromise(sessions.fork({ sessionID }))
  const [old, recent] = [join(folder, 'old.txt'), join(folder, 'new.txt')]
  expect(await revertAll(fork.id)).toEqual([old, recent])
  expect(await readFile(recent, 'utf8')).toBe('19')
  expect(await revertAll(sessionID)).toEqual([old])
  await expect(stat(recent)).rejects.toThrow('ENOENT')
  await close()
})

test('a fork has the same past and is the newest session', async () => {
  const forked: string[] = []
  const { engine, sessionID, ask, prompt, event, model, transcript, close } = await startTestEngine({
    answers: [['One.'], ['Two ', { until: new Promise(() => {}) }], ['Three.']],
    plugin: ({ session }) => {
      session.hook('fork', (event) => void forked.push(event.sessionID))
      session.hook('compaction', (event) => {
        event.result = { summary: 'Once upon a time' }
      })
    },
  })
  const { sessions } = engine
  await ask('First')
  await Effect.runPromise(sessions.compact({ sessionID }))
  await prompt('Second')
  await event('session.text.delta', 2)
  const fork = await Effect.runPromise(sessions.fork({ sessionID }))
  expect(forked).toEqual([fork.id])
  expect((await Effect.runPromise(sessions.list({ limit: 1 }))).data).toEqual([fork])

  await Effect.runPromise(sessions.prompt({ sessionID: fork.id, text: 'Third' }))
  await Effect.runPromise(sessions.wait({ sessionID: fork.id }))
  expect(
    model.requests
      .at(-1)!
      .body.messages.slice(-3)
      .map(({ content }) => content),
  ).toEqual(['Second', 'Two ', 'Third'])
  expect((await transcript()).at(-1)).not.toHaveProperty('finish')
  await close()
})
