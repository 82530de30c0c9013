import { createHash } from 'node:crypto'
import { type HunkRange, parseHunkHeader } from '#shared/text/hunk-header.ts'
import { invokeExactFunction } from '../../models/class-e/exact-functions.ts'

/** A diff as `git diff -U0` writes it. */
export interface ParsedDiff {
  readonly hunks: readonly (HunkRange & { readonly file: string; readonly isNewFile: boolean })[]
  /** In the order of the diff. */
  readonly changedFiles: readonly string[]
  /** Added and removed ones. */
  readonly lineCount: number
}

export function parseUnifiedDiffHunks(diff: string): ParsedDiff {
  const hunks: ParsedDiff['hunks'][number][] = []
  const changedFiles = new Set<string>()
  let before = ''
  let file = ''
  /** Lines that belong to the last hunk, whatever they look like. */
  let content = 0
  for (const line of diff.split('\n')) {
    if (content > 0) {
      if (/^[-+]/.test(line)) content--
      continue
    }
    if (line.startsWith('--- ')) before = pathIn(line.slice(4))
    if (line.startsWith('+++ ')) {
      const after = pathIn(line.slice(4))
      file = after === nothing ? before : after
      changedFiles.add(file)
    }
    // Of a binary file no more is told than its name.
    const binary = /^Binary files (.+) and (.+) differ$/.exec(line)
    if (binary) changedFiles.add(pathIn(binary[2] === nothing ? binary[1]! : binary[2]!))
    const range = parseHunkHeader(line)
    if (!range) continue
    hunks.push({ ...range, file, isNewFile: before === nothing })
    content = range.oldCount + range.newCount
  }
  const lineCount = hunks.reduce((sum, { newCount, oldCount }) => sum + newCount + oldCount, 0)
  return { hunks, changedFiles: [...changedFiles], lineCount }
}

const nothing = '/dev/null'
/** A name as a diff has it. Behind one with blanks stands a tab; one with rarer signs stands in quotation marks, as in C. */
function pathIn(text: string): string {
  const [, quoted] = /^"(.*)"/.exec(text) ?? []
  const name = quoted?.replace(escaped, (_, octal, sign) =>
    octal ? String.fromCharCode(Number.parseInt(octal, 8)) : (signs[sign] ?? sign),
  )
  return (name ?? text.split('\t')[0]!).replace(/^[ab]\//, '')
}

const escaped = /\\(?:([0-7]{3})|(.))/g
const signs: Readonly<Record<string, string>> = {
  a: '\x07',
  b: '\b',
  t: '\t',
  n: '\n',
  v: '\v',
  f: '\f',
  r: '\r',
}

export interface DiffVerdict {
  readonly ok: boolean
  readonly reason: string
  readonly sha256Receipt: string
}

/** Checks that each hunk lies within the file that it changes, and gives one receipt for all of them. */
export async function verifyDelegateDiff(
  { hunks }: ParsedDiff,
  lineCountOf: (file: string) => Promise<number>,
): Promise<DiffVerdict> {
  const check = (...range: readonly number[]) => invokeExactFunction('vx-exec-diff-verify', [...range, 1, 1])
  if (hunks.length === 0) {
    const { sha256Receipt } = check(1, 0, 1, 0, 1)
    return { ok: true, reason: 'verified_zero_hunks', sha256Receipt }
  }
  const counts = new Map<string, number>()
  const receipts = createHash('sha256')
  for (const { file, isNewFile, newCount, newStart, oldCount, oldStart } of hunks) {
    const lines = isNewFile ? 0 : (counts.get(file) ?? (await lineCountOf(file)))
    counts.set(file, lines)
    const { ok, sha256Receipt } = check(
      startOf(oldStart, oldCount),
      oldCount,
      startOf(newStart, newCount),
      newCount,
      lines,
    )
    if (!ok) {
      const reason = `class_e_hunk_out_of_bounds:${file}:-${oldStart},${oldCount}(fl=${lines})`
      return { ok, reason, sha256Receipt }
    }
    receipts.update(sha256Receipt)
  }
  return { ok: true, reason: 'verified_all_hunks', sha256Receipt: receipts.digest('hex') }
}

/** Git counts from 0 where there is no line. */
const startOf = (start: number, count: number) => (start === 0 && count === 0 ? 1 : start)
