/** The token without spaces around it. Throws when it can't be one. */
export function normalizeHfToken(text: string): string {
  const token = text.trim()
  if (!token) throw new Error('Hugging Face token cannot be empty.')
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these would end the header that the token travels in
  if (/[\x00-\x20\x7f"']/.test(token)) {
    throw new Error('Hugging Face token contains invalid whitespace, quotes, or control characters.')
  }
  return token
}
