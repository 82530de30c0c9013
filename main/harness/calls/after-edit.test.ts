import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { scanConsumerImpact } from './consumer-impact.ts'
import { checkEditIntegrity } from './edit-integrity.ts'

async function folderWith(files: Readonly<Record<string, string>>): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'after-edit-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(folder, name)), { recursive: true })
    await writeFile(path.join(folder, name), text)
  }
  return folder
}

test.each([
  ['a.json', '{"a": }', 'invalid JSON syntax after edit: '],
  ['a.json', '{}', undefined],
  ['a.json', '', undefined],
  ['tsconfig.json', '{\n  // strict\n  "a": 1,\n}', undefined],
  ['a.tsx', 'const a = <p>{\n', 'TypeScript syntax error in a.tsx line 1:12 (TS'],
  ['a.ts', 'const a: string = 1', undefined],
  ['a.vesk', 'a\n=======\n', 'a.vesk line 2 contains'],
  ['a.py', 'a = 1\nif a\n', 'a.py: SyntaxError line 2: '],
  ['a.py', 'a = 1\n', undefined],
  ['a.md', '=======', undefined],
])('%s with %j: %s', async (name, text, warning) => {
  const note = await checkEditIntegrity(await folderWith({ [name]: text }), name)
  if (warning === undefined) expect(note).toBeUndefined()
  else expect(note).toContain(warning)
})

test('other files that use a renamed function are named', async () => {
  const calls = 'parseHeader()'
  const folder = await folderWith({
    'src/a.ts': 'export function parseHeaders() {}',
    'src/b.ts': calls,
    'src/c.ts': calls,
    'src/b.test.ts': calls,
    'dist/b.ts': calls,
  })
  const renamed = { old: 'parseHeader', new: 'parseHeaders' }
  const scan = (named: string, texts = renamed) =>
    scanConsumerImpact(folder, named, texts, new Set([path.join(folder, 'src/c.ts')]))
  expect(await scan('src/a.ts')).toContain('untouched file(s): src/b.ts (parseHeader). Inspect')
  expect(await scan('src/a.test.ts')).toBeUndefined()
  const inWords = `/**\n * As parseHeader does.\n */\nlet a = 'parseHeader' // parseHeader`
  expect(await scan('src/a.ts', { old: '', new: inWords })).toBeUndefined()
})
