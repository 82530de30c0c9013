/** One line of a `.gitignore`. */
interface IgnoreRule {
  readonly negates: boolean
  readonly onlyFolders: boolean
  /** Matches an entry by its name alone. */
  readonly name?: string
  /** For paths seen from the rule's folder. */
  readonly pattern: RegExp
}

/** The rules of one file, in its order. They hold in its folder and below it. */
export interface IgnoreLayer {
  readonly base: string
  readonly rules: readonly IgnoreRule[]
}

export function parseGitignore(text: string, base: string): IgnoreLayer {
  return { base, rules: text.split(/\r?\n/).flatMap(parseRule) }
}

function parseRule(line: string): IgnoreRule[] {
  const trimmed = line.trimEnd()
  let rest = trimmed.endsWith('\\') ? line.slice(0, trimmed.length + 1) : trimmed
  if (!rest || rest.startsWith('#')) return []
  const negates = rest.startsWith('!')
  rest = negates ? rest.slice(1) : rest.replace(/^\\(?=[#!])/, '')
  const onlyFolders = rest.endsWith('/')
  rest = rest.replace(/(?<!\/)\/+$/, '')
  const isAnchored = rest.startsWith('/')
  if (isAnchored) rest = rest.slice(1)
  if (!rest) return []
  const isName = !isAnchored && !/[/*?[\]\\]/.test(rest)
  const pattern = new RegExp(`^${globToRegexSource(isAnchored || rest.includes('/') ? rest : `**/${rest}`)}`, 's')
  return [{ negates, onlyFolders, pattern, ...(isName && { name: rest }) }]
}

const acrossFolders: Readonly<Record<string, string>> = { '**/': '(?:.*?/)??', '**': '.*?' }

/**
 * For a path or its beginning up to a "/". Knows all signs of git but the brackets, which stand for themselves.
 *
 * What follows a wildcard is taken where it first occurs, without ever going back: with many of them an expression may
 * otherwise need longer than the world lasts. So the wildcards within a folder's name are tried for each place that one
 * across folders leads to.
 */
export function globToRegexSource(glob: string): string {
  let groups = 0
  const once = (source: string) => {
    const name = `g${groups++}`
    return `(?=(?<${name}>${source}))\\k<${name}>`
  }
  /** Between wildcards across folders; each has the texts between its own. */
  const parts = [{ wildcard: '', texts: [''] }]
  for (const [sign] of glob.matchAll(/(?<=^|\/)\*\*\/|\*\*|\*|\?|\\?./gsu)) {
    const { texts } = parts.at(-1)!
    const wildcard = acrossFolders[sign]
    if (wildcard) parts.push({ wildcard, texts: [''] })
    else if (sign === '*') texts.push('')
    else texts.push(texts.pop() + (sign === '?' ? '[^/]' : RegExp.escape(sign.replace(/^\\(?=.)/su, ''))))
  }
  parts.at(-1)!.texts.push(`${parts.at(-1)!.texts.pop()}(?:/|$)`)
  return parts
    .map(({ texts: [start = '', ...others], wildcard }) => {
      const source = wildcard + start + others.map((text) => once(`[^/]*?${text}`)).join('')
      return wildcard ? once(source) : source
    })
    .join('')
}

/** The last rule that fits decides, those of deeper folders after the others. */
export function isIgnoredByPatterns(
  path: string,
  name: string,
  isFolder: boolean,
  layers: readonly IgnoreLayer[],
): boolean {
  let isIgnored = false
  for (const { base, rules } of layers) {
    if (base && !path.startsWith(`${base}/`)) continue
    const relative = base ? path.slice(base.length + 1) : path
    for (const rule of rules) if (fits(rule, relative, name, isFolder)) isIgnored = !rule.negates
  }
  return isIgnored
}

function fits({ name: only, onlyFolders, pattern }: IgnoreRule, path: string, name: string, isFolder: boolean) {
  if (onlyFolders && !isFolder) {
    const folder = path.slice(0, Math.max(path.lastIndexOf('/'), 0))
    return folder !== '' && pattern.test(folder)
  }
  return only === undefined ? pattern.test(path) : name === only
}
