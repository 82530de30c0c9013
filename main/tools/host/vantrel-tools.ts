import { computerTools, identityTools } from './computer-tools.ts'
import type { HostBackend } from './host-backend.ts'
import { describeTool, type HostTool } from './host-tool.ts'
import { sessionTools } from './session-tools.ts'
import { swarmTools } from './swarm-tools.ts'
import { tavikTools } from './tavik-tools.ts'
import { ToolArguments } from './tool-arguments.ts'
import { changeTools, workspaceTools } from './workspace-tools.ts'

const tools: readonly HostTool[] = [
  ...[...identityTools, ...workspaceTools, ...sessionTools, ...changeTools, ...computerTools],
  ...[...tavikTools, ...swarmTools],
]

/** All that outside agents can do with this program, as MCP clients are told of it. */
export const vantrelMcpTools = tools.map(describeTool)

/**
 * Not for agents that work for one of ours: they would begin agents of their own without end, or make rules that answer the
 * person in a model's place.
 */
export const toolsHiddenFromChildren: ReadonlySet<string> = new Set([
  'CreateSession',
  'CreateWorkspace',
  'DelegateToExternalAgent',
  'RegisterFastPathRule',
])

/** Calls a tool. Fails with a message for the agent when it's unknown, when an argument is wrong or when the host fails. */
export async function handleBuiltinMcpToolCall(
  backend: HostBackend,
  name: string,
  given: unknown,
  workspace: string,
): Promise<object> {
  const tool = tools.find((each) => each.name === name)
  if (!tool) throw new Error(`Unknown Vantrel host control MCP tool: ${name}`)
  const answer = await tool.call(backend, new ToolArguments(given), workspace)
  return answer ?? { ok: false, error: `${name} is not configured on this host.` }
}
