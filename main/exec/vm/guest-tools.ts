/*
 * Wraps the engine's shell, file and search tools so that a call from a session with a machine
 * runs there, while other calls go to the original `execute`. A call that runs there first has its
 * resource worked out and its permission asserted, and only then reaches the router. After a tool
 * that can change files, bringing them back to the workspace is started. Tools listed without a
 * counterpart in the machine are refused for such sessions, with a hint at what to use.
 */
import { Effect } from 'effect'
import {
  define,
  type EnginePlugin,
  EngineToolError,
  type PluginHandle,
  type ToolContext,
} from '#platform/engine/index.ts'
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import {
  type CoworkVsockGuestRouter,
  type GuestAnswer,
  type GuestTool,
  guestRoot,
  mapPathToGuest,
} from './guest-calls.ts'

/** The virtual machine of a session, as far as its tools need it. */
export interface GuestMachine {
  readonly workspaceRoot: string
  readonly router: CoworkVsockGuestRouter
  readonly maskedMount: { syncBackToWorkspace(): Promise<unknown> }
}

/**
 * From the engine's tool ids to the guest's names; `bash` and `shell` end up as the same tool.
 */
const guestTools: Readonly<Record<string, GuestTool>> = {
  shell: 'shell',
  bash: 'shell',
  read: 'read',
  edit: 'edit',
  write: 'write',
  glob: 'glob',
  grep: 'grep',
}
const changing = new Set<GuestTool>(['shell', 'edit', 'write'])
/** They would take the file of the same name on this computer. */
const instead: Readonly<Record<string, string>> = { patch: '`edit` or `write`', read_pdf: '`shell`' }

/**
 * Has the tools of a session work in its virtual machine. What is forbidden stays so there. `machineOf` is asked for every call; without a machine the call stays here.
 */
export const createCoworkVmPlugin = (machineOf: (sessionId: string) => GuestMachine | undefined): EnginePlugin =>
  define({
    id: 'vantrel.desktop.cowork-vm',
    effect: (engine) =>
      engine.tool.transform((tools) => {
        for (const [id, name] of Object.entries(guestTools)) {
          tools.update(id, (tool) => {
            // Taken out before the replacement, which would otherwise call itself.
            const { execute } = tool
            tool.execute = (given: unknown, context) => {
              const machine = machineOf(context.sessionID)
              if (!machine) return execute(given, context)
              return workThere({ engine, machine, context, tool: name, input: recordOf(given) ?? {} })
            }
          })
        }
        for (const [id, other] of Object.entries(instead)) {
          tools.update(id, (tool) => {
            const { execute } = tool
            tool.execute = (given: unknown, context) =>
              machineOf(context.sessionID)
                ? refusal(`\`${id}\` can't reach the virtual machine, where this session works. Use ${other}.`)
                : execute(given, context)
          })
        }
      }),
  })

interface Call {
  readonly engine: PluginHandle
  readonly machine: GuestMachine
  readonly context: ToolContext
  readonly tool: GuestTool
  readonly input: JsonRecord
}

const workThere = Effect.fnUntraced(function* ({ context, engine, input, machine, tool }: Call) {
  const { sessionID } = context
  // A path outside the project fails here as a tool error, before permission is asked for.
  const resources = [yield* attempt(async () => resourceOf(tool, input, machine))]
  // The action is the guest's name for the tool, so a `bash` call is judged as `shell`. When this
  // fails, nothing is sent to the machine.
  yield* engine.permission.assert({ sessionID, action: tool, resources, save: resources })
  const answer = yield* attempt(() => machine.router.invokeTool(sessionID, tool, input))
  // Stands before the check of `ok`, because a command that fails may still have changed files.
  // The call doesn't wait for it, and a failure is logged without changing the answer.
  if (changing.has(tool)) {
    machine.maskedMount
      .syncBackToWorkspace()
      .catch((error: unknown) => logNonFatalError('desktop/cowork-vm', error, 'bring-back'))
  }
  const { error, exitCode, ok, output } = answer
  // A failed command is still a result for the agent, which gets its output and exit code. For the
  // other tools it is an error.
  if (!ok && tool !== 'shell') {
    return yield* refusal(error ?? `Cowork guest tool "${tool}" failed (exit=${exitCode ?? 1}).`)
  }
  const exit = exitCode ?? (ok ? 0 : 1)
  const metadata = { exitCode: exit, exit, truncated: false, coworkGuest: true }
  return { content: tool === 'shell' ? withExitCode(answer) : output, metadata }
})

/** What the rules of this computer look at: a command, or a path from the project's root. */
function resourceOf(tool: GuestTool, input: JsonRecord, { workspaceRoot }: GuestMachine): string {
  if (tool === 'shell') return textOf(input.command) ?? ''
  const file = mapPathToGuest(textOf(input.path) ?? '.', workspaceRoot)
  // `/workspace/src/a.ts` becomes `src/a.ts`, and `/workspace` itself becomes `.`.
  return file.slice(guestRoot.length + 1) || '.'
}

function withExitCode({ exitCode, output }: GuestAnswer): string {
  // Neither 0 nor a missing code adds a line. Output `a` with code 2 becomes `a`, a line break and
  // `[exit code: 2]`.
  if (!exitCode) return output
  return `${output}${output && !output.endsWith('\n') ? '\n' : ''}[exit code: ${exitCode}]`
}

const refusal = (message: string) => Effect.fail(new EngineToolError({ message }))

const attempt = <Result>(work: () => Promise<Result>) =>
  Effect.tryPromise({ try: work, catch: (error) => new EngineToolError({ message: messageOf(error) }) })
