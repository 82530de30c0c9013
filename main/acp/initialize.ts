import { type JsonRecord, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import type { Greeting } from './schema/agent-methods.ts'

/** How an agent speaks and what it can do, in words that both generations of the protocol share. */
export interface AgentTraits {
  readonly generation: 1 | 2
  readonly name: string
  readonly canLoad: boolean
  readonly canResume: boolean
  readonly takesFolders: boolean
  readonly takesImages: boolean
  /** Files inside a prompt. */
  readonly takesResources: boolean
  readonly takesHttpServers: boolean
  /** What the agent says of itself beyond the protocol. */
  readonly extras: JsonRecord
  /** The whole answer. */
  readonly answer: JsonRecord
}

/** Offers both generations at once; the agent's answer decides. */
export function initializeParams(): Greeting {
  const info = { name: 'vantrel', version: '1.0.0' }
  const capabilities = {
    elicitation: { form: {}, url: {} },
    session: { promptSuggestions: { image: {}, embeddedContext: {} } },
  }
  const clientCapabilities = { fs: { readTextFile: true, writeTextFile: true }, ...capabilities }
  return { protocolVersion: 2, info, capabilities, clientInfo: info, clientCapabilities }
}

export function readTraits(value: unknown): AgentTraits {
  const answer = recordOf(value) ?? {}
  const generation = readGeneration(answer)
  const [own, other] = generation === 2 ? [answer.info, answer.agentInfo] : [answer.agentInfo, answer.info]
  const name = textOf((recordOf(own) ?? recordOf(other))?.name) ?? ''
  const traits = generation === 2 ? readNew(recordOf(answer.capabilities)) : readOld(recordOf(answer.agentCapabilities))
  return { generation, name, ...traits, answer }
}

function readGeneration(answer: JsonRecord): 1 | 2 {
  const version = numberOf(answer.protocolVersion)
  if (version !== undefined && version >= 2) return 2
  if (version !== undefined && version <= 1) return 1
  return 'info' in answer || 'capabilities' in answer ? 2 : 1
}

function readNew(capabilities: JsonRecord = {}) {
  const session = recordOf(capabilities.session)
  const prompt = recordOf(session?.prompt)
  return {
    canLoad: session !== undefined,
    canResume: session !== undefined,
    takesFolders: has(session?.additionalDirectories),
    takesImages: has(prompt?.image),
    takesResources: has(prompt?.embeddedContext),
    takesHttpServers: has(recordOf(session?.mcp)?.http),
    extras: recordOf(capabilities._meta) ?? {},
  }
}

function readOld(capabilities: JsonRecord = {}) {
  const session = recordOf(capabilities.sessionCapabilities)
  const prompt = recordOf(capabilities.promptCapabilities)
  return {
    canLoad: capabilities.loadSession === true,
    canResume: has(session?.resume),
    takesFolders: has(session?.additionalDirectories),
    takesImages: prompt?.image === true,
    takesResources: prompt?.embeddedContext === true,
    takesHttpServers: recordOf(capabilities.mcpCapabilities)?.http === true,
    extras: recordOf(capabilities._meta) ?? {},
  }
}

/** An empty record says yes, too. */
const has = (flag: unknown) => flag !== undefined && flag !== null && flag !== false
