import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTestHarness } from '../harness.fixture.ts'

test('a search through the home folder shows no keys, unless the person has said so', async () => {
  const grep = (input: object) => [{ call: 'grep', input: { pattern: 'KEY', ...input } }]
  const { ask, engine, event, folder, results, sessionID } = await startTestHarness({
    answers: [grep({}), grep({ path: '.config' }), grep({ path: '.ssh' }), ['Done.']],
  })
  vi.stubEnv('HOME', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  for (const file of ['notes.txt', '.ssh/id_rsa', '.config/gh/hosts.yml', '.config/game.ini']) {
    await mkdir(path.dirname(path.join(folder, file)), { recursive: true })
    await writeFile(path.join(folder, file), `KEY of ${path.basename(file)}`)
  }
  const asked = event('permission.asked')
  const end = ask('Search.')
  const { id, reasons } = await asked
  expect(reasons).toEqual(['It reads keys or passwords.'])
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'once' }))
  await end
  const note = '(Matches in places with keys or passwords are left out.)'
  expect(await results()).toEqual([
    `.config/game.ini:1:KEY of game.ini\nnotes.txt:1:KEY of notes.txt\n${note}`,
    `.config/game.ini:1:KEY of game.ini\n${note}`,
    '.ssh/id_rsa:1:KEY of id_rsa',
  ])
})
