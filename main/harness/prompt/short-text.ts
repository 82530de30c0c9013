/** The beginning of a text that takes at most so many bytes. No character is cut in two. */
export function cutUtf8Prefix(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text)
  if (bytes.length <= maxBytes) return text
  let end = Math.max(0, maxBytes)
  while (end > 0 && (bytes[end]! & 0xc0) === 0x80) end--
  return bytes.toString('utf8', 0, end)
}

/** The whole text if it fits, else its beginning with three dots. */
export function shortened(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text
  return `${cutUtf8Prefix(text, maxBytes - 3).trimEnd()}...`
}
