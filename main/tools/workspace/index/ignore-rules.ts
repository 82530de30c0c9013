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
  const start = isAnchored || rest.includes('/') ? '^' : '^(?:.*/)?'
  const pattern = new RegExp(`${start}${globToRegexSource(rest)}(?:/|$)`, 's')
  return [{ negates, onlyFolders, pattern, ...(isName && { name: rest }) }]
}

const wildcards: Readonly<Record<string, string>> = { '**/': '(?:.*/)?', '**': '.*', '*': '[^/]*', '?': '[^/]' }

/** Of git's signs all but the brackets, which stand for themselves. */
export const globToRegexSource = (glob: string): string =>
  glob.replace(/\*\*\/|\*\*|\*|\?|\\?./gsu, (part) => wildcards[part] ?? RegExp.escape(part.replace(/^\\(?=.)/su, '')))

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
