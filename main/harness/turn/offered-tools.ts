import type { JsonSchema, RegisteredTool, SessionHooks } from '#platform/engine/index.ts'
import { toolParameters } from '#platform/engine/model/tool-parameters.ts'
import { smallWindow } from '#shared/models/small-window.ts'
import { staticCoreTools } from '../../tools/dynamic-tools.ts'
import { estimateTokensFromChars } from '../core/tokens.ts'
import { jsonLength } from '../core/tool-results.ts'
import { agentTavikProvider, isLocalProvider } from '../prompt/model-label.ts'

/** As a hook gets them: by name, in the order in which they are sent. */
export type OfferedTools = SessionHooks['context']['tools']

export interface ToolChoice {
  readonly providerID: string
  readonly modelID: string
  readonly contextTokens: number
  readonly role: string
  /** Edits are made with `patch`. */
  readonly usesPatch: boolean
  readonly dynamicTools: boolean
  readonly ackNotification: boolean
  /** Some other coding agent is switched on. */
  readonly hasDelegates: boolean
  /** `websearch` has somebody to ask. */
  readonly canSearch: boolean
  /** Namespaces of the program's own; all others are MCP servers that the person has connected. */
  readonly ownNamespaces: ReadonlySet<string>
}

export interface ChosenTools {
  readonly tools: OfferedTools
  /** `whole`: all other tools are behind it. `servers`: those of MCP servers, since their list would be too long. */
  readonly gateway?: 'whole' | 'servers'
}

const gatewayTools: readonly string[] = ['get_dynamic_tools', 'call_dynamic_tool']
/** A window from this size on has room for the catalogue that the gateway needs. */
const gatewayWindow = 65_536
const tinyWindow = 8192
/** Of the window, for tools of MCP servers. */
const largestShare = 1 / 8

/** For subagents, scripts and searches: they come with the gateway or not at all. */
const notLocal: readonly string[] = [
  ...['ack_notification', 'search_conversations', 'workspace_map', 'execute_batch', 'execute', 'subagent', 'skill'],
]

/**
 * Which tools a model is told of. The program's own come first, always in the same order, and those of MCP servers last: a
 * server that connects late then voids nothing of what a provider remembers of the prompt.
 */
export function chooseTools(offered: OfferedTools, known: readonly RegisteredTool[], choice: ToolChoice): ChosenTools {
  const kinds = new Map(known.map((tool) => [tool.id, kindOf(tool, choice.ownNamespaces)]))
  const names = Object.keys(offered).sort()
  const of = (kind: ToolKind) => names.filter((name) => (kinds.get(name) ?? 'own') === kind)
  const hasGateway = choice.dynamicTools && gatewayTools.every((name) => name in offered)
  const isLocal = isLocalProvider(choice.providerID)
  const isWhole = hasGateway && (!isLocal || hasRoomForGateway(choice))

  const general = of('own').filter((name) => !gatewayTools.includes(name) && isMeant(name, offered, choice))
  const own = isLocal
    ? general.filter((name) => isForLocal(name, choice.contextTokens))
    : general.filter((name) => !isWhole || staticCoreTools.has(name) || name === 'delegate_agent')
  if (isWhole) return { tools: pick(offered, [...own, ...gatewayTools].sort()), gateway: 'whole' }

  const servers = of('server')
  const size = estimateTokensFromChars(servers.reduce((sum, name) => sum + sizeOf(name, offered[name]!), 0))
  if (hasGateway && size > choice.contextTokens * largestShare) {
    const tools = pick(offered, [...own, ...gatewayTools])
    const lookup = tools.get_dynamic_tools!
    const description = `${lookup.description}\nTools of these servers: ${serversOf(servers, known)}.`
    return { tools: { ...tools, get_dynamic_tools: { ...lookup, description } }, gateway: 'servers' }
  }
  return { tools: pick(offered, [...own, ...(isLocal ? [] : of('namespace')), ...servers]) }
}

const hasRoomForGateway = ({ providerID, contextTokens }: Pick<ToolChoice, 'providerID' | 'contextTokens'>) =>
  !isLocalProvider(providerID) || (providerID === agentTavikProvider && contextTokens >= gatewayWindow)

/** `server`: of an MCP server. `namespace`: of a part of the program that groups its tools. */
type ToolKind = 'own' | 'server' | 'namespace'

function kindOf({ options }: RegisteredTool, ownNamespaces: ReadonlySet<string>): ToolKind {
  if (!options?.namespace) return 'own'
  const isServer = options.permission?.startsWith('mcp.') && !ownNamespaces.has(options.namespace)
  return isServer ? 'server' : 'namespace'
}

/** In place of a catalogue, for which a small window has no room. */
function serversOf(names: readonly string[], known: readonly RegisteredTool[]): string {
  const servers = known.flatMap(({ id, options }) => (names.includes(id) && options?.namespace) || [])
  return [...new Set(servers)].sort().join(', ')
}

/** Whether the role and the model may have it at all. */
function isMeant(name: string, offered: OfferedTools, choice: ToolChoice): boolean {
  const { role, usesPatch } = choice
  if (name.startsWith('__vx_container_')) return false
  switch (name) {
    case 'bash':
      return !('shell' in offered)
    case 'edit':
    case 'write':
      return !usesPatch
    case 'patch':
      return usesPatch
    case 'question':
    case 'subagent':
      return role !== 'worker'
    case 'tavik_ledger':
      return choice.providerID === agentTavikProvider
    case 'delegate_agent':
      return choice.hasDelegates
    case 'websearch':
      return choice.canSearch
    case 'ack_notification':
      return choice.ackNotification && role !== 'worker' && canAcknowledge(choice)
    default:
      return true
  }
}

const canAcknowledge = ({ providerID, modelID }: ToolChoice) => providerID === 'vantrel' || /gemini/i.test(modelID)

function isForLocal(name: string, window: number): boolean {
  if (notLocal.includes(name)) return false
  if (window <= smallWindow && name.startsWith('memory_')) return false
  return window > tinyWindow || !['question', 'webfetch', 'websearch'].includes(name)
}

const pick = (offered: OfferedTools, names: readonly string[]): OfferedTools =>
  Object.fromEntries(names.map((name) => [name, offered[name]!]))

/** As they go out. */
export const parametersOf = (tool: OfferedTools[string]): JsonSchema => toolParameters(tool.input)

const sizes = new WeakMap<object, number>()

/** In characters. The schema of a tool stays the same object from request to request. */
export function sizeOf(name: string, { description, input }: OfferedTools[string]): number {
  let size = sizes.get(input)
  if (size === undefined) {
    size = jsonLength(toolParameters(input))
    sizes.set(input, size)
  }
  return size + name.length + description.length + 70 // the words around them
}
