import { truncate, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { startTestHarness } from '../harness.fixture.ts'

test("what is too large to be kept is the agent's own only if it came into being while one was at work", async () => {
  const shell = (command: string) => [{ call: 'shell', input: { command } }]
  const { ask, engine, event, folder, prompt, results, sessionID, wait } = await startTestHarness({
    answers: [shell('truncate -s 11M made'), ['Done.'], shell('rm made'), shell('rm mine'), ['Done.']],
  })
  await ask('Work.')
  await sleep(600)
  await writeFile(path.join(folder, 'mine'), '')
  await truncate(path.join(folder, 'mine'), 11_000_000)
  await sleep(600)
  await prompt('Tidy up.')
  const { id, resources } = await event('permission.asked')
  expect(resources).toEqual(['rm mine'])
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'reject' }))
  await wait()
  expect(await results()).toEqual([expect.any(String), '(No output.)', 'The user rejected this action.'])
})
