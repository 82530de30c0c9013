import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FileContent } from '../contract/plugin.ts'
import { hashOfFound, isFile, largestFile, lookAround, sizeOfFound } from './found-file.ts'

/** In bytes. Of what the files hold beyond it, only the hashes are remembered. */
const mostBytes = 3 * largestFile

/** What the files that a command names held when it had run so long that others may have written there, too. */
export type EarlyLook = ReadonlyMap<string, { readonly hash: string | undefined; readonly content?: FileContent }>

export async function lookEarly(paths: readonly string[]): Promise<EarlyLook> {
  const look = lookAround()
  const seen = new Map<string, { hash: string | undefined; content?: FileContent }>()
  let bytes = 0
  for (const path of paths) {
    const now = await look(path)
    bytes += sizeOfFound(now)
    seen.set(path, { hash: hashOfFound(now), ...(isFile(now) && bytes <= mostBytes && { content: now }) })
    await nextTurn()
  }
  return seen
}
