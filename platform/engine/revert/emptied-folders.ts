import type { Stats } from 'node:fs'
import { rmdir } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { timeOf } from '../ids.ts'
import type { FileChange } from '../store/file-changes.ts'
import { lookAtFiles } from '../tools/look-at-files.ts'
import { type ChangedFile, filesOf } from './changed-files.ts'
import { tickMs } from './unclear-files.ts'

const anybodyReads = 0o444

/**
 * Folders below `root` that were made since these turns began go with the last file in them. Where files have come back to a
 * folder that had to be made anew, one with their names was renamed, and goes as well: else the next `mv src source` would end
 * in it. Any other was there, and stays for whoever writes there; but an empty one that got all files of a deleted folder can't be
 * told from a renamed one.
 */
export async function removeEmptied(root: string, messageID: string, changes: readonly FileChange[]): Promise<void> {
  const { former = [], made = [] } = Object.groupBy(filesOf(changes), ({ changes }) =>
    changes[0]!.before === undefined ? 'made' : 'former',
  )
  const [formerPlaces, madePlaces] = [placesBelow(root, former), placesBelow(root, made)]
  const folders = await foldersAt(root, new Set([...formerPlaces, ...madePlaces].map((place) => dirname(place))))
  const begun = timeOf(messageID) - tickMs
  const isNew = (folder: string) => folder !== root && (folders.get(folder)?.birthtimeMs ?? 0) >= begun
  const back = new Set([...formerPlaces].flatMap((place) => (isNew(dirname(place)) ? basename(place) : [])))
  const renamed = new Set([...madePlaces].flatMap((place) => (back.has(basename(place)) ? dirname(place) : [])))
  for (const [folder, { mode }] of [...folders].toReversed()) {
    if (folder === root || !(isNew(folder) || renamed.has(folder))) continue
    // Made anew by "Put back", it would be open to others.
    if (folders.get(dirname(folder))!.mode & ~mode & anybodyReads) continue
    // Fails where it holds anything.
    await rmdir(folder).catch(() => {})
  }
}

/** The files, and all folders in which they lie. */
function placesBelow(root: string, files: readonly ChangedFile[]): ReadonlySet<string> {
  const places = new Set<string>()
  for (const { path } of files) {
    for (let place = path; place.startsWith(`${root}/`) && !places.has(place); place = dirname(place)) places.add(place)
  }
  return places
}

/** Those that are there and behind no link, each before what lies in it. */
async function foldersAt(root: string, places: ReadonlySet<string>): Promise<ReadonlyMap<string, Stats>> {
  const folders = new Map<string, Stats>()
  const sorted = [...places].toSorted((a, b) => a.length - b.length).map((path) => ({ path }))
  for await (const [{ path }, stats] of lookAtFiles(sorted)) {
    if (stats?.isDirectory() && (path === root || folders.has(dirname(path)))) folders.set(path, stats)
  }
  return folders
}
