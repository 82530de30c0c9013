import { renameSync } from 'node:fs'
import { format, parse } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { EngineDefinition } from '../contract/engine.ts'
import type { FileContent, FormerFile } from '../contract/plugin.ts'
import type { FileChange, FileChangeStore } from '../store/file-changes.ts'
import { restoreFile } from '../tools/text-file.ts'
import { type ChangedFile, filesOf } from './changed-files.ts'
import { findNow, hashOfFound, isBehindLink, isFile } from './found-file.ts'
import type { Source } from './put-file.ts'
import { asText } from './take-back.ts'

/** What only the host knows of files. */
type Host = Pick<EngineDefinition, 'committedFiles' | 'ignoreAlike'>

/**
 * Writes what these files have held as "notes (before).md", before the journal forgets it. Not what git still has, or what
 * stands in a file. Gives those for which there was no room, no right to write, or no folder of their own: a link may lead
 * anywhere.
 */
export async function putFormersBeside(
  store: FileChangeStore,
  changes: readonly FileChange[],
  isLeft: (path: string) => boolean,
  { committedFiles = async () => [], ignoreAlike = async () => {} }: Host,
): Promise<readonly string[]> {
  const formers = filesOf(changes).flatMap((file) => (isLeft(file.path) && formerOf(file)) || [])
  const committed = await committedFiles(formers.map(({ path }) => path))
  const inGit = new Map(committed.map(({ before, path }) => [path, before]))
  const failed: string[] = []
  for (const { before, mode, path } of formers) {
    await nextTurn()
    const data = store.content(before!)
    if (!data || isSame(inGit.get(path), data) || isThere(path, data)) continue
    if (changes.some((other) => isCopy(other, before!))) continue
    try {
      await putBefore(path, { data, mode: mode! }, ignoreAlike)
    } catch {
      failed.push(path)
    }
  }
  return failed
}

/** The first change that took away what the agent hadn't written itself, unless git is known to have that. */
function formerOf({ changes }: ChangedFile): FileChange | undefined {
  const isAgents = (held: string, last?: FileChange) => last?.after === held && last.whose !== 'unclear'
  const first = changes.find(({ before }, index) => before && !isAgents(before, changes[index - 1]))
  return first?.isCommitted ? undefined : first
}

const isSame = (held: FormerFile['before'], data: Uint8Array) =>
  typeof held === 'object' && Buffer.compare(held.data, data) === 0

function isThere(path: string, data: Uint8Array): boolean {
  const now = findNow(path)
  return isFile(now) && hasAllLines(now.data, data)
}

/** Such as a renamed file. */
const isCopy = ({ after, path }: FileChange, hash: string) => after === hash && hashOfFound(findNow(path)) === hash

/** In their order: a file that was only sorted isn't what it was. */
function hasAllLines(data: Uint8Array, former: Uint8Array): boolean {
  const wanted = asText(former).split('\n')
  let found = 0
  for (const line of asText(data).split('\n')) if (line === wanted[found]) found++
  return found === wanted.length
}

/** Unless it lies there already. */
async function putBefore(
  path: string,
  { data, mode }: FileContent,
  ignoreAlike: NonNullable<Host['ignoreAlike']>,
): Promise<void> {
  for (const place of placesBeside(path, 'before')) {
    const found = findNow(place)
    if (isFile(found) && Buffer.compare(found.data, data) === 0) return
    if (found !== undefined) continue
    if (isBehindLink(place)) throw new Error('Others own what is behind a link.')
    await ignoreAlike(path, place)
    // Somebody may have put something there meanwhile.
    if (findNow(place) !== undefined || isBehindLink(place)) continue
    restoreFile(place, data, mode)
    return
  }
}

/** Makes room for what a file held, and gives the way back: what stands in its place becomes "notes (after).md". */
export function moveAside(path: string): () => void {
  for (const place of placesBeside(path, 'after')) {
    if (findNow(place) !== undefined) continue
    renameSync(path, place)
    return () => renameSync(place, path)
  }
  throw new Error('There is always another name.')
}

/** Where what had this hash was moved aside. */
export function findAside(path: string, hash: string | undefined): Source | undefined {
  if (hash === undefined) return undefined
  for (const place of placesBeside(path, 'after')) {
    const found = findNow(place)
    if (found === undefined) return undefined
    if (hashOfFound(found) === hash) return { path: place, hash }
  }
  return undefined
}

function* placesBeside(path: string, word: string): Generator<string> {
  const { dir, ext, name } = parse(path)
  for (let number = 1; ; number++) {
    yield format({ dir, ext, name: `${name} (${number === 1 ? word : `${word} ${number}`})` })
  }
}
