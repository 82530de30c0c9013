import { readdir, realpath } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { plain } from './apply-edit.ts'

/**
 * Where an absolute path really leads, behind all symbolic links. One that doesn't exist yet leads to where its folder
 * leads. A Mac writes "ä" as two characters, and a narrow blank before "PM": what looks the same is the same file.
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

/** Letters that may be written in two ways, and signs of which a keyboard has only the plain one. */
const hasOtherSpelling = /[ "'-]|[^\0-\x7F]/

/** The only entry that looks like the name, if there is none of that very name. */
async function entryLike(name: string, folder: string): Promise<string> {
  if (!hasOtherSpelling.test(name)) return name
  const entries = await readdir(folder).catch((): string[] => [])
  if (entries.includes(name)) return name
  const composed = name.normalize('NFC')
  const look = plain(composed)
  const alike = entries
    .map((entry) => ({ entry, composed: entry.normalize('NFC') }))
    // Most others are told by their length alone.
    .filter((other) => other.composed.length === look.length && plain(other.composed) === look)
  const same = alike.find((other) => other.composed === composed) ?? (alike.length === 1 ? alike[0] : undefined)
  return same?.entry ?? name
}

/** A path with `/` between its names, also on Windows. Whoever compares paths as text or searches in them needs it so. */
export const slashed = (path: string) => (sep === '/' ? path : path.replaceAll(sep, '/'))

/**
 * On Linux, names that come out of old archives often aren't UTF-8. Node reads a sign in them that stands for any, and can't
 * open the file: nobody can keep what it holds. But its folder tells whether it is still there.
 */
export const hasUnreadableName = (path: string): boolean => path.includes('\uFFFD')
