import { withoutReversal } from './hidden-characters.ts'

/** The last part of a path, whichever system wrote it. */
export const fileNameOf = (path: string): string => partsOf(path).findLast((part) => part !== '') ?? ''

/** Files that share a name get as much of their folder in front of it as tells them apart. */
export function namesApart(paths: readonly string[]): readonly string[] {
  const ends = paths.map(endsOf)
  const uses = Map.groupBy(ends.flat(), (end) => end.toLowerCase())
  return ends.map((ofPath) => ofPath.find((end) => uses.get(end.toLowerCase())?.length === 1) ?? ofPath.at(-1)!)
}

/** "c.ts", "b/c.ts" and "a/b/c.ts" for "a/b/c.ts". */
function endsOf(path: string): string[] {
  const parts = partsOf(path)
  return parts.map((_, index) => parts.slice(-1 - index).join('/'))
}

const partsOf = (path: string) => withoutReversal(path).trim().split(/[/\\]/)
