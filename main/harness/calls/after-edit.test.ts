/*
 * Tests two checks that follow an edit: one warns when a written file no longer parses, the other
 * looks for callers of a function whose declaration a diff removed or altered. The tests build
 * throwaway folders with `folderWith`, run a check there and expect either a note with certain
 * words or undefined, which means that there is nothing to tell.
 */
import { existsSync } from 'node:fs'
import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scanConsumerImpact } from './consumer-impact.ts'
import { checkEditIntegrity } from './edit-integrity.ts'

async function folderWith(files: Readonly<Record<string, string>>): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'after-edit-'))
  // Registered before the first write, so the folder also goes when a write or the test fails.
  // This ties the helper to a running test.
  onTestFinished(() => rm(folder, { recursive: true }))
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(folder, name)), { recursive: true })
    await writeFile(path.join(folder, name), text)
  }
  return folder
}

// Column 12 in the tsx row is the `p` of the tag that is never closed. A type error passes, since
// only syntax counts, and a trailing comma passes in tsconfig.json but not in a.json.
test.each([
  ['a.json', '{"a": }', 'invalid JSON syntax after edit: '],
  ['a.json', '{}', undefined],
  ['a.json', '', undefined],
  ['a.json', '\uFEFF{}', undefined],
  ['a.json', '\uFEFF{"a": 1,}', 'invalid JSON syntax after edit: '],
  ['tsconfig.json', '{\n  // strict\n  "a": 1,\n}', undefined],
  ['a.tsx', 'const a = <p>{\n', 'TypeScript syntax error in a.tsx line 1:12 (TS'],
  ['a.ts', 'const a: string = 1', undefined],
  ['a.ts', '<?xml version="1.0"?>\n<!DOCTYPE TS>\n<TS version="2.1"/>', undefined],
  ['a.vesk', 'a\n=======\n', 'a.vesk line 2 contains'],
  ['a.py', 'a = 1\nif a\n', 'a.py: SyntaxError line 2: '],
  ['a.py', 'a = 1\n', undefined],
  ['a.py', '\n    a = 1\nb = 2\n', undefined],
  ['a.md', '=======', undefined],
])('%s with %j: %s', async (name, text, warning) => {
  const note = await checkEditIntegrity(await folderWith({ [name]: text }), name)
  if (warning === undefined) expect(note).toBeUndefined()
  else expect(note).toContain(warning)
})

test('a launcher that finds no Python says nothing of the file', async () => {
  const folder = await folderWith({ 'a.py': 'if a\n', python3: '#!/bin/sh\necho No version is set.; exit 126' })
  // Without the execute bit the search through PATH would pass over this script and might find a
  // real Python, which would report the broken file.
  await chmod(path.join(folder, 'python3'), 0o755)
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('PATH', [folder, process.env.PATH].join(path.delimiter))
  expect(await checkEditIntegrity(folder, 'a.py')).toBeUndefined()
})

// The reported error proves that Python ran; the absent file `ran` proves that the `ast.py` beside
// the edited file was not imported.
test("a check runs no module of the project in the place of Python's own", async () => {
  const folder = await folderWith({ 'a.py': 'if a\n', 'ast.py': 'open("ran", "w")' })
  expect(await checkEditIntegrity(folder, 'a.py')).toContain('SyntaxError')
  expect(existsSync(path.join(folder, 'ran'))).toBe(false)
})

const was = '-export function parseHeader(text) {'

// A note is due when a declaration vanishes or its parameters differ. In the last row the diff
// leaves out 40 lines that may hold the declaration, so nothing is claimed.
test.each([
  ['renames it', [was, '+export function parseHeaders(text) {'], true],
  ['gives it another argument', [was, '+export function parseHeader(text, isStrict) {'], true],
  ['takes a method of Go away', ['-func (r *Reader) parseHeader(text string) {'], true],
  ['only calls it', ['-parseHeader(1)', '+parseHeaders(2)', '-// function parseHeader'], false],
  ['moves it and indents it anew', [was, '-  return 1', '+ return 1', '+  export function parseHeader(text) {'], false],
  ['changes what it does', [`${was} return 1 }`, '+export function parseHeader(text) { return 2 }'], false],
  ['perhaps only moves it', [was, '\\ 40 more lines: +40 −0'], false],
])('who else uses a function is told of an edit that %s: %j', async (_, diff, isTold) => {
  const calls = 'parseHeader()'
  // All four call the function, but only src/b.ts is named: c.ts was edited too, and the others
  // are a test and build output.
  const files = ['src/b.ts', 'src/c.ts', 'src/b.test.ts', 'dist/b.ts']
  const folder = await folderWith(Object.fromEntries(files.map((file) => [file, calls])))
  const edited = new Set([path.join(folder, 'src/c.ts')])
  const note = await scanConsumerImpact(folder, ['src/a.ts'], diff.join('\n'), edited)
  if (isTold) expect(note).toContain('untouched file(s): src/b.ts (parseHeader). Inspect')
  else expect(note).toBeUndefined()
  expect(await scanConsumerImpact(folder, ['src/a.test.ts'], diff.join('\n'), edited)).toBeUndefined()
})

test('functions are told apart by all their letters', async () => {
  const folder = await folderWith({ 'b.py': 'zeichneFlächen()' })
  const scan = (name: string) => scanConsumerImpact(folder, ['a.py'], `-def ${name}():`, new Set())
  expect(await scan('zeichneFlächen')).toContain('b.py (zeichneFlächen)')
  // Neither the part before the ä nor a name that differs from there on may match, as both would
  // if names ended at the first letter beyond ASCII.
  expect([await scan('zeichneFl'), await scan('zeichneFlüsse')]).toEqual([undefined, undefined])
})
