import type { ToolCallEvent } from '#platform/engine/index.ts'
import { agentTavikProvider, localProvider } from '../prompt/model-label.ts'
import type { CallScene } from './call-scene.ts'

const gateway = 'call_dynamic_tool'
/** Agent Tavik has them in its own list. */
const tavikTools = ['tavik_ledger', 'todowrite', 'webfetch', 'websearch']

/**
 * Whether a call goes through the gateway, whose own call of the tool is judged then. Models often call a tool behind it by
 * its bare name: such a call is turned into one of the gateway.
 */
export function goesThroughGateway(
  { harness, providerID, role, roleTools, state }: CallScene,
  event: ToolCallEvent,
): boolean {
  const { calls, cfg, neighbours } = harness
  if (calls.isInner(event.id) || event.codemode || providerID === localProvider || !cfg.dynamicTools) return false
  if (roleTools && role !== 'worker') return false
  if (event.tool === gateway) return true
  if (providerID === agentTavikProvider && tavikTools.includes(event.tool)) return false

  const offered = state.lastSentParentForkSnapshot?.tools ?? {}
  if (event.tool in offered || !(gateway in offered)) return false
  const entry = neighbours.dynamicTools?.resolveDirectOffloadedTool(event.tool)
  if (!entry) return false
  event.input = { namespace: entry.namespace, toolName: entry.toolName, arguments: event.input }
  event.tool = gateway
  return true
}
