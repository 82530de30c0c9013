import { stat } from 'node:fs/promises'
import path from 'node:path'
import { resolveLinks } from '#platform/engine/index.ts'

/** Where a file that was named in a folder really lies; undefined when that is outside, or when it is no file. */
export async function fileInside(folder: string, named: string): Promise<string | undefined> {
  try {
    const [root, file] = await Promise.all([resolveLinks(folder), resolveLinks(path.resolve(folder, named))])
    const way = path.relative(root, file)
    const isOutside = way === '..' || way.startsWith(`..${path.sep}`) || path.isAbsolute(way)
    return !isOutside && (await stat(file)).isFile() ? file : undefined
  } catch {
    return // there is no such file
  }
}
