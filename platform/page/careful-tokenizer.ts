import { Tokenizer, type Tokens } from 'marked'
import { eastAsian } from './east-asian.ts'

/** Takes stars and underscores that stand for themselves as such, as in `5*4*3`, where the format sees emphasis. */
export class CarefulTokenizer extends Tokenizer {
  override emStrong(source: string, masked: string, previous?: string): Tokens.Em | Tokens.Strong | undefined {
    const token = super.emStrong(source, masked, previous)
    if (!token) return undefined
    // Of two stars, the second is asked about by itself, so what counts is what stands around both.
    const { raw } = token
    const place = masked.length - source.length
    const [before = ''] = /[^*]?(?=\**$)/.exec(masked.slice(Math.max(0, place - LONGEST_MARK), place)) ?? []
    const [, after = ''] = /^\**([^*]?)/.exec(source.slice(raw.length, raw.length + LONGEST_MARK)) ?? []
    const [marks = ''] = /^\*+/.exec(raw) ?? []
    const isSign = isStarAlone(before, marks, raw.charAt(marks.length)) || pairsOfSigns.test(before + raw + after)
    return isSign ? undefined : token
  }

  /** Ends a bare address where a text without blanks goes on. What follows a slash may be its own. */
  override url(source: string): Tokens.Link | undefined {
    const link = super.url(source)
    const end = link?.raw.search(behindAddress) ?? -1
    return end < 0 ? link : super.url(source.slice(0, end))
  }
}

const LONGEST_MARK = 8

const behindAddress = new RegExp(`(?=${eastAsian.source})(?:(?<=[a-z\\d])|[\\p{P}\\p{S}])`, 'iu')

/** Whether stars can't begin emphasis, by the characters beside them: `5*4`, `count(*)`, `"*"`, `src/*.ts`, `.*?`. */
export const isStarAlone = (before: string, stars: string, after: string): boolean =>
  /^(?:[\d)\]]\*[\d(]|.?\*+[)\]}]|(["'])\*+\1|[./]\*+[.,;:?!/|])/su.test(before + stars + after)

/** Scripts with capital letters have blanks between their words. In others, emphasis stands among letters. */
const letter = '\\p{Ll}\\p{Lu}\\d'

/** Each with the characters beside it. */
const pairsOfSigns = new RegExp(
  [
    `^[${letter})\\]]\\*(?!\\*).*[${letter})\\]]\\*[${letter}(]$`, // width*height*depth
    `^[${letter})\\]]\\*\\*(?![${letter}_.]+\\*\\*.$).*[${letter})\\]]\\*\\*[${letter}(]$`, // x**2 + y**2, not ge**kauf**t
    '^\\d\\*\\*\\d+\\*\\*\\d$',
    '^[^*]?\\*\\..*[,;|]\\*\\.$', // *.ts,*.js
    '(?:/\\*+/|\\(\\*+\\))$', // **/*.ts, src/**/*.js
    '^[^_]?__[a-z\\d]+(?:_[a-z\\d]+)*__[^_]?$', // __init__.py
  ].join('|'),
  'su',
)
