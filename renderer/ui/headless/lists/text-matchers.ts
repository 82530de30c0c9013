/** Tests that a filter field makes of an entry's text: case, accents and punctuation don't count. */
export interface TextMatchers {
  readonly contains: TextMatcher
  readonly startsWith: TextMatcher
  readonly endsWith: TextMatcher
}
type TextMatcher = (text: string, query: string) => boolean

const known = new Map<string, TextMatchers>()

export function textMatchers(locale?: string, options?: Intl.CollatorOptions): TextMatchers {
  const key = JSON.stringify([locale, options])
  const matchers = known.get(key) ?? createMatchers(locale, options)
  known.set(key, matchers)
  return matchers
}

/** The places where a query of some length may begin in a text. */
type Places = (textLength: number, queryLength: number) => ReadonlyArray<number>

const anywhere: Places = (text, query) => Array.from({ length: Math.max(0, text - query + 1) }, (_, at) => at)
const atStart: Places = () => [0]
const atEnd: Places = (text, query) => (text >= query ? [text - query] : [])

function createMatchers(locale?: string, options?: Intl.CollatorOptions): TextMatchers {
  const collator = new Intl.Collator(locale, {
    usage: 'search',
    sensitivity: 'base',
    ignorePunctuation: true,
    ...options,
  })
  const isSame = (a: string, b: string) => collator.compare(a, b) === 0
  const weights = new Map<string, boolean>()
  /** Whether the collator sees anything in a character: it may pass over punctuation. */
  const counts = (cluster: string) => {
    const counted = weights.get(cluster) ?? !isSame(cluster, '')
    weights.set(cluster, counted)
    return counted
  }
  const matcher =
    (places: Places): TextMatcher =>
    (text, query) => {
      const [inText, sought] = [text.normalize('NFC'), query.normalize('NFC')]
      if (sought === '') return true
      const hasPart = (at: number) => isSame(inText.slice(at, at + sought.length), sought)
      if (!/\p{M}/u.test(inText) && places(inText.length, sought.length).some(hasPart)) return true
      if (!/[^a-z0-9]/i.test(inText + sought)) return false

      const [clusters, soughtClusters] = [clustersOf(inText).filter(counts), clustersOf(sought).filter(counts)]
      const whole = soughtClusters.join('')
      const hasClusters = (at: number) => isSame(clusters.slice(at, at + soughtClusters.length).join(''), whole)
      return soughtClusters.length > 0 && places(clusters.length, soughtClusters.length).some(hasClusters)
    }
  return { contains: matcher(anywhere), startsWith: matcher(atStart), endsWith: matcher(atEnd) }
}

/** Characters with the marks that belong to them. */
const clustersOf = (text: string): ReadonlyArray<string> => text.match(/\P{M}\p{M}*|\p{M}+/gu) ?? []
