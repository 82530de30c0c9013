import path from 'node:path'
import { resolveLinks } from '#platform/engine/tools/resolve-links.ts'

/** Where a path really leads, as the engine's tools find it. One that doesn't exist yet leads to where its folder leads. */
export const realPathOf = (file: string): Promise<string> => resolveLinks(path.resolve(file))

/** Compares absolute paths as they are written. A folder lies inside itself. */
export function isInside(folder: string, file: string): boolean {
  const way = path.relative(folder, file)
  return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
}
