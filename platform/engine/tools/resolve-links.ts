import { readdir, realpath } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'

/**
 * Where an absolute path really leads, behind all symbolic links. One that doesn't exist yet leads to where its folder
 * leads. A Mac writes "ä" as two characters: what looks the same is the same file.
 */
export async function resolveLinks(path: string): Promise<string> {
  const parent = dirname(path)
  return realpath(path).catch(async () => {
    if (parent === path) return path
    const folder = await resolveLinks(parent)
    const found = join(folder, await entryLike(basename(path), folder))
    // It may be a link itself.
    return found === path ? path : resolveLinks(found)
  })
}

async function entryLike(name: string, folder: string): Promise<string> {
  const look = name.normalize('NFC')
  if (look === name.normalize('NFD')) return name
  const entries = await readdir(folder).catch((): string[] => [])
  return entries.includes(name) ? name : (entries.find((entry) => entry.normalize('NFC') === look) ?? name)
}

/** A path with `/` between its names, also on Windows. Whoever compares paths as text or searches in them needs it so. */
export const slashed = (path: string) => (sep === '/' ? path : path.replaceAll(sep, '/'))

/**
 * On Linux, names that come out of old archives often aren't UTF-8. Node reads a sign in them that stands for any, and can't
 * open the file: nobody can keep what it holds. But its folder tells whether it is still there.
 */
export const hasUnreadableName = (path: string): boolean => path.includes('\uFFFD')
