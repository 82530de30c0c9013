import type { Dirent } from 'node:fs'
import { opendir } from 'node:fs/promises'
import path from 'node:path'
import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { isHistory } from './joined-files.ts'
import { caches, madeAnew } from './made-anew.ts'

/** All that lies in a folder and in those within, but not in histories, in such as programs make anew and in further ones. */
export async function* entriesBelow(
  folder: string,
  isLeftOut = (_folder: string): boolean => false,
): AsyncGenerator<Dirent> {
  const inner: string[] = []
  try {
    for await (const entry of await opendir(folder, { bufferSize: 500 })) {
      const place = path.join(folder, entry.name)
      const isLookedInto = entry.isDirectory() && !madeAnew.test(entry.name) && !isHistory(entry.name)
      if (isLookedInto && !isLeftOut(place)) inner.push(place)
      yield entry
    }
  } catch {
    // What nobody may look into, no command empties. Folders of processes go while they are read.
  }
  for (const each of inner) yield* entriesBelow(each, isLeftOut)
}

/** In a folder that programs make anew. With more in it, it is hardly a person's own. */
export const mostMadeAnew = 50

/** Also what lies in small folders of such names: `.github`, `logs` and `build` may hold a person's own files. */
export async function* ownEntriesBelow(folder: string): AsyncGenerator<Dirent> {
  for await (const entry of entriesBelow(folder)) {
    yield entry
    const place = path.join(entry.parentPath, entry.name)
    if (!entry.isDirectory() || !madeAnew.test(entry.name) || caches.test(slashed(place))) continue
    const within: Dirent[] = []
    for await (const each of ownEntriesBelow(place)) {
      if (within.push(each) > mostMadeAnew) break
    }
    if (within.length <= mostMadeAnew) yield* within
  }
}
