/*
 * Turns the text of a patch into changes per file, and applies the hunks of such a change to a
 * text, without touching a disk. `parsePatch` cuts the lines between the two markers into
 * sections, one for each file header, and `readSection` makes a change of each. `applyHunks` then
 * walks down the old text once: `findHunk` looks for a hunk from where the one before ended, so
 * hunks have to stand in the order of the file. What can't be read or doesn't fit is thrown as a
 * refusal.
 */
import { lineEndOf } from './apply-edit.ts'
import { refusal } from './refusal.ts'

/** What a patch does to one file. */
export type FileChange =
  | { readonly type: 'add'; readonly path: string; readonly text: string }
  | { readonly type: 'delete'; readonly path: string }
  | { readonly type: 'update'; readonly path: string; readonly moveTo?: string; readonly hunks: readonly Hunk[] }

export interface Hunk {
  /** A line somewhere before the hunk, such as the head of a function; empty when there is none. */
  readonly after: string
  readonly lines: readonly HunkLine[]
  /** Meant for the last place where it fits, not for the first. */
  readonly atEnd?: true
}

interface HunkLine {
  /** Stays, comes or goes. */
  readonly kind: ' ' | '+' | '-'
  /**
   * Without the leading sign and without a line end.
   */
  readonly text: string
}

/**
 * Reads a patch:
 *
 *     *** Begin Patch
 *     *** Add File: notes.txt
 *     +Hello
 *     *** Update File: old.ts
 *     *** Move to: new.ts
 *     @@ function greet() {
 *        const name = 'you'
 *     -  return name
 *     +  return `Hello ${name}`
 *     *** Delete File: gone.ts
 *     *** End Patch
 */
export function parsePatch(patch: string): FileChange[] {
  const lines = patch.split(/\r?\n/)
  const begin = lines.findIndex((line) => line.trimEnd() === '*** Begin Patch')
  const end = lines.findIndex((line) => line.trimEnd() === '*** End Patch')
  // Text around the markers is ignored. A missing end gives -1, which is less than any valid
  // `begin`, so this refuses it, too.
  if (begin < 0 || end < begin) throw refusal('A patch begins with "*** Begin Patch" and ends with "*** End Patch".')

  const sections: Section[] = []
  for (const line of lines.slice(begin + 1, end)) {
    // A line that is no file header gives no match, so both names stay undefined and the line goes
    // to the section begun last.
    const [, type, path] = /^\*\*\* (Add|Update|Delete) File: (.+)$/.exec(line) ?? []
    if (type && path) sections.push({ type, path: path.trim(), lines: [] })
    else if (sections.length > 0) sections.at(-1)!.lines.push(line)
    else if (line.trim()) throw refusal(`The patch names no file before "${line}".`)
  }
  if (sections.length === 0) throw refusal('The patch names no file.')
  return sections.map(readSection)
}

interface Section {
  readonly type: string
  readonly path: string
  /**
   * `readSection` takes blank lines off the end of this very array.
   */
  readonly lines: string[]
}

function readSection({ type, path, lines }: Section): FileChange {
  // A blank line before the next header would otherwise count as an empty line that the file must
  // contain, or as one without "+" in a new file.
  while (lines.at(-1) === '') lines.pop()
  if (type === 'Delete') return { type: 'delete', path }
  if (type === 'Add') {
    if (!lines.every((line) => line.startsWith('+'))) {
      throw refusal(`Every line of the new file ${path} must begin with "+".`)
    }
    // A section without lines passes the check above and gives an empty file.
    return { type: 'add', path, text: lines.map((line) => `${line.slice(1)}\n`).join('') }
  }
  // Looked for in the first line of the section alone; further down it would be refused as a line
  // without a sign.
  const moveTo = /^\*\*\* Move to: (.+)$/.exec(lines[0] ?? '')?.[1]?.trim()
  const hunks = readHunks(path, moveTo ? lines.slice(1) : lines)
  // A move may leave the text alone. An update without hunks ends here, too, since `every` holds
  // for an empty list.
  if (!moveTo && hunks.every((hunk) => hunk.lines.every(({ kind }) => kind === ' '))) {
    throw refusal(`The patch changes nothing in ${path}.`)
  }
  return { type: 'update', path, moveTo, hunks }
}

