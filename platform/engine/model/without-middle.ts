/** The two ends of a text that is longer than `length` characters, with a word about what is missing between them. */
export function withoutMiddle(text: string, length: number): string {
  if (text.length <= length) return text
  const half = Math.floor(length / 2)
  const middle = text.slice(half, -half)
  // A tool that has shortened its result says there where the whole is.
  const places = middle.match(/^\[full output saved to .+\]$/m) ?? []
  const note = `[${middle.length} characters are left out: this was too long for the model. Look at it in parts.]`
  return [text.slice(0, half), note, ...places, text.slice(-half)].join('\n').toWellFormed()
}
