import { lstat } from 'node:fs/promises'
import { dirname, extname } from 'node:path'

/** Programs write many files at once, people one by one. */
const aloneMs = 1000

/**
 * The files that wait for the second press, so that those come first which a person has most likely written: files written
 * alone, then those of whose folder and ending there are fewest.
 */
export async function orderUnclear(paths: readonly string[]): Promise<readonly string[]> {
  const times = await Promise.all(
    paths.map((path) =>
      lstat(path).then(
        ({ mtimeMs }) => mtimeMs,
        () => undefined,
      ),
    ),
  )
  const inTime = times.filter((time) => time !== undefined).toSorted((a, b) => a - b)
  const isNear = (one = -Infinity, next = Infinity) => next - one < aloneMs
  const alone = new Set<number | undefined>(
    inTime.filter((time, index) => !isNear(inTime[index - 1], time) && !isNear(time, inTime[index + 1])),
  )
  const kindOf = (path: string) => dirname(path) + extname(path)
  const kinds = Map.groupBy(paths, kindOf)
  return paths
    .map((path, index) => ({ path, isAlone: alone.has(times[index]), alike: kinds.get(kindOf(path))!.length }))
    .toSorted((a, b) => Number(b.isAlone) - Number(a.isAlone) || a.alike - b.alike)
    .map(({ path }) => path)
}
