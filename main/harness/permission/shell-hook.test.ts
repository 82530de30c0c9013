import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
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
