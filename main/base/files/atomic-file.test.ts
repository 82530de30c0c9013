/*
 * Puts the waiting and the synchronous writer through the same checks, in a temporary folder that
 * is removed at the end.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { writeFileAtomic, writeFileAtomicSync } from './atomic-file.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-atomic-'))
afterAll(() => rmSync(folder, { recursive: true }))

test.for([
  ['waiting', writeFileAtomic],
  ['at once', writeFileAtomicSync],
] as const)('%s: replaces a file as a whole, or leaves everything as it was', async ([name, write]) => {
  // Neither folder above the file exists yet, so the first write has to make them.
  const file = path.join(folder, name, 'new', 'state.json')
  await write(file, 'old')
  await write(file, 'new')
  expect(readFileSync(file, 'utf8')).toBe('new')
  expect(statSync(file).mode & 0o777).toBe(0o600)

  const occupied = path.join(folder, name, 'occupied')
  // A file can't be renamed onto a folder, so the write fails when its temporary file already
  // exists.
  mkdirSync(path.join(occupied, 'full'), { recursive: true })
  await expect(async () => write(occupied, 'text')).rejects.toThrow()
  // The temporary file would show up here if it weren't removed.
  expect(readdirSync(path.join(folder, name)).sort()).toEqual(['new', 'occupied'])
})
