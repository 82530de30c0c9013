import { execFileSync } from 'node:child_process'
import { mkdir, readdir, readFile, truncate, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { startTestHarness } from '../harness.fixture.ts'

const files = { 'draft.md': 'old\n', notes: 'notes\n', '.env': 'KEY=1\n', 'data/a/b.rtf': 'text\n' }

const lines = [
  'echo short > draft.md; echo KEY=2 > .env',
  'cp notes draft.md; sed -i s/n/m/ notes',
  'mv notes draft.md',
  'rm -r draft.md data .env',
  'find . -name "*.rtf" -delete; cat notes > new',
  "node -e \"fs.writeFileSync('draft.md', 'short'); fs.rmSync('notes')\"",
  'cat data/a/* > all; rm -r data',
  // What stands at a new place may be the only copy.
  'mv notes kept; mv data moved',
]

test('"Undo" brings back what commands have replaced, moved and deleted, and nobody was asked', async () => {
  const answers = lines.flatMap((command) => [[{ call: 'shell', input: { command } }], ['Done.']])
  const { ask, engine, events, folder, sessionID, transcript } = await startTestHarness({ answers })
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(folder, name)), { recursive: true })
    await writeFile(path.join(folder, name), text)
  }
  const read = () => Promise.all(Object.keys(files).map((name) => readFile(path.join(folder, name), 'utf8')))
  const before = await readdir(folder)
  for (const line of lines) {
    await ask(line)
    expect(await read().catch(() => [])).not.toEqual(Object.values(files))
    const messageID = (await transcript()).findLast(({ type }) => type === 'user')!.id
    await Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID, files: true }))
    expect(await read()).toEqual(Object.values(files))
  }
  expect((await readdir(folder)).toSorted()).toEqual([...before, 'kept', 'moved'].toSorted())
  expect(events.filter(({ type }) => type === 'permission.asked')).toEqual([])
})

test('"Undo" names what a command has deleted when that is too much to be kept', async () => {
  const answers = [[{ call: 'shell', input: { command: 'rm -r photos' } }], ['Done.']]
  const { ask, engine, folder, sessionID, transcript } = await startTestHarness({ answers })
  const photos = ['a.jpg', 'b.jpg'].map((name) => path.join(folder, 'photos', name))
  await mkdir(path.join(folder, 'photos'))
  for (const photo of photos) {
    await writeFile(photo, '')
    await truncate(photo, 6_000_000)
  }
  // Git has them, so nobody is asked.
  for (const words of ['init -q', 'add .', '-c user.name=a -c user.email=a commit -qm a']) {
    execFileSync('git', ['-C', folder, ...words.split(' ')])
  }
  await ask('Delete the photos.')
  const messageID = (await transcript()).findLast(({ type }) => type === 'user')!.id
  const undone = await Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID, files: true }))
  expect(undone.skippedFiles.toSorted()).toEqual(photos)
})
