import { relative, resolve } from 'node:path'
import { globMatcher } from './glob-matcher.ts'

/** Only the lines of files that fit a glob. */
export interface LineFilter {
  readonly glob: string
  /** A line is the name of a file, or a match in one: path:line:text. */
  readonly lines: 'files' | 'matches'
}

export function lineFilter({ glob, lines }: LineFilter, cwd: string): (line: string) => boolean {
  const fits = globMatcher(glob)
  return (line) => fits(relative(cwd, resolve(cwd, lines === 'files' ? line : fileOf(line))))
}

/** The file of a match. */
export const fileOf = (match: string) => match.slice(0, match.search(/:\d+:/))
