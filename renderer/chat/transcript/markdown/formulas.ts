/**
 * Formulas stand there as they were written, without the marks around them: markdown would read their backslashes, stars
 * and underscores as its own.
 */
export const withFormulasAsCode = (text: string): string =>
  /\$|\\[([]/.test(text)
    ? text.replace(codeOrFormula, (whole, _fence, _marks, ...found: (string | undefined)[]) => {
        const formula = found.slice(0, 4).find(Boolean) ?? ''
        const isOne = /[\\^_]/.test(formula) && /\w/.test(formula) && !/`|\n\s*\n/.test(formula)
        return isOne ? `\`${formula.trim().replace(/\s*\n\s*/g, ' ')}\`` : whole
      })
    : text

/** Perhaps unfinished. */
export const codeBlock = /^[ \t>\d.)*+-]*(?<fence>`{3,}(?!.*`)|~{3,})[\s\S]*?(?:\n[ \t>]*\k<fence>|(?![\s\S]))/

const codeOrFormula = new RegExp(
  [
    codeBlock,
    /^(?: {4}|\t).*/, // perhaps a line of code
    /(?<!`)(?<marks>`+)(?!`)[\s\S]*?[^`]\k<marks>(?!`)/,
    /(?:\]\(|https?:\/\/)(?:\\.|[^\s\\)])*/, // an address
    /\\\(((?:(?!\\\().)+?)\\\)/,
    /\\\[(?!\^)([\s\S]+?)\\\]/,
    /\$\$([^$]+)\$\$/,
    /\$(?=\S)([^$\n]*[^\s$])\$(?![\w$])/, // no two prices
  ]
    .map(({ source }) => source)
    .join('|'),
  'gm',
)
