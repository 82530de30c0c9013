/*
 * Searches a project that is also the home folder, with key files among plain ones, and checks
 * which matches reach the model. The four searches cover the whole folder, a subfolder, a script's
 * call and a key file named outright.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ToolContext, ToolDefinition } from '#platform/engine/index.ts'
import { startTestHarness } from '../harness.fixture.ts'

/** It gets what agents' scripts do. */
const script: ToolDefinition = {
  name: 'script',
  description: '',
  input: {},
  execute: (_input: object, { tool }: ToolContext) => tool.call('grep', { pattern: 'KEY' }, { codemode: true }),
}
/** Elsewhere no file can be called so. */
const brokenName = process.platform === 'win32' ? '.ssh/id_dsa' : '.ssh/id\n1:dsa'

test('a search through the home folder shows no keys, unless the person has said so', async () => {
  const grep = (input: object) => [{ call: 'grep', input: { pattern: 'KEY', ...input } }]
  const { ask, engine, event, folder, harness, results, sessionID } = await startTestHarness({
    answers: [
      grep({}),
      grep({ path: '.config' }),
      [{ call: 'script', input: {} }],
      grep({ path: '.ssh/id_rsa' }),
      ['Done.'],
    ],
  })
  // On POSIX systems `homedir()` reads HOME, so the folders with secrets are looked for inside the
  // test project.
  vi.stubEnv('HOME', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  for (const file of ['notes.txt', '.ssh/id_rsa', brokenName, '.config/gh/hosts.yml', '.config/game.ini']) {
    await mkdir(path.dirname(path.join(folder, file)), { recursive: true })
    await writeFile(path.join(folder, file), `KEY of ${path.basename(file)}`)
  }
  await Effect.runPromise(harness.engine.tool.transform((registry) => registry.add(script)))
  const asked = event('permission.asked')
  // Not awaited yet: the turn stands still at the question until the reply below.
  const end = ask('Search.')
  const { id, reasons } = await asked
  expect(reasons).toEqual(['It reads keys or passwords.'])
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'once' }))
  await end
  const note = '(Matches in places with keys or passwords are left out.)'
  const found = `.config/game.ini:1:KEY of game.ini\nnotes.txt:1:KEY of notes.txt\n${note}`
  // The script's search is filtered like the model's own. Only the last result has the key and no
  // note, since that call named the file and was allowed.
  expect(await results()).toEqual([
    found,
    `.config/game.ini:1:KEY of game.ini\n${note}`,
    found,
    '.ssh/id_rsa:1:KEY of id_rsa',
  ])
})
