import { dirname, extname } from 'node:path'
import { lookAtFiles } from '../tools/look-at-files.ts'

/** Programs write many files at once, people save one by one. */
const atOnceMs = 200
/** The clock by which a file system notes its times is so far behind. */
export const tickMs = 10

/**
 * Groups files that were written at once, each with the next. Without those that have rested since this moment. It goes by
 * the time that nobody can set: what is unpacked bears that of its original.
 */
export async function writtenAtOnce(paths: readonly string[], since = 0): Promise<readonly (readonly string[])[]> {
  const written: { readonly path: string; readonly at: number }[] = []
  for await (const [{ path }, stats] of lookAtFiles(paths.map((path) => ({ path })))) {
    if (stats && stats.ctimeMs > since - tickMs) written.push({ path, at: stats.ctimeMs })
  }
  const groups: string[][] = []
  let last = -Infinity
  for (const { at, path } of written.toSorted((one, next) => one.at - next.at)) {
    if (at - last > atOnceMs) groups.push([])
    groups.at(-1)!.push(path)
    last = at
  }
  return groups
}

/**
 * The files that wait for the second press, so that those come first which a person has most likely written: files written
 * alone, then those of whose folder and ending there are fewest.
 */
export async function orderUnclear(paths: readonly string[]): Promise<readonly string[]> {
  const alone = new Set((await writtenAtOnce(paths)).flatMap((group) => (group.length === 1 ? group : [])))
  const kindOf = (path: string) => dirname(path) + extname(path)
  const kinds = Map.groupBy(paths, kindOf)
  const alike = (path: string) => kinds.get(kindOf(path))!.length
  return paths.toSorted((a, b) => Number(alone.has(b)) - Number(alone.has(a)) || alike(a) - alike(b))
}
