import { type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import type { Greeting } from './schema/agent-methods.ts'

/** How an agent speaks and what it can do, in words that both generations of the protocol share. */
export interface AgentTraits {
  readonly generation: 1 | 2
  readonly name: string
  readonly supports: (ability: Ability) => boolean
  readonly authMethods: readonly AuthMethod[]
  /** What the agent says of itself beyond the protocol. */
  readonly extras: JsonRecord
  /** The whole answer. */
  readonly answer: JsonRecord
}

export type Ability = keyof typeof abilities

/** A way to sign in. */
export interface AuthMethod {
  readonly id: string
  readonly name: string
  readonly description?: string
  /** `agent`: it does so by itself; `terminal`: its program does, when it's started with these words and variables. */
  readonly type: string
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string>>
}

/** Where an agent says that it can do something: in the first generation, and in the second. */
const abilities = {
  loadSession: ['loadSession', 'session'],
  'session.list': ['sessionCapabilities.list', 'session'],
  'session.resume': ['sessionCapabilities.resume', 'session'],
  'session.close': ['sessionCapabilities.close', 'session'],
  'session.title': ['sessionCapabilities.title', 'session'],
  'session.fork': ['sessionCapabilities.fork', 'session.fork'],
  'session.delete': ['sessionCapabilities.delete', 'session.delete'],
  'session.archive': ['sessionCapabilities.archive', 'session.archive'],
  'session.options': ['sessionCapabilities.options', 'session.options'],
  'session.additionalDirectories': ['sessionCapabilities.additionalDirectories', 'session.additionalDirectories'],
  'prompt.image': ['promptCapabilities.image', 'session.prompt.image'],
  'prompt.audio': ['promptCapabilities.audio', 'session.prompt.audio'],
  'prompt.embeddedContext': ['promptCapabilities.embeddedContext', 'session.prompt.embeddedContext'],
  'mcp.http': ['mcpCapabilities.http', 'session.mcp.http'],
  'mcp.sse': ['mcpCapabilities.sse', 'session.mcp.sse'],
  'mcp.acp': ['mcpCapabilities.acp', 'session.mcp.acp'],
  'auth.logout': ['auth.logout', 'auth.logout'],
  'auth.status': ['auth.status', 'auth.status'],
  providers: ['providers', 'providers'],
} as const

/** Offers both generations at once; the agent's answer decides. */
export function buildInitializeParams(): Greeting {
  const info = { name: 'vantrel', version: '1.0.0' }
  const capabilities = {
    elicitation: { form: {}, url: {} },
    session: { promptSuggestions: { image: {}, embeddedContext: {} } },
  }
  const clientCapabilities = { fs: { readTextFile: true, writeTextFile: true }, ...capabilities }
  return { protocolVersion: 2, info, capabilities, clientInfo: info, clientCapabilities }
}

export function normalizeInitializeResult(value: unknown): AgentTraits {
  const answer = recordOf(value) ?? {}
  const generation = detectProtocolGeneration(answer)
  const [info, capabilities] =
    generation === 2
      ? [answer.info ?? answer.agentInfo, answer.capabilities]
      : [answer.agentInfo ?? answer.info, answer.agentCapabilities]
  const supports = (ability: Ability) => {
    // Whoever tells ways to sign in can also sign out again.
    if (ability === 'auth.logout' && generation === 2 && Array.isArray(answer.authMethods)) return true
    const path = abilities[ability][generation - 1] ?? ''
    const flag = path.split('.').reduce<unknown>((record, name) => recordOf(record)?.[name], capabilities)
    return flag !== undefined && flag !== null && flag !== false // an empty record says yes, too
  }
  return {
    generation,
    name: textOf(recordOf(info)?.name) ?? '',
    supports,
    authMethods: listOf(answer.authMethods, normalizeAuthMethod),
    extras: recordOf(recordOf(capabilities)?._meta) ?? {},
    answer,
  }
}

function detectProtocolGeneration(answer: JsonRecord): 1 | 2 {
  const version = numberOf(answer.protocolVersion)
  if (version !== undefined && version >= 2) return 2
  if (version !== undefined && version <= 1) return 1
  return 'info' in answer || 'capabilities' in answer ? 2 : 1
}

function normalizeAuthMethod(value: unknown): AuthMethod | undefined {
  const method = recordOf(value)
  const id = textOf(method?.methodId) ?? textOf(method?.id)
  if (!method || id === undefined) return undefined
  const variables = Array.isArray(method.env)
    ? listOf(method.env, recordOf).map((variable) => [variable.name, variable.value])
    : Object.entries(recordOf(method.env) ?? {})
  return {
    id,
    name: textOf(method.name) ?? id,
    description: textOf(method.description),
    type: textOf(method.type) ?? 'agent',
    args: listOf(method.args, textOf),
    env: Object.fromEntries(variables.filter((variable) => variable.every((part) => typeof part === 'string'))),
  }
}
