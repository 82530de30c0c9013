import { relative, resolve } from 'node:path'
import { globMatcher } from './glob-matcher.ts'
import { decode } from './text-encoding.ts'

/** Between the name of a file, which may hold anything else, and what was found in it. */
export const nameEnd = '\0'

/** What ripgrep prints: names of files, or matches, which begin with one. */
export type FoundKind = 'files' | 'matches'

/** Of a file that is no text, or not to its end, ripgrep says so between the matches, and the name ends in a colon. */
const notice = /([^\0]*?):( (?:binary file matches|WARNING: stopped searching binary file) [^\0\n]*)\n/y

/** Cuts the output of ripgrep, with `--null` and read as bytes ("latin1"), into what it has found. */
export class FoundReader {
  readonly #kind: FoundKind
  #begun = ''

  constructor(kind: FoundKind) {
    this.#kind = kind
  }

  take(text: string): string[] {
    const arrived = this.#begun + text
    const found: string[] = []
    let start = 0
    for (;;) {
      notice.lastIndex = start
      const [told, file, words] = (this.#kind === 'matches' && notice.exec(arrived)) || []
      if (told) {
        found.push(`${file}${nameEnd}${words}`)
        start += told.length
        continue
      }
      const name = arrived.indexOf(nameEnd, start)
      const end = this.#kind === 'files' || name < 0 ? name : arrived.indexOf('\n', name)
      if (end < 0) break
      found.push(arrived.slice(start, end).replace(/\r$/, ''))
      start = end + 1
    }
    this.#begun = arrived.slice(start)
    return found.map((entry) => entry.split(nameEnd).map(fromBytes).join(nameEnd))
  }
}

const fromBytes = (text: string) => decode(Buffer.from(text, 'latin1'))

/** Leaves only what was found in files that fit a glob. */
export function inFilesLike(glob: string, cwd: string): (found: string) => boolean {
  const fits = globMatcher(glob)
  return (found) => fits(relative(cwd, resolve(cwd, fileOf(found))))
}

export const fileOf = (found: string): string => found.split(nameEnd, 1)[0]!

/** A name as a model reads it: on one line. */
export const shownName = (name: string): string => (/[\r\n]/.test(name) ? JSON.stringify(name) : name)
