interface Limits {
  readonly maxChars?: number
  readonly maxCount?: number
  /** Those that are known already; found ones are added. */
  readonly seen?: Set<string>
}

/** In characters. To look through megabytes would hold up the windows. */
const longestText = 100_000

/** What is lost for good when a text goes and only its meaning stays: names of files, hashes, numbers, settings. */
export function extractExactIdentifiers(
  text: string,
  { maxChars = 1800, maxCount = 40, seen = new Set() }: Limits = {},
): readonly string[] {
  const found: string[] = []
  let used = 0
  for (const [run] of text.slice(0, longestText).matchAll(/[\w./:=+-]+/g)) {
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
  const isName = /[a-z]/i.test(token) && (token.includes('.') || (token.includes('/') && token.length > 4))
  const isSetting = /.=./.test(token)
  const isConstant = /[A-Z]/.test(token) && !/[a-z]/.test(token) && /[_-]/.test(token) && token.length > 4
  const isTicket = /[A-Z]/.test(token) && /\d/.test(token) && /[_-]/.test(token)
  return isHash || isName || isSetting || isConstant || isTicket || /^\d+$/.test(token)
}
