/** Shortens a name and leaves its end, with the extension, in sight. */
export function truncateMiddle(text: string, longest: number): string {
  if (text.length <= longest) return text
  const extension = /[^/\\]+(\.[^./\\]+)$/.exec(text)?.[1] ?? ''
  const tail = Math.max(4, Math.min(extension.length + 4, Math.floor(longest / 2) - 1))
  const head = Math.max(4, longest - tail - 1)
  return `${text.slice(0, head)}…${text.slice(-tail)}`
}
