/*
 * Recognises tool calls that hand work to another coding agent and reads from them which agent is
 * meant and how freely it may work. A call arrives either under a delegate tool's own name or
 * through a gateway, whose arguments name the real tool. Both ways end in the same reading of
 * target and mode, so they give the same shape of answer. Names are compared in lower case, so the
 * lists must be written that way too.
 */
import { type JsonRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { callInput, firstNonEmptyString } from '../../harness/core/tool-calls.ts'

/** Where another coding agent works, from the least risky on. */
export const delegateModeRanks = { read_only: 1, worktree_patch: 2, in_place: 3 } as const
export type DelegateMode = keyof typeof delegateModeRanks

/** A tool call that hands work to another coding agent, or only asks how one is doing. */
export interface DelegateToolCall {
  readonly target: 'antigravity' | 'claude' | 'external'
  readonly mode: DelegateMode
  readonly isStatusOnly: boolean
}

const delegateTools = [
  'delegate_agent',
  'delegate_antigravity',
  'delegate_claude',
  'external_agents.delegate_antigravity',
  'external_agents.delegate_claude',
]
const innerDelegateTools = ['delegate_agent', 'delegate_antigravity', 'delegate_claude', 'delegatetoexternalagent']
const statusTools = ['getexternaldelegatesstatus', 'delegates_status']

export const isDelegateTool = (tool: string): boolean => delegateTools.includes(tool)

/** Tools of servers come through a gateway, which names them in its arguments. */
export const isGatewayCall = (tool: string): boolean =>
  tool === 'call_dynamic_tool' || tool.startsWith('mcp.') || tool.includes('_mcp_')

export const gatewayTarget = (input: JsonRecord) => ({
  namespace: trimmedTextOf(input.namespace)?.toLowerCase() ?? '',
  toolName: trimmedTextOf(input.toolName)?.toLowerCase() ?? '',
  arguments: recordOf(input.arguments) ?? input,
})

/**
 * Anything unknown or missing becomes worktree_patch, the middle rank, so a misspelt in_place
 * doesn't gain the riskier mode.
 */
export function normalizeDelegateMode(mode: unknown): DelegateMode {
  switch (trimmedTextOf(mode)?.toLowerCase()) {
    case 'read_only':
    case 'plan':
    case 'readonly':
      return 'read_only'
    case 'in_place':
    case 'inplace':
      return 'in_place'
    default:
      return 'worktree_patch'
  }
}

/**
 * A stated mode wins: with mode plan, worktree false still gives read_only.
 */
export const delegateModeOf = (input: JsonRecord): DelegateMode =>
  trimmedTextOf(input.mode) === undefined && input.worktree === false ? 'in_place' : normalizeDelegateMode(input.mode)

export function detectDelegateToolCall(toolName: string, given: unknown): DelegateToolCall | null {
  const tool = toolName.trim().toLowerCase()
  const input = callInput(given)
  if (isDelegateTool(tool)) return { ...targetAndMode(tool, input), isStatusOnly: false }
  if (!isGatewayCall(tool)) return null
  const inner = gatewayTarget(input)
  // Any tool in the external_agents namespace counts, while a status tool named elsewhere doesn't
  // unless the outer name matches.
  const isDelegation =
    inner.namespace === 'external_agents' ||
    innerDelegateTools.includes(inner.toolName) ||
    /delegate_(antigravity|claude)/.test(tool)
  if (!isDelegation) return null
  return {
    ...targetAndMode(inner.toolName || tool, inner.arguments),
    isStatusOnly: statusTools.includes(inner.toolName),
  }
}

/**
 * The target argument outranks the tool name, so delegate_claude with target agy is read as
 * antigravity.
 */
const targetAndMode = (name: string, input: JsonRecord) => ({
  target: targetNamed(firstNonEmptyString(input, 'target') || name),
  mode: delegateModeOf(input),
})

/**
 * Antigravity is tested first, so a text that names both gives that.
 */
function targetNamed(text: string): DelegateToolCall['target'] {
  const name = text.toLowerCase()
  if (name === 'agy' || name.includes('antigravity')) return 'antigravity'
  return name.includes('claude') ? 'claude' : 'external'
}
