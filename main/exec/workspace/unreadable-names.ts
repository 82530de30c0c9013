import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { hasUnreadableName } from '#platform/engine/tools/resolve-links.ts'

/** Gives each file a name of its own: two that can't be read may look the same. */
export function distinctNames(): (file: string) => string {
  const counts = new Map<string, number>()
  return (file) => {
    if (!hasUnreadableName(file)) return file
    const count = (counts.get(file) ?? 0) + 1
    counts.set(file, count)
    return count === 1 ? file : `${file} (${count})`
  }
}

/** Files that nobody can open, and that their folders no longer list. */
export async function goneUnreadable(files: Iterable<string>): Promise<readonly string[]> {
  const unreadable = [...files].filter(hasUnreadableName)
  const nameOf = distinctNames()
  const folders = [...new Set(unreadable.map((file) => path.posix.dirname(file)))]
  const lists = folders.map(async (folder) =>
    (await readdir(folder).catch(() => [])).map((name) => nameOf(`${folder}/${name}`)),
  )
  const listed = new Set((await Promise.all(lists)).flat())
  return unreadable.filter((file) => !listed.has(file))
}
