import { resolve } from 'node:path'
import { Effect, Schema } from 'effect'
import type { EngineToolResult, ToolContext, ToolDefinition } from '../contract/plugin.ts'
import type { ShellInfo } from '../contract/records.ts'
import type { EngineParts } from '../parts.ts'
import { readForModel } from '../shell/output.ts'
import { withFile } from './file-access.ts'
import { slashed } from './resolve-links.ts'

const defaultLimitMs = 120_000
const longestLimitMs = 600_000
/** A command that fails at once is reported at once, also when it was meant for the background. */
const settlingMs = 500
/** What git has put away or half done would stay so: "git stash; npm test; git stash pop". */
const gitAtWork =
  /\bgit\b[^\n;&|]*\s(?:am|bisect|checkout|cherry-pick|merge|pull|rebase|reset|restore|revert|stash|switch)\b/

const Input = Schema.Struct({
  command: Schema.String,
  workdir: Schema.optional(
    Schema.String.annotate({ description: 'Where to run it; the working folder when left out. Better than "cd".' }),
  ),
  timeout: Schema.optional(
    Schema.Int.annotate({
      description: `In milliseconds; ${defaultLimitMs} when left out, at most ${longestLimitMs}. Without meaning in the background.`,
    }),
  ),
  background: Schema.optional(
    Schema.Boolean.annotate({
      description:
        'For servers and other commands that run long: the call returns at once, and you are told when the command has ended.',
    }),
  ),
})

export const shellTool = ({ permission, shells }: Pick<EngineParts, 'permission' | 'shells'>): ToolDefinition => ({
  name: 'shell',
  description: `Runs a command in the user's shell and gives what it printed. Every call starts a new shell, and nobody can type into it: choose options that need no answers.`,
  input: Input,
  execute: Effect.fnUntraced(function* (input: typeof Input.Type, { sessionID, location, progress }: ToolContext) {
    const { command, workdir, timeout = 0, background } = input
    const limitMs = timeout > 0 ? Math.min(timeout, longestLimitMs) : defaultLimitMs
    const cwd = resolve(location.directory, workdir || '.')
    yield* permission.assert({ sessionID, action: 'shell', resources: [command], save: [command], metadata: { cwd } })
    const shell = yield* shells.run({
      sessionID,
      command,
      cwd,
      onOutput: (output) => progress({ output }),
      limitMs: background ? settlingMs : limitMs,
      atLimit: background || gitAtWork.test(command) ? 'leave' : 'kill',
    })
    return shell.status === 'running' ? goesOn(shell) : yield* hasEnded(shell, limitMs)
  }),
})

/** What the model reads of a command that was left running. People have other ways to follow and end it. */
export const toldOfRunning = /^The command runs in the background; .*\nOutput is streaming to: .*/

/** Whoever follows the output looks for the last line. */
function goesOn(shell: ShellInfo): EngineToolResult {
  // The bash of Windows has numbers of its own, and takes a single "/" for a path.
  const toEnd = process.platform === 'win32' ? `taskkill //pid ${shell.pid} //t //f` : `kill -- -${shell.pid}`
  const content = `The command runs in the background; you will be told when it ends. To end it: ${toEnd}
Output is streaming to: ${slashed(shell.file)}`
  return { content, metadata: metadataOf(shell) }
}

const hasEnded = Effect.fnUntraced(function* (shell: ShellInfo, limitMs: number) {
  const { text, truncated } = yield* withFile(shell.file, () => readForModel(shell.file))
  const notes = []
  if (shell.status === 'timeout') notes.push(`[killed at the time limit of ${limitMs} ms]`)
  if (shell.status === 'killed') notes.push('[killed]')
  if (shell.exit !== 0) notes.push(`[exit code: ${shell.exit}]`)
  const output = text.replace(/\n$/, '')
  return {
    content: [...(output ? [output] : []), ...notes].join('\n') || '(No output.)',
    metadata: {
      ...metadataOf(shell),
      ...(truncated && { truncated, outputPath: shell.file }),
      ...(shell.status === 'timeout' && { timeout: true }),
    },
  }
})

const metadataOf = ({ id, pid, file, exit, pipe, status }: ShellInfo) => ({
  shellID: id,
  pid,
  file,
  exit,
  status,
  ...(pipe && { pipe }),
})
