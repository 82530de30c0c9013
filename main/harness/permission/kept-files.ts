import { constants } from 'node:fs'
import { access, lstat } from 'node:fs/promises'
import path from 'node:path'
import type { KeptFiles } from '#platform/engine/index.ts'
import type { JudgedEffect } from '../../exec/effects/judged-effect.ts'
import { isPattern } from '../../exec/effects/key-places.ts'
import type { Places } from '../../exec/effects/places.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import { entriesBelow, filesBehind, madeAnew } from './losses.ts'

/** Of a command. */
const [mostFiles, mostBytes] = [500, 10 * 1024 * 1024]

interface ChosenFiles extends KeptFiles {
  /** The effects whose files "Undo" won't bring back. */
  readonly unkept: readonly JudgedEffect[]
}

/** The files that a command names and changes, as far as "Undo" can bring them back. */
export async function filesToKeep(effects: readonly JudgedEffect[], cwd: string, places: Places): Promise<ChosenFiles> {
  const kept = new Map<string, number>()
  const unkept: JudgedEffect[] = []
  const others: string[] = []
  const alike = Map.groupBy(effects, ({ endangers, touches }) => JSON.stringify([endangers, touches]))
  // What would be lost comes first.
  for (const group of [...alike.values()].toSorted(([one], [other]) => countLost(other) - countLost(one))) {
    const files = await filesOf(group, { cwd, places })
    // All of them or none: what is moved onto another file may be the only copy.
    const isKept = files !== undefined && !(countLost(group[0]) > 0 && files.some(isLarge)) && hasRoom(kept, files)
    if (!isKept) {
      unkept.push(...group)
      others.push(...(files?.map((file) => file.path) ?? group[0]?.touches?.filter((name) => !isPattern(name)) ?? []))
    }
    for (const file of files ?? []) if (isKept || isLarge(file)) kept.set(file.path, isLarge(file) ? 0 : file.size)
  }
  const unkeptPaths = others.filter((file) => !kept.has(file))
  const isUntold = effects.some(({ effect }) => effect === 'loses' || effect === 'unclear')
  return { paths: [...kept.keys()], isWhole: unkept.length === 0 && !isUntold, unkept, unkeptPaths }
}

const countLost = (judged?: JudgedEffect) => judged?.endangers?.length ?? 0

interface FoundFile {
  readonly path: string
  readonly size: number
}

/** The engine doesn't keep such a file either, but tells that it was changed. */
const isLarge = ({ size }: FoundFile) => size > mostBytes

function hasRoom(kept: ReadonlyMap<string, number>, files: readonly FoundFile[]): boolean {
  const more = files.filter((file) => !kept.has(file.path) && !isLarge(file))
  const bytes = [...kept.values(), ...more.map(({ size }) => size)].reduce((sum, size) => sum + size, 0)
  return kept.size + more.length <= mostFiles && bytes <= mostBytes
}

interface Workplace {
  readonly cwd: string
  readonly places: Places
}

/** All files that effects with the same names touch. Nothing when one of them can't be kept. */
async function filesOf(alike: readonly JudgedEffect[], workplace: Workplace): Promise<FoundFile[] | undefined> {
  const names = alike[0]?.touches ?? []
  const isSweeping = alike.some((judged) => judged.isSweeping)
  // Some names only the shell knows, and keys stay where they are.
  if (countLost(alike[0]) > names.length || alike.some(({ effect }) => effect === 'private')) return
  const files: string[] = []
  for (const name of names) {
    // Git keeps its own, and a lock that came back would be in its way.
    if (name.includes('/.git/')) continue
    const found = isPattern(name) ? await filesBehind(name, workplace.places) : [name]
    if (!found) return
    for (const file of found)
      for await (const each of filesAt(file, isSweeping || !isPattern(name), workplace))
        if (files.push(each) > mostFiles) return
  }
  const sizes = await Promise.all(files.map(sizeOf))
  return sizes.includes(undefined) ? undefined : files.map((path, index) => ({ path, size: sizes[index]! }))
}

/** The file, or those in the folder but for what programs make anew. */
async function* filesAt(file: string, takesFolders: boolean, { cwd }: Workplace): AsyncGenerator<string> {
  const entry = await lstat(file).catch(() => undefined)
  if (!entry?.isDirectory()) return yield file
  if (!takesFolders || madeAnew.test(isInside(cwd, file) ? path.relative(cwd, file) : path.basename(file))) return
  for await (const entry of entriesBelow(file)) {
    // By its ending: a text may well be called `log`.
    const isWanted = entry.isDirectory() ? entry.name === '.git' : !madeAnew.test(`*${path.extname(entry.name)}`)
    if (isWanted) yield path.join(entry.parentPath, entry.name)
  }
}

/** Nothing for what can't be kept: links, pipes, closed files and whole repositories. */
async function sizeOf(file: string): Promise<number | undefined> {
  try {
    const entry = await lstat(file)
    if (!entry.isFile()) return
    await access(file, constants.R_OK)
    // A database that is at work: without what lies beside it, it would come back broken.
    const isInPieces = await Promise.all(['-wal', '-journal'].map((end) => isThere(file + end)))
    return isInPieces.includes(true) ? undefined : entry.size
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? 0 : undefined
  }
}

const isThere = (file: string) =>
  access(file).then(
    () => true,
    () => false,
  )
