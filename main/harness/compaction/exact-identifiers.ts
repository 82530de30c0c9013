interface Limits {
  readonly maxChars?: number
  readonly maxCount?: number
  /** Those that are known already; found ones are added. */
  readonly seen?: Set<string>
}

/** In characters. To look through megabytes would hold up the windows. */
const longestText = 100_000

/**
 * Names in quotes, such as those in the arguments of a call, may be in any script. Elsewhere they can't be told from what
 * stands around them where people write no blanks.
 */
const words =
  /(?<=["'`])[\p{L}\p{M}\w./:=+-]+(?=["'`])|(?:(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}])[\p{L}\p{M}\w./:=+-])+/gu

/** What is lost for good when a text goes and only its meaning stays: names of files, hashes, numbers, settings. */
export function extractExactIdentifiers(
  text: string,
  { maxChars = 1800, maxCount = 40, seen = new Set() }: Limits = {},
): readonly string[] {
  const found: string[] = []
  let used = 0
  for (const [run] of text.slice(0, longestText).matchAll(words)) {
    if (found.length >= maxCount || used + 16 >= maxChars) break
    const token = run.replace(/^[.:-]+|(?<![.:/-])[.:/-]+$/g, '')
    if (!isExact(token) || seen.has(token)) continue
    seen.add(token)
    found.push(token)
    used += token.length + 2
  }
  return found
}

function isExact(token: string): boolean {
  if (token.length < 4 || token.length > 96) return false
  const isHash = /^(?=.*\d)(?=.*[a-f])[\da-f]{7,40}$/i.test(token)
  const isName = /\p{L}/u.test(token) && (token.includes('.') || (token.includes('/') && token.length > 4))
  const isSetting = /.=./.test(token)
  const isConstant = /\p{Lu}/u.test(token) && !/\p{Ll}/u.test(token) && /[_-]/.test(token) && token.length > 4
  const isTicket = /\p{Lu}/u.test(token) && /\d/.test(token) && /[_-]/.test(token)
  return isHash || isName || isSetting || isConstant || isTicket || /^\d+$/.test(token)
}
