import { renameSync, rmSync } from 'node:fs'
import { format, parse } from 'node:path'
import { restoreFile } from '../tools/text-file.ts'
import { findNow, isFile } from './found-file.ts'

/** What a file has held, and with what rights. */
interface Former {
  readonly data: Uint8Array
  readonly mode: number
}

/** Writes what a file held as "notes (before).md", unless it lies there already. */
export function putBefore(path: string, { data, mode }: Former): void {
  for (const place of placesBeside(path, 'before')) {
    const found = findNow(place)
    if (isFile(found) && isSame(found.data, data)) return
    if (found !== undefined) continue
    restoreFile(place, data, mode)
    return
  }
}

/** Takes it away again. */
export function removeBefore(path: string, data: Uint8Array): void {
  for (const place of placesBeside(path, 'before')) {
    const found = findNow(place)
    const isOurs = isFile(found) && isSame(found.data, data)
    if (isOurs) rmSync(place)
    if (isOurs || found === undefined) return
  }
}

/** Makes room for what a file held, and gives the way back: the large one in its place becomes "notes (after).md". */
export function moveAside(path: string): () => void {
  for (const place of placesBeside(path, 'after')) {
    if (findNow(place) !== undefined) continue
    renameSync(path, place)
    return () => renameSync(place, path)
  }
  throw new Error('There is always another name.')
}

/** Brings the large file back. Tells whether it is there. */
export function moveBack(path: string): boolean {
  let last: string | undefined
  for (const place of placesBeside(path, 'after')) {
    const found = findNow(place)
    if (found === 'too large') last = place
    if (found === undefined) break
  }
  if (last) renameSync(last, path)
  return last !== undefined
}

function* placesBeside(path: string, word: string): Generator<string> {
  const { dir, ext, name } = parse(path)
  for (let number = 1; ; number++) {
    yield format({ dir, ext, name: `${name} (${number === 1 ? word : `${word} ${number}`})` })
  }
}

const isSame = (one: Uint8Array, other: Uint8Array) => Buffer.compare(one, other) === 0
