/*
 * Checks the tool registry from outside: how tools from sources and changes by plugins come
 * together at a reload, how names and arguments are folded, and how an overlong result is stored.
 * Tools here are stubs that answer with their own name, and results go to a temporary folder
 * shared by the whole file.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ToolDefinition } from '../contract/plugin.ts'
import { makeToolRegistry } from './registry.ts'

let toolOutput: string
beforeAll(async () => {
  toolOutput = await mkdtemp(join(tmpdir(), 'tool-output-'))
})
afterAll(() => rm(toolOutput, { recursive: true }))

/**
 * New for each test, as sources and changes pile up in a registry. Of the paths, it uses just
 * `toolOutput`.
 */
const registry = () => makeToolRegistry({ paths: { config: '', shells: '', toolOutput } })
const tool = (name: string, namespace?: string): ToolDefinition => ({
  name,
  options: { namespace },
  description: name,
  input: {},
  execute: () => Effect.succeed({ content: name }),
})

test('plugins change the tools again at every reload', async () => {
  const tools = registry()
  // The source hands out this same array, so tools pushed later appear at the next reload.
  const builtIn = [tool('read')]
  tools.source(() => builtIn)
  await Effect.runPromise(tools.reload())
  await Effect.runPromise(
    tools.transform((all) => {
      all.update('read', (read) => {
        read.description = 'Reads elsewhere.'
      })
      // There is no such tool yet, so this does nothing now. At the second reload it takes away
      // the `write` that has come by then.
      all.remove('write')
      all.add(tool('go to definition', 'lsp.ts'))
    }),
  )
  const described = () => tools.list().map(({ id, description }) => `${id}: ${description}`)
  // The namespace is part of the id, with the dot and the blanks turned into underscores.
  const expected = ['read: Reads elsewhere.', 'lsp_ts_go_to_definition: go to definition']
  expect(described()).toEqual(expected)
  builtIn.push(tool('write'), tool('grep'))
  await Effect.runPromise(tools.reload())
  // Sources are loaded before changes are run, so `grep` stands ahead of the plugin's tool. `read`
  // keeps its place, because setting a key again doesn't move it in a map.
  expect(described()).toEqual([expected[0], 'grep: grep', expected[1]])
})

test('built-in tools and their arguments have one name', () => {
  const { foldArguments, foldToolName } = registry()
  expect(foldArguments('edit', { file_path: 'a', old_string: 'b', replace_all: true, other: 1 })).toEqual({
    path: 'a',
    oldString: 'b',
    replaceAll: true,
    other: 1,
  })
  // When both spellings come, the proper name wins, and the other is dropped instead of being
  // passed on.
  expect(foldArguments('read', { path: 'allowed', filePath: 'forbidden' })).toEqual({ path: 'allowed' })
  expect(foldArguments('bash', { cmd: 'ls', cwd: 'src' })).toEqual({ command: 'ls', workdir: 'src' })
  // Not a built-in tool, so its arguments stay as they are.
  expect(foldArguments('mcp_read', { filePath: 'a' })).toEqual({ filePath: 'a' })
  expect(foldArguments('Read', { file_path: 'a' })).toEqual({ path: 'a' })
  expect(['Read', 'Bash', 'docs_Read'].map(foldToolName)).toEqual(['read', 'bash', 'docs_Read'])
})

test('a result that is too long goes to a file', async () => {
  const { bound } = registry()
  // Used as a file name as it stands, this id would lead out of the session's folder; the file is
  // expected inside it.
  const call = { id: '../call.1', sessionID: 'ses_1' }
  const text = `start${'-'.repeat(2 ** 20)}end`
  const { content, metadata } = await Effect.runPromise(bound(call, { content: text, metadata: { exit: 0 } }))
  const [outputFile] = await readdir(join(toolOutput, call.sessionID))
  const outputPath = join(toolOutput, call.sessionID, outputFile!)
  expect(metadata).toEqual({ exit: 0, truncated: true, outputPath })
  expect(await readFile(outputPath, 'utf8')).toBe(text)
  // The model still sees the beginning and the end, with the place of the full text between them.
  expect(content).toMatchObject([{ text: expect.stringMatching(/^start-+\n\[full output saved to .+\]\n-+end$/) }])
})
