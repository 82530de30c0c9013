import path from 'node:path'
import type { ToolCallEvent } from '#platform/engine/index.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { toHostMirrorPath } from '../container/host-mirror.ts'
import type { HarnessPluginContext } from '../context.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import type { ContainerBinding, ProviderAndContext } from '../host.ts'
import { resolveAgentProfile } from '../prompt/agent-profile.ts'
import { isLocalProvider } from '../prompt/model-label.ts'
import { toolsOfRole } from '../tools/agent-roles.ts'
import type { CallFacts } from './call-facts.ts'

/** Whose call it is, and where it works. */
export interface CallScene extends ProviderAndContext {
  readonly harness: HarnessPluginContext
  readonly sessionId: string
  readonly facts: CallFacts
  readonly state: HarnessSessionState
  /** In lower case. */
  readonly role: string
  /** All that the role may call by itself; undefined when it isn't restricted. */
  readonly roleTools: readonly string[] | undefined
  /** Null: on this computer. */
  readonly container: ContainerBinding | null
  /** The files that it works with lie on another computer. */
  readonly isRemote: boolean
  /** Equal for all calls of one answer: together they are one step. */
  readonly stepKey: string
}

export function callScene(
  harness: HarnessPluginContext,
  { agent, messageID, sessionID }: Readonly<ToolCallEvent>,
  facts: CallFacts,
): CallScene {
  const state = harness.sessionState(sessionID)
  const role = agent.trim().toLowerCase() || 'build'
  return {
    ...harness.providerAndContext(sessionID),
    harness,
    sessionId: sessionID,
    facts,
    state,
    role,
    roleTools: toolsOfRole(role),
    container: harness.host.getSessionContainer(sessionID),
    isRemote: isElsewhere(harness, sessionID),
    stepKey: messageID ? `msg:${messageID}` : `ctx:${state.contextTurnCount}`,
  }
}

export const isElsewhere = ({ host, neighbours }: HarnessPluginContext, sessionId: string): boolean =>
  Boolean(host.getSessionRemoteExecution?.(sessionId)) || (neighbours.isInVm?.(sessionId) ?? false)

/** Where a file that the model names lies on this computer. */
export const placeOf = ({ container, state }: CallScene, named: string): string =>
  path.resolve(state.cwd, container ? toHostMirrorPath(container, named) : named)

/** What `evaluateReadOnlySpin` has to know of a session. */
export function spinLimits({ contextTokens, providerID, role, roleTools, state }: CallScene) {
  const { readOnlySpinSteps } = resolveAgentProfile({ providerID, modelID: '', contextTokens, agentRole: role })
  return {
    consecutiveReadOnlySteps: state.consecutiveReadOnlySteps,
    softSpinCap: readOnlySpinSteps,
    enforceLocalCap: isLocalProvider(providerID) || contextTokens <= 32_768,
    isGoalModeTurn: state.isGoalModeTurn,
    isSpecialistRole: roleTools !== undefined,
    readOnlySpinCueAlreadySent: state.readOnlySpinCueSent,
  }
}

/** For what only helps: its failure costs the call a note, not its result. */
export async function helping<Value>(what: string, work: () => Promise<Value>): Promise<Value | undefined> {
  try {
    return await work()
  } catch (error) {
    logNonFatalError('toolExecuteHooks', error, what)
    return undefined
  }
}
