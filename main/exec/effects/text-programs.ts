/** Of a pattern or a replacement. A slash in brackets would be read otherwise by some. */
const text = String.raw`(?:[^/\\\n[]|\\.|\[(?!\^?\])[^\]/\\[\n]+\])*`
const files = String.raw`(?:\n[^-/].*)*`

const line = String.raw`(?:\d+|\$|\/${text}\/)`
const command = String.raw`(?:${line}(?:,(?:${line}|\+\d+))?)?(?:[pdq=]|s\/${text}\/${text}\/[gIp\d]*)`
/** It chooses lines, and replaces text in what is printed. */
const printingSed = new RegExp(String.raw`^(?:-[nErsz]+\n)?(?:-n?e\n)?${command}(?:; ?${command})*${files}$`)

const value = String.raw`(?:\$(?:\d+|NF)|N[RF]|"[^"\\\n]*")`
const test = String.raw`!?(?:\/${text}\/|${value}(?: *(?:(?:[=!]=|[<>]=?) *(?:\d+|${value})|~ *\/${text}\/))?)`
const action = String.raw`\{ *print *(?:${value}[ ,]*)*\}`
/** It chooses lines, and prints parts of them. */
const printingAwk = new RegExp(
  String.raw`^(?:-F(?:.+|\n.*)\n)?(?:(?:END|${test}(?: *(?:&&|\|\||,) *${test})*) *(?:${action})?|${action})${files}$`,
)

const longest = 2000

/** The arguments of others could also write files and start programs. */
const fitting = (pattern: RegExp) => (args: readonly string[]) => {
  const words = args.join('\n')
  return words.length <= longest && words.split('\n').length === args.length && pattern.test(words)
}
export const isPrintingSed = fitting(printingSed)
export const isPrintingAwk = fitting(printingAwk)
