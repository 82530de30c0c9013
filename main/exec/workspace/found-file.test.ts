/*
 * Builds a project with links, a pipe, a folder and a file that is too large, and checks which of
 * them the two readers give back. Each case runs through the async and the sync reader, which have
 * to agree.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readFoundFile, readFoundFileSync } from './found-file.ts'

test('of what a project brings along, only its own files are read', async () => {
  const root = mkdtempSync(path.join(tmpdir(), 'vantrel-found-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const inProject = (name: string) => path.join(root, 'project', name)
  mkdirSync(inProject('docs'), { recursive: true })
  // The name begins with that of the project, so comparing paths as mere text would count this
  // folder as inside.
  mkdirSync(path.join(root, 'project-keys'))
  writeFileSync(path.join(root, 'project-keys/id'), 'key')
  writeFileSync(inProject('docs/rules.md'), 'Use metres.')
  // One byte more than the usual limit of 1024 ** 2.
  writeFileSync(inProject('large.md'), 'x'.repeat(1024 ** 2 + 1))
  symlinkSync('docs/rules.md', inProject('AGENTS.md'))
  symlinkSync('../project-keys/id', inProject('key.md'))
  symlinkSync('../project-keys', inProject('.library'))
  symlinkSync('/proc/self/environ', inProject('environ.md'))
  // Nobody writes into this pipe, so an open that waits for a writer would never return.
  execFileSync('mkfifo', [inProject('INVARIANTS.md')])
  // The person may reach the project by a link.
  const inside = path.join(root, 'link')
  symlinkSync('project', inside)

  const read = async (name: string, most?: number) => {
    const limits = { inside, ...(most && { most }) }
    const text = (await readFoundFile(path.join(inside, name), limits))?.toString()
    expect(readFoundFileSync(path.join(inside, name), limits)?.toString()).toBe(text)
    return text
  }
  expect(await read('docs/rules.md')).toBe('Use metres.')
  expect(await read('AGENTS.md')).toBe('Use metres.')
  // The text has 11 bytes. A file over the limit gives nothing, not its first 5 bytes.
  expect(await read('AGENTS.md', 5)).toBe(undefined)
  for (const name of ['key.md', '.library/id', 'environ.md', 'INVARIANTS.md', 'large.md', 'docs', 'none']) {
    expect(await read(name), name).toBe(undefined)
  }
})
