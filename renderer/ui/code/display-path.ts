const LONGEST_SHOWN = 34

/** A path short enough for a heading: its first folder and its name, or as much of them as fits. */
export function compactDisplayPath(path: string, longest = LONGEST_SHOWN): string {
  const plain = path.replaceAll('\\', '/').trim()
  const folders = plain.split('/').filter(Boolean)
  const name = folders.pop()
  const first = folders[0]
  if (plain.length <= longest || !name || !first) return plain

  const withFirst = `${first}/…/${name}`
  if (folders.length > 1) return withFirst.length <= longest ? withFirst : `…/${name}`
  const room = longest - name.length - 2
  return room >= 3 ? `${first.slice(0, room)}…/${name}` : `…/${name}`
}
