import { isStarAlone } from './careful-tokenizer.ts'
import { codeInLine } from './code-in-line.ts'
import { eastAsian } from './east-asian.ts'
import { holdBackslashes, releaseBackslashes } from './plain-backslashes.ts'

/**
 * A text that is still being written, as it will most likely go on: open marks are closed, so that a **word is bold from
 * its first letter, and the first characters of a list marker, a link or a fence wait for the rest. Parse what this
 * returns as long as the text grows, and the text itself when it is whole.
 */
export function completeMarkdown(text: string): string {
  if (endsInFence(text)) return text.replace(/\n[ \t>]*([`~])\1?$/, '')
  const settled = text.replace(startedLine, '').replace(startedSign, '')
  const lastLine = settled.lastIndexOf('\n') + 1
  return (
    settled.slice(0, lastLine) +
    releaseBackslashes(closeMarks(holdBackslashes(withoutStartedLink(settled.slice(lastLine)))))
  )
}

/** Drawn at once, `-` would turn the line above into a heading, and `- [` would show the bracket of a task. */
const startedLine = /\n[ \t>]*[-=+*`~]{1,2}[ \t]*$|(?<=(?:^|\n)[ \t>]*(?:[-+*]|\d+[.)]) )\[[ xX]?\]?$/

/** What follows tells whether these mark something, as in `__FILE__`, `$A:${B}` and `\.`. */
const startedSign = /\$\(?$|(?<![_\\])[_\\]+$/

/** A link shows its text until its address is whole, an image nothing. */
function withoutStartedLink(line: string): string {
  const address = line.lastIndexOf('](')
  const isStarted = address >= 0 && !wholeAddress.test(line.slice(address))
  const textEnd = isStarted ? address : line.length - Number(line.endsWith(']'))
  const start = line.indexOf('[', line.lastIndexOf(']', textEnd - 1) + 1)
  if (start < 0 || start >= textEnd) return line
  const before = line.slice(0, start)
  if (before.endsWith('!')) return before.slice(0, -1)
  return /[\\\w]/.test(before.slice(-1)) ? line : before + line.slice(start + 1, textEnd)
}

/** It may have brackets of its own. */
const wholeAddress = /^\]\((?:\([^()]*\)|[^()])*\)/

function endsInFence(text: string): boolean {
  let fence: string | null = null
  for (const [, marks = '', rest = ''] of text.matchAll(/^[ \t>]*(?:(?:[-+*]|\d+[.)]) +)?(`{3,}|~{3,})(.*)$/gm)) {
    if (fence === null) fence = marks
    else if (marks.startsWith(fence) && rest.trim() === '') fence = null
  }
  return fence !== null
}

/** Escaped characters and whole code spans, which hold no marks; then an open code span, and marks. */
const pieces = new RegExp(`\\\\.|${codeInLine.source}|(\`+)|\\*{1,3}|~~|~$`, 'g')

function closeMarks(line: string): string {
  const open: Array<string> = []
  for (const { 0: mark, 2: openCode, index } of line.matchAll(pieces)) {
    const before = line[index - 1] ?? ' '
    const after = line.slice(index + mark.length)
    if (openCode) return after.trim() ? closeAll(line + openCode, open) : closeMarks(line.slice(0, index))
    if (!/^[*~]/.test(mark)) continue
    if (mark === open.at(-1) && /\S/.test(before)) open.pop()
    else if (after === '') return closeAll(line.slice(0, index), open)
    else if (canOpen(before, mark, after)) open.push(mark)
  }
  return closeAll(line, open)
}

/** Behind a letter, most marks are signs, as in `2*3`. So is that of `*.ts`, until another one follows. */
const canOpen = (before: string, mark: string, after: string) =>
  /^\S/.test(after) &&
  !(mark === '*' && /^[./]/.test(after)) &&
  (!/[\p{L}\p{N}]/u.test(before) || (mark.length > 1 && eastAsian.test(before))) &&
  !isStarAlone(before, mark, after)

/** So many marks that are open at once stand for themselves. */
const TOO_MANY_OPEN = 10

const closeAll = (line: string, open: ReadonlyArray<string>) =>
  open.length > 0 && open.length < TOO_MANY_OPEN ? line.trimEnd() + open.toReversed().join('') : line
