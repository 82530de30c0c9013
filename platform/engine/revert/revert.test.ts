import { readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { startTestEngine } from '../test-engine.ts'

const write = (path: string, content: string) => ({ call: 'write', input: { path, content } })

test('reverting puts files back, but leaves alone what somebody else has changed since', async () => {
  const { engine, sessionID, folder, ask, transcript, close } = await startTestEngine({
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
