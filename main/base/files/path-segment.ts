const longestSegment = 128

/** An id as the name of one file or folder. It can't lead out of its parent; `fallback` stands for an empty id. */
export function safePathSegment(id: string, fallback: string): string {
  const name = id
    .trim()
    .replace(/[^A-Za-z0-9._-]/g, '_')
    .slice(0, longestSegment)
  if (/^\.+$/.test(name)) return '_'
  return name || fallback
}
