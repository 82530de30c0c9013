import { Tokenizer, type Tokens } from 'marked'
import { addressIn } from './address-in.ts'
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
    const isSign = isStarAlone(before, marks, raw.slice(marks.length)) || pairsOfSigns.test(before + raw + after)
    return isSign ? undefined : token
  }

  /** How much of the source was left behind the last word: in `rows[i](a, b.c)`, which may be code, a bracket follows it. */
  #leftAfterWord = 0

  override inlineText(source: string): Tokens.Text | undefined {
    const token = super.inlineText(source)
    if (token && /[\w)\]]$/.test(token.raw)) this.#leftAfterWord = source.length - token.raw.length
    return token
  }

  /** Models link to each file by its name, though the format wants one with blanks in `<…>`. */
  override link(source: string): Tokens.Link | Tokens.Image | undefined {
    const link = super.link(source)
    if (link || source.length === this.#leftAfterWord) return link
    const [whole, label, file] = linkToFile.exec(source) ?? []
    const mended = whole && super.link(`${label}(<${file}>)`)
    return mended ? { ...mended, raw: whole } : undefined
  }

  /** The format would take a closing “ or an Arabic comma along. */
  override url(source: string): Tokens.Link | undefined {
    return super.url(startsAddress.test(source) ? addressIn(source) : source)
  }
}

const label = /!?\[(?:\\.|\[[^[\]]*\]|[^[\]\\])*\]/.source
/** With a colon, it would be an address of another kind. */
const fileName = /(?:[a-z]:(?=[/\\]))?(?:\([^()<>:\n]*\)|[^()<>:\n])*\.\d*[a-z]\w*/.source
const placeInFile = /(?:#[\w-]+|:\d+(?:[-:]\d+)*)?/.source
const linkToFile = new RegExp(`^(${label})\\((?=\\S)(${fileName}${placeInFile})\\)`, 'i')

const LONGEST_MARK = 8
const startsAddress = /^(?:https?:\/\/|www\.)/i

/** Whether stars can't begin emphasis, by what stands beside them: `5*4`, `count(*)`, `"*"`, `"*.ts"`, `src/*.ts`, `.*?`. */
export const isStarAlone = (before: string, stars: string, after: string): boolean =>
  /^(?:[\d)\]]\*[\d([]|.?\*+[)\]}]|(["'])\*+\1|[./]\*+[.,;:?!/|"'\\]|[^\s*]\*[./][\w*])/su.test(
    before + stars + after.slice(0, 2),
  )

/** Scripts with capital letters have blanks between their words. In others, emphasis stands among letters. */
const letter = '\\p{Ll}\\p{Lu}\\d'

/** Each with the characters beside it. */
const pairsOfSigns = new RegExp(
  [
    `^[${letter})\\]]\\*(?!\\*).*[${letter})\\]]\\*[${letter}([]$`, // width*height*depth
    `^[${letter})\\]]\\*\\*(?![${letter}_.]+\\*\\*.$).*[${letter})\\]]\\*\\*[${letter}(]$`, // x**2 + y**2, not ge**kauf**t
    '^\\d\\*\\*\\d+\\*\\*\\d$',
    `^[^*]?\\*(?:\\.\\w|/).*(?:(?:[\\p{P}\\p{S}]|${eastAsian.source})\\*[./]|(?<=/)\\*.?)$`, // *.ts,*.js, */*
    '(?:/\\*+/|\\(\\*+\\))$', // **/*.ts, src/**/*.js
    '^[$@]_', // $_ of some languages
    '^[^_*]?__(?![A-Z][a-z])[a-zA-Z\\d]+(?:_[a-zA-Z\\d]+)*__[^_*]?$', // __init__.py, __FILE__
  ].join('|'),
  'su',
)
