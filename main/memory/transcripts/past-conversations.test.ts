import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { rgPath as ripgrep } from '@vscode/ripgrep'
import { afterAll, expect, test } from 'vitest'
import { writeConversationMirror } from './conversation-mirror.ts'
import { openMirrorText } from './open-mirror-text.ts'
import { readMirrorLines, searchMirrors } from './past-conversations.ts'

const projectsRoot = mkdtempSync(path.join(tmpdir(), 'vantrel-past-'))
afterAll(() => rmSync(projectsRoot, { recursive: true }))
const key = Buffer.alloc(32, 7)

function mirror(id: string, texts: readonly string[], localEncryptionKey?: Buffer): string {
  const transcript = texts.map((text, id) => ({ type: 'user', id: String(id), text, time: { created: 5 } }) as const)
  const transcriptPath = path.join(projectsRoot, `${id}.jsonl`)
  writeConversationMirror({ transcriptPath, transcript, localEncryptionKey })
  return transcriptPath
}
const line = (seq: number, text: string) => JSON.stringify({ seq, role: 'user', text, timestampMs: 5 })

const sealed = mirror('a', ['The fence is green.', 'Paint it.', 'x'.repeat(30_000)], key)
const plain = mirror('b', ['No fence.'])

test('a sealed mirror opens with its key, and other files are none', () => {
  expect(readFileSync(sealed, 'utf8')).not.toContain('fence')
  expect(openMirrorText(sealed, key)).toMatch(`${line(1, 'The fence is green.')}\n${line(2, 'Paint it.')}\n`)
  expect(openMirrorText(plain, key)).toBe(`${line(1, 'No fence.')}\n`)
  expect(() => openMirrorText(sealed)).toThrow("keyring isn't available")
  const other = path.join(projectsRoot, 'other.jsonl')
  writeFileSync(other, '{"a":1}\n')
  expect(openMirrorText(other, key)).toBeUndefined()
})

test('mirrors are read piece by piece', () => {
  expect(readMirrorLines(sealed, key, { offset: 2, limit: 1 })).toEqual({
    lines: [line(2, 'Paint it.')],
    next: 3,
    total: 3,
  })
  const rest = readMirrorLines(sealed, key, { offset: 3, limit: 9 })
  expect(rest).toEqual({ lines: [expect.stringMatching(/^.{20000}\.\.\.$/)], total: 3 })
})

test('a search looks into sealed and plain ones', () => {
  const search = { place: projectsRoot, ripgrep, key, limit: 9 }
  expect(searchMirrors({ ...search, pattern: '(?i)FENCE|paint' })).toEqual([
    { file: sealed, line: 1, text: line(1, 'The fence is green.') },
    { file: sealed, line: 2, text: line(2, 'Paint it.') },
    { file: plain, line: 1, text: line(1, 'No fence.') },
  ])
  expect(searchMirrors({ ...search, pattern: 'fence', include: 'b*' })).toMatchObject([{ file: plain }])
  expect(searchMirrors({ ...search, place: sealed, pattern: 'roof' })).toEqual([])
  expect(() => searchMirrors({ ...search, pattern: '(' })).toThrow('unclosed group')

  const long = mirror('long', Array(20).fill(`fence ${'y'.repeat(20_000)}`))
  expect(searchMirrors({ ...search, pattern: 'fence', place: long, limit: 2 })).toHaveLength(2)
})
