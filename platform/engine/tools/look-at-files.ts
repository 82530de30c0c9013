import { lstatSync, type Stats } from 'node:fs'
import { lstat } from 'node:fs/promises'

/** Node has but a few threads for files, and others need these, too. */
const askedAtOnce = 64
/** How long others wait meanwhile. */
const sliceMs = 5
/** A drive that takes longer for one file is better asked for many at once. */
const quickMs = 0.2

/**
 * Tells what stands at each of many paths, if anything does. By way of Node's threads a look takes eight times as long, so a
 * drive is asked directly as long as it answers at once.
 */
export async function* lookAtFiles<File extends { readonly path: string }>(
  files: readonly File[],
): AsyncGenerator<readonly [File, Stats | undefined]> {
  for (let next = 0; next < files.length; ) {
    // Should the drive have fallen silent, only those wait who look there.
    const asked = files.slice(next, next + askedAtOnce)
    const found = await Promise.all(asked.map(({ path }) => lstat(path).catch(() => undefined)))
    for (const [index, file] of asked.entries()) yield [file, found[index]]
    next += asked.length

    const end = performance.now() + sliceMs
    for (let isQuick = true; isQuick && next < files.length && performance.now() < end; next++) {
      const file = files[next]!
      const begun = performance.now()
      const stats = lookNow(file.path)
      isQuick = performance.now() - begun < quickMs
      yield [file, stats]
    }
  }
}

/** The same for one, if the drive has just answered. */
export function lookNow(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}
