import type { CommandPart } from './command-parts.ts'
import { operandsOf } from './program-call.ts'
import { innerCommands } from './word-texts.ts'

/** Names of what a program reads as if it were typed. */
export const standardInput = ['-', '/dev/stdin']

/** What stands there, as far as the line tells: `cat <<END | psql shop`, `echo 'drop table a' | psql shop`. */
export function inputOf(part: CommandPart | undefined): string | undefined {
  const printed = part?.sources?.flatMap(({ input, words: [printer, ...texts] }) => {
    if (printer === 'echo' || printer === 'printf') return texts.join(' ')
    return (printer === 'cat' ? input : undefined) ?? []
  })
  return printed?.length ? printed.join('\n') : part?.input
}

/** Whether code comes from other commands, not from the line or a file. */
export function isCodeHidden(args: readonly string[], part: CommandPart | undefined): boolean {
  const [script = '-'] = operandsOf(args)
  return script === innerCommands || (Boolean(part?.sources?.length) && standardInput.includes(script))
}
