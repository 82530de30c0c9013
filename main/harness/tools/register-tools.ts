import { Effect } from 'effect'
import type { PluginHandle, ToolDefinition } from '#platform/engine/index.ts'
import { recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { batchTool } from '../batch/batch-tool.ts'
import { containerTools } from '../container/container-tools.ts'
import type { HarnessPluginContext } from '../context.ts'
import { defineAgentRoles } from './agent-roles.ts'
import { addConnectedTools } from './connected-tools.ts'
import { delegateTool } from './delegate-tool.ts'
import { syncDynamicTools } from './dynamic-tools.ts'
import { gatewayTools } from './gateway-tools.ts'
import { createMemoryTools } from './memory-tools.ts'
import { conversationSearchTool, openSealedTranscripts } from './past-chat-tools.ts'
import { extendSubagentTool } from './subagent-tool.ts'
import { tavikLedgerTool } from './tavik-ledger-tool.ts'
import { acknowledgeTool, todoTool } from './turn-tools.ts'
import { createReadPdfTool, workspaceMapTool } from './workspace-tools.ts'

/** Each gives the tools that can be offered now: none without what they work with. */
const toolGroups: readonly ((harness: HarnessPluginContext) => readonly ToolDefinition[])[] = [
  createMemoryTools,
  conversationSearchTool,
  workspaceMapTool,
  createReadPdfTool,
  tavikLedgerTool,
  delegateTool,
  acknowledgeTool,
  gatewayTools,
  todoTool,
  batchTool,
]

/** Brings the harness's tools and agent roles to the engine. */
export const registerHarnessTools = Effect.fnUntraced(function* (harness: HarnessPluginContext) {
  const { engine } = harness
  const offered = toolGroups.flatMap((group) => group(harness)).map((tool) => asking(engine, tool))
  // Those for containers stand in for the engine's own, whose permission was asked already.
  const tools = [...offered, ...containerTools(harness)]
  yield* engine.tool.transform((registry) => {
    const known = new Set(registry.list().map(({ id }) => id))
    for (const tool of tools) if (!known.has(tool.name)) registry.add(tool)
    openSealedTranscripts(harness, registry)
    extendSubagentTool(registry)
    addConnectedTools(harness, registry)
  })
  yield* syncDynamicTools(harness)
  yield* defineAgentRoles(harness)
})

/** A role that may not use a tool doesn't see it, but may call it all the same. */
const asking = ({ permission }: PluginHandle, tool: ToolDefinition): ToolDefinition => ({
  ...tool,
  execute: (input, context) => {
    const { sessionID } = context
    const task = trimmedTextOf(recordOf(input)?.description)
    const metadata = { input, readOnly: tool.options?.readOnly === true }
    return permission
      .assert({ sessionID, action: tool.name, resources: task ? [task] : [], save: ['*'], metadata })
      .pipe(Effect.flatMap(() => tool.execute(input, context)))
  },
})
