/*
 * Tests the language services through their manager, and partly through the tools that agents
 * call. Each test writes a small workspace to a temporary folder, asks questions and compares the
 * answers, often after changing files behind the manager's back. Script files and Vesk files are
 * both covered, as are pipes in place of settings, files that are too large and callers who leave
 * early. Managers and folders are noted in a shared list and cleared away after each test.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { createLspNamespace } from './lsp-namespace.ts'
import { LspWorkspaceManager } from './lsp-workspace-manager.ts'

const started: { manager: LspWorkspaceManager; root: string }[] = []
afterEach(async () => {
  vi.unstubAllEnvs()
  // splice empties the list while handing out its entries, so the next test starts with none. The
  // manager ends before its folder is removed, so that nothing works in it any more.
  for (const { manager, root } of started.splice(0)) {
    await manager.dispose()
    rmSync(root, { recursive: true })
  }
})

function workspace(files: Readonly<Record<string, string>>) {
  // Answers hold real paths, as in the uri of a definition, so the expected ones must be built
  // from a real path too.
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'vantrel-code-')))
  const write = (name: string, text: string, mode?: number) => {
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true })
    writeFileSync(path.join(root, name), text, { mode })
  }
  for (const [name, text] of Object.entries(files)) write(name, text)
  const manager = new LspWorkspaceManager()
  started.push({ manager, root })
  // The home folder is now the workspace itself: a checker is found there once a test writes one
  // below .cache, as the Vesk test does.
  vi.stubEnv('HOME', root) // no checker of this computer
  return { manager, root, write }
}

const shop = {
  'tsconfig.json': '{ "compilerOptions": { "module": "esnext", "moduleResolution": "bundler" } }',
  'price.ts':
    'export interface Price {\n  readonly cents: number\n}\n\nexport const priceOf = (cents: number): Price => ({ cents })\n',
  'tea.ts': "import { priceOf } from './price'\n\nexport const tea = priceOf(350)\n",
}

test('code is found by name, also when the line is a little off', async () => {
  const { manager, root } = workspace(shop)
  const place = { filePath: 'tea.ts', line: 1, symbol: 'priceOf' }
  expect(await manager.definition(root, place)).toEqual({
    definitions: [
      {
        filePath: 'price.ts',
        uri: `file://${root}/price.ts`,
        startLine: 5,
        endLine: 5,
        preview: 'export const priceOf = (cents: number): Price => ({ cents })',
      },
    ],
  })
  const uses = { filePath: `file://${root}/price.ts`, line: 3, symbol: 'priceOf', includeDeclaration: false }
  const { references } = await manager.references(root, uses)
  expect(references.map(({ filePath, line, character }) => `${filePath}:${line}:${character}`)).toEqual([
    'tea.ts:1:10',
    'tea.ts:3:20',
  ])
  // Asking from a use gives the same references as asking from the declaration.
  expect(await manager.references(root, { ...uses, filePath: 'tea.ts' })).toMatchObject({ references })
  // The total still counts both uses when one is given.
  expect(await manager.references(root, { ...uses, maxResults: 1 })).toMatchObject({ totalCount: 2, truncated: true })
  const { symbols } = await manager.symbols(root, { filePath: 'price.ts' })
  expect(symbols.map(({ kind, name }) => `${kind} ${name}`)).toContain('interface Price')
  expect((await manager.symbols(root, { query: 'priceof' })).symbols).toMatchObject([{ filePath: 'price.ts' }])
  // This type belongs to TypeScript's own library, and a search gives what the workspace declares.
  expect((await manager.symbols(root, { query: 'PromiseLike' })).symbols).toEqual([])
})

test('answers follow what is written past the program', async () => {
  const { manager, root, write } = workspace(shop)
  const errors = async () => (await manager.diagnostics(root)).diagnostics.map(({ file, code }) => `${file} ${code}`)
  expect(await errors()).toEqual([])
  write('tea.ts', "import { priceOf } from './price'\nimport { cup } from './cup'\nexport const tea = priceOf(cup)\n")
  // The import leads to a file that doesn't exist yet. Once cup.ts is there, the complaint becomes
  // TS2345, because a text is passed where a number is wanted.
  expect(await errors()).toEqual(['tea.ts TS2307'])
  write('cup.ts', "export const cup = 'small'\n")
  expect(await errors()).toEqual(['tea.ts TS2345'])
  expect(manager.activeServiceCount).toBe(1)
  await manager.dispose()
  expect(manager.activeServiceCount).toBe(0)
  // A question after dispose starts the service again, and it finds the same error from the files
  // alone.
  expect(await errors()).toEqual(['tea.ts TS2345'])
})

test('settings that are a named pipe hold up nobody', async () => {
  const { manager, root, write } = workspace({
    'tea.ts': shop['tea.ts'],
    'inner/tsconfig.json': '{ "extends": "../base.json" }',
  })
  write('inner/milk.ts', 'export const milk = 1\n')
  // Opening a named pipe for reading blocks until somebody writes to it, and here nobody does.
  // tea.ts meets one as its own settings, inner/milk.ts through "extends".
  execFileSync('mkfifo', ['tsconfig.json', 'base.json'], { cwd: root })
  for (const filePath of ['tea.ts', 'inner/milk.ts']) {
    expect((await manager.symbols(root, { filePath })).symbols).not.toEqual([])
  }
})

test('Vesk is checked without its checker, and by it when it finds something', async () => {
  const text = 'pub fn brew() {\n  say("}")\n=======\n'
  const { manager, root, write } = workspace({ 'tea.vesk': text, 'cup.vesk': 'fn cup() { brew() } }' })
  expect((await manager.diagnostics(root)).diagnostics).toMatchObject([
    { file: 'cup.vesk', line: 1, col: 21, code: 'VESK_SYNTAX', message: 'Unexpected closing `}`.' },
    { file: 'tea.vesk', line: 1, code: 'VESK_SYNTAX', message: 'Unclosed `{` block (1 remaining at EOF).' },
    { file: 'tea.vesk', line: 3, code: 'VESK_CONFLICT' },
  ])
  const { references } = await manager.references(root, { filePath: 'cup.vesk', line: 1, symbol: 'brew' })
  expect(references.map(({ filePath, isDefinition }) => [filePath, isDefinition])).toEqual([
    ['cup.vesk', false],
    ['tea.vesk', true],
  ])
  write('.cache/vesk-release/1.2/vesk', '#!/bin/sh\necho "$2:2:3: warning[DRY]: no milk" >&2\nexit 1\n', 0o755)
  const [found] = (await manager.diagnostics(root, { paths: ['tea.vesk'] })).diagnostics
  expect(found).toEqual({ file: 'tea.vesk', line: 2, col: 3, severity: 'warning', code: 'DRY', message: 'no milk' })
})

test('an agent reads why it gets no answer, and nobody waits longer than it wants', async () => {
  const { manager, root, write } = workspace(shop)
  // One byte above the limit of 10 MiB, which is 10,485,760 bytes.
  write('large.ts', ' '.repeat(10 * 1024 * 1024 + 1))
  const [diagnostics, definition] = createLspNamespace(manager).tools
  const context = { sessionID: 's', cwd: root, signal: new AbortController().signal }
  await expect(definition!.execute({ filePath: 'milk.ts', line: 1 }, context)).rejects.toThrow(
    `File not found: ${root}/milk.ts`,
  )
  await expect(diagnostics!.execute({ paths: ['large.ts'] }, context)).rejects.toThrow(
    '(10,485,761 bytes) exceeds 10 MiB',
  )
  const leaving = new AbortController()
  const answer = manager.diagnostics(root, {}, leaving.signal)
  // The question is already on its way when the caller leaves, and the promise is rejected with
  // the very reason given to abort.
  leaving.abort(new Error('Enough.'))
  await expect(answer).rejects.toThrow('Enough.')
  // It may be done just before its end.
  const last = manager.diagnostics(root).then(
    () => 'answered',
    (error: Error) => error.message,
  )
  // Both outcomes of the last question are handled before this, so a rejection during dispose
  // isn't left uncaught. The cleanup calls dispose once more, which must do no harm.
  await manager.dispose()
  expect(['answered', 'The language service has ended.']).toContain(await last)
})
