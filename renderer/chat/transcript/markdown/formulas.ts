import { codeInLine } from '#platform/page/index.ts'

/**
 * Formulas stand there as they were written, without the marks around them: markdown would read their backslashes, stars
 * and underscores as its own.
 */
export const withFormulasAsCode = (text: string): string =>
  /\$|\\[([]/.test(text)
    ? text.replace(codeOrFormula, (whole, _fence, _marks, ...found: (string | undefined)[]) => {
        const formula = found.slice(0, 4).find(Boolean) ?? ''
        const isOne = /[\\^_]/.test(formula) && /\w/.test(formula) && !isNone.test(formula)
        return isOne ? `\`${formula.trim().replace(/\s*\n\s*/g, ' ')}\`` : whole
      })
    : text

/**
 * Formulas have no code, no empty lines, and none of the classes that patterns have, as in `\(\d+\)`. The `\\d` of a matrix
 * ends a row.
 */
const isNone = /`|\n\s*\n|(?<!\\)\\[dsw](?![a-z])/i

/** Perhaps unfinished. */
export const codeBlock = /^[ \t>\d.)*+-]*(?<fence>`{3,}(?!.*`)|~{3,})[\s\S]*?(?:\n[ \t>]*\k<fence>|(?![\s\S]))/

const codeOrFormula = new RegExp(
  [
    codeBlock,
    /^(?: {4}|\t).*/, // perhaps a line of code
    codeInLine,
    /(?:\]\(|https?:\/\/)(?:\\.|[^\s\\)])*/, // an address
    /\\\(((?:(?!\\\().)+?)\\\)/,
    /\\\[(?!\^)([\s\S]+?)\\\]/,
    /\$\$([^$]+)\$\$/,
    /\$(?=[^\s,;:"'])(?!\|\^)([^$\n]*[^\s$])\$(?![\w${]|(?<=[/:=(]\$)\()/, // no two prices, variables or ends of patterns
  ]
    .map(({ source }) => source)
    .join('|'),
  'gm',
)
