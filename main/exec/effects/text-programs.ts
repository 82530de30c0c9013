import { isFilledIn } from './command-parts.ts'

const place = String.raw`(?:\d+|\$|\/(?:[^/\\\n]|\\.)*\/)`
const text = String.raw`(?:[^/\\\n]|\\.)*`
const command = String.raw`(?:${place}(?:,${place})?)?(?:[pdq]|s\/${text}\/${text}\/[gIp\d]*)`
const longestScript = 2000
/** It chooses lines, and replaces text in what is printed. */
const printingSed = new RegExp(`^${command}(?:; ?${command})*$`)

function isPrintingAwk(script: string): boolean {
  const printed = script.indexOf('print')
  return !/system|getline|ARGV|@|[^|]\|[^|]/.test(script) && (printed < 0 || !script.includes('>', printed))
}

/** The files that sed or awk reads, if its script only prints: it could also write files and run programs. */
export function filesPrintedBy(name: string, args: readonly string[]): readonly string[] | undefined {
  const isSed = name === 'sed'
  if (!isSed && !/^[gm]?awk$/.test(name)) return
  const rest = [...args]
  while (/^-(?:[Fv]|[nErse]+$)/.test(rest[0] ?? '')) rest.splice(0, /^-[Fv]$/.test(rest[0]!) ? 2 : 1)
  const [script = '', ...files] = rest
  if (script.length > longestScript || isFilledIn(script) || rest.some((arg) => arg.startsWith('-'))) return
  return (isSed ? printingSed.test(script) : isPrintingAwk(script)) ? files : undefined
}
