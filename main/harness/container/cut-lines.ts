import { quoteForPosixShell } from '../../base/processes/quote-for-posix-shell.ts'
import { sessionState } from '../../base/session-state.ts'
import type { ContainerCall } from './container-files.ts'

/** No `read` in a container shows more of a line. Whoever writes the file back has to keep the rest. */
export const longestLine = 2000

interface CutLine {
  readonly number: number
  readonly end: string
}

const lengthOfEnd = 60
const mostNamed = 20

/** Those of each file as it was last read, also the ones beyond what was shown. */
const cutLines = sessionState(() => new Map<string, readonly CutLine[]>())

type OfFile = Pick<ContainerCall, 'path' | 'sessionID'>

export function noteCutLines({ path, sessionID }: OfFile, lines: readonly string[]): void {
  const cut = lines.flatMap((line, index) =>
    line.length > longestLine ? [{ number: index + 1, end: line.slice(-lengthOfEnd) }] : [],
  )
  cutLines.of(sessionID).set(path, cut)
}

/** What to say below these lines, if some of them are cut. */
export function howToSeeEnds({ path, sessionID }: OfFile, first: number, last: number): string {
  const known = cutLines.of(sessionID).get(path) ?? []
  const cut = known.flatMap(({ number }) => (number >= first && number <= last ? [number] : []))
  if (cut.length === 0) return ''
  const named = cut.slice(0, mostNamed)
  const others = cut.length > mostNamed ? ' and others' : ''
  const command = `sed -n '${named.map((number) => `${number}p`).join(';')}' ${quoteForPosixShell(path)} | cut -c ${longestLine + 1}-`
  return `\n(Cut at ${longestLine} characters: line ${named.join(', ')}${others}. The rest: \`${command}\`)`
}

/** The number of the first cut line whose end a new text lacks. */
export const firstLostEnd = ({ path, sessionID }: OfFile, text: string): number | undefined =>
  cutLines
    .of(sessionID)
    .get(path)
    ?.find(({ end }) => !text.includes(end))?.number

/** The agent knows what it has written itself. */
export const forgetCutLines = ({ path, sessionID }: OfFile): boolean => cutLines.of(sessionID).delete(path)

/** An end that an edit has replaced needn't be kept. */
export function keepCutLines({ path, sessionID }: OfFile, edited: string): void {
  const files = cutLines.of(sessionID)
  files.set(
    path,
    (files.get(path) ?? []).filter(({ end }) => edited.includes(end)),
  )
}
