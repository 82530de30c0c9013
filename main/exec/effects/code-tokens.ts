/** A piece of code, in whatever language. */
export interface Token {
  readonly kind: 'text' | 'word' | 'sign'
  readonly text: string
  /** A space or the beginning of a line stands before it. */
  readonly isApart: boolean
  /** Of a text that says by itself where code is filled in. */
  readonly isFilled?: boolean
}

const piece = new RegExp(
  [
    // Comments, too.
    String.raw`(?<space>[^\S\n]+|\\\n|(?:(?<=^[^\S\n]*)\/\/|(?<![^\s;{])#(?=[\s!]|$)).*)`,
    String.raw`(?<prefix>\b[bfru]{1,2})?(?:(?<long>"""|''')(?<inner>[^]*?)\k<long>|(?<quote>["'])(?<line>(?:\\[^]|(?!\k<quote>)[^\\\n])*)\k<quote>)`,
    '`(?<template>(?:\\\\[^]|[^\\\\`])*)`',
    String.raw`(?<word>[$@%]?[\p{L}_][\p{L}\p{N}_]*|\d[\w.]*)`,
    String.raw`(?<sign>[=!]==|=>|->|<-|::|\?[.?]|&&|\|\||\.\.|>>|[-+*/%.|=!<>:]=|=~|[^])`,
  ].join('|'),
  'imuy',
)
/** Where a value is expected, a slash begins a pattern: `/'/g`. */
const pattern = /\/(?![/*])(?:\\.|\[(?:\\.|[^\]\\\n])*\]|[^/\\\n])+\/[a-z]*/y
const beforePattern = /^[(,=:?&|!{;]+$/

const mostTokens = 20_000

/** Without spaces and comments. Nothing when there are too many. */
export function tokensOf(code: string): readonly Token[] | undefined {
  const tokens: Token[] = []
  let isApart = true
  for (let at = 0; at < code.length; ) {
    if (tokens.length > mostTokens) return
    const last = tokens.at(-1)
    pattern.lastIndex = at
    if (code[at] === '/' && last?.kind === 'sign' && beforePattern.test(last.text) && pattern.test(code)) {
      at = pattern.lastIndex
      tokens.push({ kind: 'word', text: '0', isApart })
      continue
    }
    piece.lastIndex = at
    const { inner, line, prefix = '', sign, space, template, word } = piece.exec(code)?.groups ?? {}
    at = Math.max(piece.lastIndex, at + 1)
    const text = inner ?? line ?? template
    if (text !== undefined) {
      const isFilled = template !== undefined || /f/i.test(prefix) || text.includes('#{')
      tokens.push({ kind: 'text', text: /r/i.test(prefix) ? text : withoutEscapes(text), isApart, isFilled })
    } else if (word) tokens.push({ kind: 'word', text: word.replace(/^[$@%]/, ''), isApart })
    else if (sign) tokens.push({ kind: 'sign', text: sign, isApart })
    isApart = space !== undefined || sign === '\n'
  }
  return tokens
}

const withoutEscapes = (text: string) =>
  text.replace(/\\(.)/gs, (all, char: string) => (char === 'n' ? '\n' : /["'`\\$/]/.test(char) ? char : all))
