import { realpath } from 'node:fs/promises'
import path from 'node:path'

/** Where a path leads, behind all symbolic links. One that doesn't exist yet leads to where its folder leads. */
export async function realPathOf(file: string): Promise<string> {
  const absolute = path.resolve(file)
  const parent = path.dirname(absolute)
  return realpath(absolute).catch(async () =>
    parent === absolute ? absolute : path.join(await realPathOf(parent), path.basename(absolute)),
  )
}

/** Compares absolute paths as they are written. A folder lies inside itself. */
export function isInside(folder: string, file: string): boolean {
  const way = path.relative(folder, file)
  return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
}
