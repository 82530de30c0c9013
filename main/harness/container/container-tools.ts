/*
 * Makes one tool definition for each entry of `works`, all with the same steps before the actual
 * work. A call finds the session's container, turns the named path into the container's form, is
 * refused if that path is hidden, asks for permission and only then reaches `run`. A refusal fails
 * the effect, so no later step happens.
 */
import { Effect } from 'effect'
import { EngineToolError, type ToolContext, type ToolDefinition } from '#platform/engine/index.ts'
import { recordOf } from '#shared/json/fields.ts'
import type { HarnessPluginContext } from '../context.ts'
import { pathArgument } from '../core/tool-calls.ts'
import { toolWork } from '../tools/tool-work.ts'
import { type ContainerCall, editInContainer, readInContainer, writeInContainer } from './container-files.ts'
import { globInContainer, grepInContainer } from './container-search.ts'
import { isHiddenEvaluationPath, mapHostPathToContainer } from './host-mirror.ts'
import { toContainerProxyTool } from './tool-names.ts'

interface Work {
  readonly run: (call: ContainerCall) => Promise<string>
  /** They change a file, which the call must name. */
  readonly writes?: true
}

/**
 * The keys are the public names, which permissions and messages use as well. A new one also needs
 * its proxy name in `tool-names.ts`, or it is registered under the plain name.
 */
const works: Readonly<Record<string, Work>> = {
  read: { run: readInContainer },
  write: { run: writeInContainer, writes: true },
  edit: { run: editInContainer, writes: true },
  glob: { run: globInContainer },
  grep: { run: grepInContainer },
}

/**
 * The file tools of sessions that work in a container. No model is told of them: a call of `read` becomes one of its
 * namesake here. They ask for the same permission as the engine's own.
 */
export const containerTools = ({ engine, host }: HarnessPluginContext): readonly ToolDefinition[] =>
  Object.entries(works).map(([tool, { run, writes }]) => ({
    name: toContainerProxyTool(tool) ?? tool,
    options: { codemode: false, readOnly: !writes },
    description: `Internal container-backed ${tool} proxy.`,
    input: { type: 'object', additionalProperties: true },
    execute: Effect.fnUntraced(function* (given: unknown, { sessionID }: ToolContext) {
      const container = host.getSessionContainer(sessionID)
      if (!container) return yield* refusal('No active container is bound to this session.')
      const input = recordOf(given) ?? {}
      const named = pathArgument(input)
      if (writes && !named) return yield* refusal(`Missing filePath for ${tool}.`)
      const path = yield* toolWork(() => mapHostPathToContainer(container, named))
      // This has to look at the mapped path: `/solution/../tests/x` has become `/tests/x` by now.
      // A folder above the hidden ones, such as `/`, passes, which is why the searches filter
      // their hits again.
      if (isHiddenEvaluationPath(path)) {
        return yield* refusal(
          writes
            ? `Refused: cannot ${tool} ${tool === 'write' ? 'to ' : ''}${path} during Terminal-Bench evaluation.`
            : `Refused: ${path} is hidden during Terminal-Bench evaluation.`,
        )
      }
      // Asked after the refusals, so that nobody has to approve a call that can't go ahead.
      yield* engine.permission.assert({ sessionID, action: tool, resources: [path], save: [path] })
      return { content: yield* toolWork((signal) => run({ sessionID, container, input, path, signal })) }
    }),
  }))

const refusal = (message: string) => new EngineToolError({ message })
