/*
 * Checks two ways to keep a prompt small: masking old tool results, and describing tools in files.
 * The masking test shares one session state through all its calls, so their order matters: the
 * stubs and the turn noted by one call decide what the next one does. The catalog test writes
 * twice to a real temporary folder.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ModelMessage } from '#platform/engine/index.ts'
import { createHarnessSessionState } from '../core/harness-session.ts'
import { extractToolResultText } from '../core/messages.ts'
import { writeMcpCatalogFiles } from './mcp-catalog.ts'
import { maskOldObservations } from './observation-masking.ts'

/** As the engine gives them anew for every request. */
const conversation = (count: number, size: number): ModelMessage[] =>
  Array.from({ length: count }, (_, index) => ({
    role: 'tool',
    content: [
      {
        type: 'tool-result',
        id: `c${index}`,
        name: 'read',
        result: { type: 'text', value: `a.ts ${'b'.repeat(size)}` },
      },
    ],
  }))

/**
 * 63 characters reach just past the anchors of a stub for "a.ts".
 */
const textsOf = (messages: readonly ModelMessage[]) =>
  messages.flatMap(({ content }) =>
    typeof content === 'string'
      ? []
      : content.map((part) =>
          part.type === 'tool-result' ? extractToolResultText(part.result).text.slice(0, 63) : '',
        ),
  )

test('old results become a line when that is worth it, and stay so', () => {
  const state = createHarnessSessionState('')
  const local = { providerID: 'quorlix', contextTokens: 16_384, cacheCPct: 10, extraPromptChars: 0 }
  const mask = (messages: ModelMessage[], options = {}) =>
    maskOldObservations(messages, state, { ...local, ...options })
  // The six old results hold 6 * 1005 = 6030 bytes, under the 12,000 that a local window of 16,384
  // tokens asks for.
  expect(mask(conversation(12, 1000))).toBe(0) // there is room
  // The newest six tool messages are always kept, which leaves no old ones.
  expect(mask(conversation(6, 10_000))).toBe(0) // all of them are new
  const messages = conversation(12, 5000)
  // Six of twelve are old and hold 6 * 5005 = 30,030 bytes, well over a quarter of everything from
  // the first of them on.
  expect(mask(messages)).toBe(6)
  expect(textsOf(messages)[5]).toBe('[Observation masked: read, 5005 bytes omitted | anchors: a.ts; ')
  expect(textsOf(messages)[6]).toMatch(/^a\.ts b/)

  const again = conversation(14, 5000)
  // The mask above noted the current turn, so no turns have passed and ten are needed. The known
  // stubs are put back all the same, before any limit is looked at.
  expect(mask(again)).toBe(0) // too soon
  expect(again.slice(0, 6)).toEqual(messages.slice(0, 6))
  // With no cache to lose only the newest two stay whole and no turns have to pass: of twelve old
  // results six have stubs already, so six are new.
  expect(mask(conversation(14, 5000), { providerID: 'test', cacheCPct: 100 })).toBe(6)
})

test('tools are described in files', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'mcps-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const docs = { namespace: '../docs', source: 'mcp', description: 'Pages', instructions: ' Look first. ' } as const
  const tools = [{ name: 'find', description: 'Finds.', jsonSchema: { type: 'object' } }]
  await writeMcpCatalogFiles(folder, [{ ...docs, namespace: 'old', tools }])
  // The second call has to remove the folder of "old". The slash in "../docs" must not lead out of
  // the catalog, while the JSON keeps the name as given.
  await writeMcpCatalogFiles(folder, [{ ...docs, tools }])
  const place = path.join(folder, '.._docs')
  expect((await readdir(folder, { recursive: true })).toSorted()).toEqual(
    ['', 'INSTRUCTIONS.md', 'SERVER_METADATA.json', 'tools', 'tools/find.json'].map((name) =>
      path.join('.._docs', name),
    ),
  )
  expect(await readFile(path.join(place, 'INSTRUCTIONS.md'), 'utf8')).toBe('Look first.\n')
  expect(JSON.parse(await readFile(path.join(place, 'tools/find.json'), 'utf8'))).toEqual({
    namespace: '../docs',
    name: 'find',
    description: 'Finds.',
    inputSchema: { type: 'object' },
  })
})
