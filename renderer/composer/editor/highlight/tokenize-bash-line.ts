/*
 * Cuts a shell command into coloured ranges in one pass of a single pattern. The named group that
 * matched tells the kind of a piece, and `expectsCommand` carries from piece to piece whether the
 * next word stands where a command is named. Words that fit no kind give no token, so the ranges
 * are in text order but have gaps.
 */
import type { SyntaxToken } from './decorate-blocks.ts'
import { shellKeywords } from './shell-keywords.ts'

/** The pieces of a command; what is none of them separates. */
const pieces = new RegExp(
  [
    /(?<lineEnd>[\r\n]+)/,
    /(?<comment>(?<![^\s;&|])#[^\n]*)/,
    /(?<string>'[^']*'?|(?<quote>["`])(?:\\.?|(?!\k<quote>)[^\\])*\k<quote>?)/,
    /(?<operator>&&|\|\||>>|<<|[|;&<>])/,
    /(?<variable>\$(?:\{[^}\n]*\}?|[\w?*@#$-]+))/,
    /(?<word>[^\s;|&<>"'`]+)/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gs',
)

/** Colours a prompt that is a command for the shell, which begins with `!`. */
export function tokenizeBashLine(text: string): readonly SyntaxToken[] {
  const tokens: SyntaxToken[] = []
  const add = (from: number, length: number, name: string) =>
    tokens.push({ from, to: from + length, class: `vx-${name}` })

  const [prefix = ''] = /^[ \t]*!/.exec(text) ?? []
  if (prefix) add(prefix.length - 1, 1, 'bash-prefix')
  let expectsCommand = prefix !== ''
  // `matchAll` starts its own copy of the pattern at this index. From 0, `!ls` would be one word.
  pieces.lastIndex = prefix.length
  for (const { 0: found, index, groups = {} } of text.matchAll(pieces)) {
    if (groups.lineEnd) expectsCommand = true
    else if (groups.comment) add(index, found.length, 'syn-comment')
    else if (groups.operator) {
      add(index, found.length, 'bash-op')
      // Behind `|`, `&` or `;` a new command begins; behind `>` or `<` it doesn't.
      expectsCommand = /[|&;]/.test(found)
    } else if (groups.word) {
      const [assigned] = (expectsCommand && /^[a-z_]\w*(?==)/i.exec(found)) || []
      const [flag] = (!expectsCommand && /^-[\w-][\w.-]*/.exec(found)) || []
      if (assigned) add(index, assigned.length, 'bash-var')
      else if (flag) add(index, flag.length, 'bash-flag')
      else if (shellKeywords.has(found)) add(index, found.length, 'syn-keyword')
      else if (expectsCommand) add(index, found.length, 'bash-cmd')
      // An assignment keeps the place open: in `FOO=1 make`, `make` is still the command.
      expectsCommand &&= assigned !== undefined
    } else {
      add(index, found.length, groups.string ? 'syn-string' : 'bash-var')
      expectsCommand = false
    }
  }
  return tokens
}
