/*
 * Turns the tools of externally registered namespaces into engine tools and sorts their permission
 * actions into the shared sets `mcp.denied`, `mcp.asking` and `mcp.free`. The action that goes
 * into a set at registration is the same string that is asserted when the tool is called. A call
 * passes the explicit denial, then the two-step approval, then, for language services, the opening
 * of its files; only after that is the engine's permission asserted and the tool run. A refusal in
 * the first three steps is an `EngineToolError` with a text that the model can act on.
 */
import { fileURLToPath } from 'node:url'
import { Effect } from 'effect'
import {
  EngineToolError,
  type EngineToolRegistry,
  type ToolContext,
  type ToolDefinition,
} from '#platform/engine/index.ts'
import { type JsonRecord, listOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { DynamicTool, DynamicToolEntry } from '../../tools/dynamic-tools.ts'
import { isElsewhere } from '../calls/call-scene.ts'
import type { HarnessPluginContext } from '../context.ts'
import { toolWork } from './tool-work.ts'

/**
 * Makes tools of the engine from the namespaces that are connected to the registry, and says anew which of them need the
 * person's approval.
 */
export function addConnectedTools(harness: HarnessPluginContext, registry: EngineToolRegistry): void {
  const { mcp, neighbours } = harness
  // The loop below only adds, so without this a tool that has moved from asking to free would
  // stand in both sets.
  for (const actions of [mcp.denied, mcp.asking, mcp.free]) actions.clear()
  const entries = neighbours.dynamicTools?.listNamespaces().flatMap(({ tools }) => tools) ?? []
  for (const { namespace: given, description, tools } of neighbours.dynamicTools?.getExternalNamespaceRegistrations() ??
    []) {
    const namespace = given.trim()
    // `||` and not `??`, so that a description of nothing but blanks also gets the fallback.
    const about = description?.trim() || `Connected MCP / dynamic namespace ${namespace}`
    registry.namespace({ name: namespace, description: about })
    for (const tool of tools) {
      const name = tool.name.trim()
      // Namespace and tool name are compared trimmed: a tool registered as ` search ` finds the
      // entry `search`. A tool without an entry gets neither an action nor a definition.
      const entry = entries.find((each) => each.namespace === namespace && each.toolName === name)
      if (!entry) continue
      const action = tool.permission ?? `mcp.${namespace}.${name}`
      // Denial comes first: an entry that is denied and also requires approval lands in
      // `mcp.denied` alone.
      const actions = entry.explicitlyDenied ? mcp.denied : entry.requiresApproval ? mcp.asking : mcp.free
      actions.add(action)
      registry.add(connectedTool(harness, entry, tool, action))
    }
  }
}

function connectedTool(
  harness: HarnessPluginContext,
  entry: DynamicToolEntry,
  tool: DynamicTool,
  action: string,
): ToolDefinition {
  const { cfg, diag, engine, sessionCwd } = harness
  const { namespace, toolName, targetId, explicitlyDenied, requiresApproval } = entry
  return {
    name: toolName,
    options: { namespace, permission: action, readOnly: tool.readOnly === true },
    description: tool.description,
    input: entry.inputSchema,
    execute: Effect.fnUntraced(function* (given: unknown, context: ToolContext) {
      const { sessionID, signal } = context
      // The two approval fields are split off here, so that they reach the permission check but
      // not the arguments of the tool.
      const { requestApproval, approvalReason, ...named } = recordOf(given) ?? {}
      const reason = trimmedTextOf(approvalReason)
      if (explicitlyDenied) {
        const message = `Permission denied: external MCP tool "${namespace}.${toolName}" is explicitly denied by policy.`
        return yield* new EngineToolError({ message })
      }
      // Both parts are needed at once. `requestApproval: true` with a reason of blanks is turned
      // back too, with the wording that asks for a reason.
      if (requiresApproval && cfg.mcpTwoStepApproval && !(requestApproval === true && reason)) {
        diag.mcpTwoStepEscalations += 1
        const message = secondStep(`${namespace}.${toolName}`, requestApproval === true)
        return yield* new EngineToolError({ message })
      }
      // This has to come before the assertion, so that the metadata and the tool both get the
      // opened paths and not those that the model wrote.
      const input = action === languageAction ? yield* openFiles(harness, context, named) : named
      const metadata = { namespace, toolName, input, ...(reason && { approvalReason: reason }) }
      // A failure here ends the generator, so `tool.execute` isn't reached after a refusal.
      yield* engine.permission.assert({ sessionID, action, resources: [targetId], save: [targetId], metadata, input })
      const answer = yield* toolWork(() => tool.execute(input, { sessionID, cwd: sessionCwd(sessionID), signal }))
      return typeof answer === 'string'
        ? { content: answer }
        : { content: answer.text, metadata: { ...answer.metadata } }
    }),
  }
}

/** Of our own language services, which read files on this computer. */
const languageAction = 'lsp'

/** Asks for the files that a call names, and gives the call with where they really lie. */
const openFiles = Effect.fnUntraced(function* (
  harness: HarnessPluginContext,
  context: ToolContext,
  { filePath, paths, ...input }: JsonRecord,
) {
  if (isElsewhere(harness, context.sessionID)) {
    const message = "Language services can't reach the computer where this session works. Use `grep` or `shell`."
    return yield* new EngineToolError({ message })
  }
  const open = (file: string) =>
    harness.engine.permission.openPath(context, 'read', file.startsWith('file://') ? fileURLToPath(file) : file)
  const file = trimmedTextOf(filePath)
  const files = listOf(paths, trimmedTextOf)
  // `filePath` and `paths` were taken out of `input` above, so they come back only in their opened
  // form, or not at all if they were empty. `Effect.forEach` goes through the list one by one and
  // stops at the first failure.
  return {
    ...input,
    ...(file && { filePath: yield* open(file) }),
    ...(files.length > 0 && { paths: yield* Effect.forEach(files, open) }),
  }
})

/** The model has to look for a way without such a tool, and to say why there is none, before the person is asked. */
const secondStep = (tool: string, isRequested: boolean) => `<system-reminder>
${
  isRequested
    ? `External MCP tool "${tool}" requires a non-empty \`approvalReason\` alongside \`requestApproval: true\`.`
    : `External MCP tool "${tool}" is not allowlisted as read-only and requires explicit confirmation before prompting the user.`
}
1. First check whether a read-only MCP query tool or local workspace inspection can answer or verify the step without external side effects.
2. If "${tool}" is genuinely required, immediately retry \`call_dynamic_tool\` with \`requestApproval: true\` and \`approvalReason\` summarizing the exact side effect for the user.
</system-reminder>`
