import path from 'node:path'
import { resolveLinks } from '#platform/engine/tools/resolve-links.ts'

/** Where a path really leads, as the engine's tools find it. One that doesn't exist yet leads to where its folder leads. */
export const realPathOf = (file: string): Promise<string> => resolveLinks(path.resolve(file))

/** A path that has to be worked out before it can be compared. */
const unresolved = /^(?!\/)|\/(?:\.\.?)?(?:\/|$)/

/** Compares absolute paths as they are written. A folder lies inside itself. */
export function isInside(folder: string, file: string): boolean {
  // A command may name thousands of files, and each is compared with many folders.
  if (!unresolved.test(folder) && !unresolved.test(file)) return file === folder || file.startsWith(`${folder}/`)
  const way = path.relative(folder, file)
  return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
}
