/** Of one piece of text only so much is looked at: the program must not be held up. */
const longestPiece = 16_384

const longestPeriod = 64
const fewestRepetitions = 12
/** Programs repeat themselves more than prose does. */
const moreInCode = 6
const longestKeptLine = 4096
const shortestBitPattern = 512

const mostLines = 24
const fewestLineRepetitions = 6
const moreLinesInCode = 4
const shortestLines = 360
const shortestBitLine = 64

export interface RepetitionLimits {
  /** In characters: how long a unit that repeats itself must be, and how much it must cover. */
  readonly shortestPeriod?: number
  readonly shortestCover?: number
  /** Small models also write blank lines, `---` and fences for ever, or one thing under ever higher numbers. */
  readonly isOfSmallModel?: boolean
}

/**
 * Notices when a model writes the same again and again, in one line or in several. Each character is looked at once.
 */
export class RepetitionLoopDetector {
  readonly #limits: Required<RepetitionLimits>
  /** What repeats itself; undefined as long as nothing does. */
  reason: string | undefined
  #line = ''
  #isInCode = false
  #lines: string[] = []
  /** By period: how many characters, or lines, in a row are like those that many before. */
  readonly #alike = new Uint32Array(longestPeriod + 1)
  readonly #alikeLines = new Uint32Array(mostLines + 1)

  constructor({ shortestPeriod = 1, shortestCover = 220, isOfSmallModel = false }: RepetitionLimits = {}) {
    this.#limits = { shortestPeriod, shortestCover, isOfSmallModel }
  }

  /** True once a loop was found. */
  add(text: string): boolean {
    if (text.length > longestPiece) this.#forget()
    const [first = '', ...others] = text.slice(-longestPiece).replaceAll('\r', '').split('\n')
    this.#extendLine(first)
    for (const line of others) {
      if (this.reason) break
      this.#endLine()
      this.#extendLine(line)
    }
    return this.reason !== undefined
  }

  #forget(): void {
    this.#line = ''
    this.#lines = []
    this.#alike.fill(0)
    this.#alikeLines.fill(0)
  }

  #extendLine(text: string): void {
    const line = this.#line + text
    for (let at = this.#line.length; at < line.length && !this.reason; at++) this.#lookAt(line, at)
    this.#line = line.length > longestKeptLine ? line.slice(-longestKeptLine / 2) : line
  }

  #lookAt(line: string, at: number): void {
    const { shortestCover, shortestPeriod } = this.#limits
    const code = line.charCodeAt(at)
    for (let period = shortestPeriod; period <= Math.min(longestPeriod, at); period++) {
      if (line.charCodeAt(at - period) !== code) {
        this.#alike[period] = 0
        continue
      }
      const covered = ++this.#alike[period]! + period
      if (covered < shortestCover || covered % period !== 0) continue
      const repetitions = covered / period
      if (repetitions < fewestRepetitions + (this.#isInCode ? moreInCode : 0)) continue
      const unit = line.slice(at + 1 - period, at + 1)
      if (isRule(unit) || (isBitPattern(unit) && covered < shortestBitPattern)) continue
      this.reason = `single_line_periodic(period=${period},reps=${repetitions})`
      return
    }
  }

  #endLine(): void {
    const { isOfSmallModel } = this.#limits
    const line = isOfSmallModel ? this.#line.trim().replace(/^\d{2,}[.)] /, '') : this.#line.trim()
    this.#line = ''
    this.#alike.fill(0)
    const isFence = /^(```|~~~)/.test(line)
    if (isFence) this.#isInCode = !this.#isInCode
    if (isOfSmallModel ? isRow(line) : isFence || isRule(line)) return
    if (isBitPattern(line) && line.length < shortestBitLine) return
    this.#lines = [...this.#lines.slice(-mostLines), line]
    const needed = fewestLineRepetitions + (this.#isInCode ? moreLinesInCode : 0)
    for (let period = 1; period < this.#lines.length; period++) {
      const isAlike = this.#lines.at(-1 - period) === line
      this.#alikeLines[period] = isAlike ? this.#alikeLines[period]! + 1 : 0
      const repetitions = Math.floor((this.#alikeLines[period]! + period) / period)
      const written = this.#lines.slice(-period).join('').length + (isOfSmallModel ? period : 0) // with line ends
      const length = written * repetitions
      if (!isAlike || repetitions < needed || length < shortestLines) continue
      this.reason = `multi_line_periodic(lines=${period},reps=${repetitions},chars=${length})`
      return
    }
  }
}

/** Nothing, or a line of a table, below a heading, or to be filled in by hand. */
function isRule(text: string): boolean {
  if (/_{4}|\.{8}/.test(text)) return true
  const drawn = text.replace(/[ \t\r]/g, '')
  return drawn.replace(/[─━═\-_=│┃║|┌┐└┘╔╗╚╝├┤┬┴┼+]/g, '').length <= drawn.length * 0.2
}

/** Of a table or a matrix, both of which may be empty. */
const isRow = (text: string) => /^[0\s,;.[\]]+$/.test(text) || (isRule(text) && !/^-*$/.test(text))

const isBitPattern = (text: string) => /[01]/.test(text) && /^[01 \t_:|.-]*$/.test(text)
