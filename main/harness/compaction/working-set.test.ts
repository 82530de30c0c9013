/*
 * Runs `restoreWorkingSet` on a real temporary folder with a real git repository, because the
 * ranking depends on what git reports as changed and the contents come from disk. One set of files
 * covers ranking, filtering, token estimates, fencing and cutting; a second call with a tiny
 * `maxBytes` covers the size limit.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { TrackedFile } from '../core/harness-session.ts'
import { restoreWorkingSet } from './working-set.ts'

let folder = ''
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'vantrel-working-set-'))
})
afterEach(() => rm(folder, { recursive: true }))

const write = async (files: Readonly<Record<string, string>>) => {
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(folder, name)), { recursive: true })
    await writeFile(path.join(folder, name), text)
  }
}
/**
 * An untouched entry adds nothing to the ranking, so a test names only the fields that should move
 * a file up.
 */
const tracked = (relPath: string, touched: Partial<TrackedFile> = {}): TrackedFile => ({
  relPath,
  absPath: path.join(folder, relPath),
  edited: false,
  editCount: 0,
  recencySeq: 0,
  editedSeq: 0,
  existsAtLastTouch: true,
  diskHash: '',
  leftHash: '',
  ...touched,
})

test('the files in use come back as they are now, edited ones first', async () => {
  // Nothing is committed, so git counts all these files as changed. `read.ts` and `long.ts` still
  // come out as "active" because they were dirty at the start and not edited.
  execFileSync('git', ['init', '-q'], { cwd: folder })
  await write({
    'read.ts': 'read\n',
    'edited.md': '```\ncode\n```\n',
    'before.ts': 'changed before\n',
    'new.ts': 'from somebody else\n',
    'long.ts': 'a line of text\n'.repeat(1000),
    'picture.png': 'png',
    'bytes.dat': 'a\0b',
    'large.txt': 'x'.repeat(600 * 1024),
  })
  // `lstat` describes the link itself, which is no plain file, so its target has no place in the
  // section.
  await symlink('/etc/passwd', path.join(folder, 'link'))
  const initialDirtyPaths = new Set(['before.ts', 'long.ts', 'read.ts'])
  const trackedFiles = [tracked('read.ts'), tracked('long.ts', { recencySeq: 3 })]
  // This window gives 24,000 bytes of room and a budget of 7000 tokens, so each of five files may
  // take 1400. `long.ts` has 15,000 bytes, about 5000 tokens, and is held to that share.
  const request = { cwd: folder, contextWindowTokens: 32_768, initialDirtyPaths }

  const { restoredFiles, section } = await restoreWorkingSet({
    ...request,
    trackedFiles: [...trackedFiles, tracked('edited.md', { edited: true, editCount: 2 })],
  })
  expect(restoredFiles).toBe(4)
  // `before.ts` is absent because it was dirty at the start and isn't tracked. The picture drops
  // out by its name, `bytes.dat` by its NUL and `large.txt` by its size.
  expect(section.match(/## File: .*/g)).toEqual([
    '## File: edited.md [dirty, edited x2, ~5 tok]',
    '## File: new.ts [dirty, ~7 tok]',
    '## File: long.ts [active, ~1400 tok]',
    '## File: read.ts [active, ~2 tok]',
  ])
  expect(section).toContain('tok]\n````\n```\ncode\n```\n````\n')
  expect(section).toContain('a line of text\n... [truncated to per-file')

  const small = await restoreWorkingSet({ ...request, trackedFiles, maxBytes: 600 })
  expect(small.section.length).toBeLessThanOrEqual(600)
  expect(small.restoredFiles).toBeGreaterThan(0)
})
