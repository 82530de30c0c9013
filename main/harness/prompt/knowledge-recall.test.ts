/*
 * Runs recallProjectKnowledge on real temporary folders and compares the exact citation lines it
 * returns. projectWith writes the given files under a new folder and has it removed when the test
 * ends. The first test settles ranking, line ranges and the empty answer; the second settles what
 * happens when the library folder is a link.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { recallProjectKnowledge } from './knowledge-recall.ts'

async function projectWith(files: Readonly<Record<string, string>>): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-knowledge-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(folder, name)), { recursive: true })
    await writeFile(path.join(folder, name), text)
  }
  return folder
}

test('documents of the project answer a question, with handoffs first', async () => {
  const folder = await projectWith({
    '.library/gates.md': `# Gates\n${'\n'.repeat(20)}The hinge needs oil.\n`,
    '.library/handoffs/last.md': 'thread_id: t-7\nThe hinge squeaks.',
    '.library/other.md': 'Nothing of interest.',
    'elsewhere/note.txt': 'Hinge: see the shop.',
    'elsewhere/more.txt': 'Hinge, hinge.',
  })
  const environment = { VX_HANDOFF_PATHS: 'elsewhere/note.txt' }
  const section = await recallProjectKnowledge(folder, 'Why does the hinge squeak? return value', environment)
  expect(section.split('\n').slice(2)).toEqual([
    '- [handoff | thread_id=t-7 | last.md] .library/handoffs/last.md:1-2: thread_id: t-7 The hinge squeaks.',
    '- [handoff | note.txt] elsewhere/note.txt:1-1: Hinge: see the shop.',
    '- [library | Gates] .library/gates.md:17-23: The hinge needs oil.',
  ])
  expect(await recallProjectKnowledge(folder, 'return the value', {})).toBe('')
})

test('nothing is read behind a link out of the project', async () => {
  const own = await projectWith({ 'keys/tokens.json': '{ "hinge": "secret" }' })
  const folder = await projectWith({ 'a.txt': '' })
  // Listing follows this link and finds tokens.json, whose text would match "hinge". The empty
  // answer therefore depends on the read being bound to the project folder.
  await symlink(path.join(own, 'keys'), path.join(folder, '.library'))
  expect(await recallProjectKnowledge(folder, 'Why does the hinge squeak?', {})).toBe('')
})