function readHunks(path: string, lines: readonly string[]): Hunk[] {
  const hunks: { after: string; lines: HunkLine[]; atEnd?: true }[] = []
  for (const line of lines) {
    // Some models write line numbers there, as other patches have them: "@@ -1,4 +1,5 @@".
    if (line.startsWith('@@'))
      hunks.push({
        after: line
          .slice(2)
          .replace(/^ -[\d, +-]*@@/, '')
          .trim(),
        lines: [],
      })
    else if (line.trimEnd() === '*** End of File') {
      if (hunks.length > 0) hunks.at(-1)!.atEnd = true
    } else {
      const kind = line[0] ?? ' ' // empty lines tend to lose their blank
      if (kind !== ' ' && kind !== '+' && kind !== '-') {
        throw refusal(`A line in the patch of ${path} begins with neither " ", "+" nor "-": ${line}`)
      }
      // Lines may come before any "@@"; they get a hunk that names no line.
      if (hunks.length === 0) hunks.push({ after: '', lines: [] })
      hunks.at(-1)!.lines.push({ kind, text: line.slice(1) })
    }
  }
  // A bare "@@" with nothing below it goes. One that names a line stays even without lines of its
  // own, because it moves the search on: "@@ B" and then "@@ f" finds the `f` below `B`.
  return hunks.filter((hunk) => hunk.after || hunk.lines.length > 0)
}

/** Applies hunks one below the other. The lines around them stay as they are, whatever ends they have. */
export function applyHunks(path: string, text: string, hunks: readonly Hunk[]): string {
  const byteOrderMark = text.startsWith('\uFEFF') ? '\uFEFF' : ''
  const lineEnd = lineEndOf(text) ?? '\n'
  // Splits behind each line feed, so every piece keeps its own end: "x\r\ny" gives "x\r\n" and
  // "y".
  const lines = text.slice(byteOrderMark.length).split(/(?<=\n)/)
  if (lines.at(-1) === '') lines.pop()
  // Hunk lines have no ends, so they are compared with these; the index is the same as in `lines`.
  const bare = lines.map((line) => line.replace(/\r?\n$/, ''))

  const changed: string[] = []
  // The first old line that is neither copied nor dropped yet. It never goes back, so no line is
  // used twice.
  let position = 0
  for (const hunk of hunks) {
    const start = findHunk(bare, hunk, position)
    if (start === undefined) {
      const [first] = hunk.lines.filter((line) => line.kind !== '+')
      throw refusal(
        `The patch doesn't fit ${path} at "${first?.text ?? hunk.after}". Read the file for its exact lines.`,
      )
    }
    changed.push(...lines.slice(position, start))
    position = start
    for (const { kind, text } of hunk.lines) {
      // A new line uses up no old one. A line that stays is copied from the file with the end it
      // has there, and one that goes is just passed over.
      if (kind === '+') changed.push(text + lineEnd)
      else if (kind === ' ') changed.push(lines[position++]!)
      else position++
    }
  }
  changed.push(...lines.slice(position))

  // An old last line without an end may now have lines below it. Adding "z" to "x\ny" gives "x\n",
  // "y" and "z\n", and without this "y" and "z" would run together.
  const whole = changed.map((line, index) =>
    line.endsWith('\n') || index === changed.length - 1 ? line : line + lineEnd,
  )
  const result = byteOrderMark + whole.join('')
  // New lines come with an end, so it is taken off again where the old text had none: "x\n1\n2\n"
  // becomes "x\n1\n2". An empty file had no last line to go by and keeps it.
  return text === '' || text.endsWith('\n') ? result : result.replace(/\r?\n$/, '')
}

/**
 * Gives the index of the old line where the hunk begins, or undefined when the named line or the
 * old lines aren't found at or after `from`.
 */
function findHunk(lines: readonly string[], { after, lines: hunk, atEnd }: Hunk, from: number): number | undefined {
  if (after) {
    // The whole line must equal the name, except for blanks around it.
    const anchor = lines.findIndex((line, index) => index >= from && line.trim() === after)
    if (anchor < 0) return undefined
    from = anchor + 1
  }
  const old = hunk.filter((line) => line.kind !== '+')
  // With nothing to compare, new lines go right below the named line, or to the end of the file
  // when none is named.
  if (old.length === 0) return after ? from : lines.length
  const starts = lines.keys().filter((start) => start >= from && fits(old, lines, start))
  // The filter is lazy, so without `atEnd` the search stops at the first place that fits.
  return atEnd ? [...starts].at(-1) : starts.next().value
}

/**
 * Past the last line the file gives undefined, which equals no text, so a hunk can't hang over the
 * end.
 */
const fits = (hunk: readonly HunkLine[], lines: readonly string[], start: number) =>
  hunk.every((line, index) => line.text === lines[start + index])
