/*
 * Checks reading and saving against real files in a temporary folder. The fixtures are written
 * once, while the module loads, and the tests share them. The working folder lies one level below
 * the temporary root, so a file in the root is a real one that must stay out of reach. The test
 * that saves makes a file of its own, so the tests don't depend on their order.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { readWorkspaceFile, writeWorkspaceFile } from './workspace-file.ts'

const root = mkdtempSync(path.join(tmpdir(), 'vantrel-files-'))
afterAll(() => rmSync(root, { recursive: true }))
const folder = path.join(root, 'work')
mkdirSync(path.join(folder, 'src'), { recursive: true })
writeFileSync(path.join(root, 'secret.txt'), 'secret')
// The two dots belong to the name and mustn't be taken for a step to the parent folder.
writeFileSync(path.join(folder, 'src', '..a.ts'), 'one\ntwo\n')
writeFileSync(path.join(folder, 'image.png'), 'a\0b')
writeFileSync(path.join(folder, 'long.txt'), `x${'ö'.repeat(150_000)}`)
symlinkSync(root, path.join(folder, 'up'))
// As a Mac writes their names.
writeFileSync(path.join(folder, 'U\u0308bersicht.md'), 'all')
symlinkSync(path.join(root, 'secret.txt'), path.join(folder, 'u\u0308.txt'))

test('gives the text of files, and the beginning of long ones', async () => {
  expect(await readWorkspaceFile(folder, '/src/..a.ts')).toMatchObject({
    ok: true,
    relPath: 'src/..a.ts',
    content: 'one\ntwo\n',
    lineCount: 3,
    size: 8,
    truncated: false,
    binary: false,
  })
  expect(await readWorkspaceFile(folder, 'image.png')).toMatchObject({ ok: true, binary: true, content: '', size: 3 })
  const long = await readWorkspaceFile(folder, 'long.txt')
  expect(long).toMatchObject({ truncated: true, lineCount: 1, size: 300_001 })
  // The x takes one byte and each ö two, so the limit of 262,144 bytes cuts an ö in half: 1 + 2 ×
  // 131,071 = 262,143.
  expect(long.content).toBe(`x${'ö'.repeat(131_071)}`)
})

test('finds a file whose name is written in another way, and tells its own', async () => {
  expect(await readWorkspaceFile(folder, '\u00dcbersicht.md')).toMatchObject({
    ok: true,
    relPath: 'U\u0308bersicht.md',
    content: 'all',
  })
})

test('an old encoding is read, and kept when a person saves', async () => {
  const file = path.join(folder, 'old.txt')
  writeFileSync(file, Buffer.from('J\xe4ger, 12 \x80', 'latin1'))
  expect((await readWorkspaceFile(folder, 'old.txt')).content).toBe('Jäger, 12 €')
  // One byte for each of the 11 characters shows that the old encoding was kept; UTF-8 would need
  // 14.
  expect(await writeWorkspaceFile(folder, 'old.txt', 'Jäger, 13 €')).toMatchObject({ ok: true, size: 11 })
  expect(readFileSync(file, 'latin1')).toBe('J\xe4ger, 13 \x80')
  expect(await writeWorkspaceFile(folder, 'old.txt', '→')).toMatchObject({
    ok: false,
    error: expect.stringContaining('no "→"'),
  })
})

// An empty path leads to the working folder itself, whose relative path is empty, and is refused
// like a missing one.
test.for([
  ['../secret.txt', 'File outside workspace or not found.'],
  ['up/secret.txt', 'File outside workspace or not found.'],
  ['\u00fc.txt', 'File outside workspace or not found.'],
  ['missing.ts', 'File outside workspace or not found.'],
  ['', 'File outside workspace or not found.'],
  ['src', 'Path is not a regular file.'],
] as const)('refuses "%s"', async ([file, error]) => {
  expect(await readWorkspaceFile(folder, file)).toMatchObject({ ok: false, content: '', error })
})
