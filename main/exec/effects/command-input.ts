import { type CommandPart, innerCommands } from './command-parts.ts'
import { operandsOf } from './program-call.ts'

/** Names of what a program reads as if it were typed. */
export const standardInput = ['-', '/dev/stdin']

/** What stands there, as far as the line tells: `cat <<END | psql shop`, `echo 'drop table a' | psql shop`. */
export function inputOf(part: CommandPart | undefined): string | undefined {
  const { input, words: [printer, ...texts] = [] } = part?.source ?? {}
  if (printer === 'echo' || printer === 'printf') return texts.join(' ')
  return (printer === 'cat' ? input : undefined) ?? part?.input
}

/** Whether code comes from other commands, not from the line or a file. */
export function isCodeHidden(args: readonly string[], part: CommandPart | undefined): boolean {
  const [script = '-'] = operandsOf(args)
  const isFed = Boolean(part?.source || part?.reads.includes(innerCommands))
  return script === innerCommands || (isFed && standardInput.includes(script))
}
