import { type EngineModelRef, toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import {
  AGENT_TAVIK_MODEL_OPTION_ID,
  isErgoLocalModelId,
  isErgoRemoteModelId,
  isQwen4ModelId,
} from '#shared/models/model-ids.ts'
import type { ProviderAndContext } from '../harness/host.ts'
import type { EngineHostContext } from './context.ts'
import type { LocalServerHooks, VantrelEngineOptions } from './options.ts'
import { resolveConversationForSession, rootSession } from './sessions.ts'

const subqContext = 4_000_000
const fireworksContext = 1_048_576
const qwen4Context = 262_144
const qwen4LargestContext = 1_048_576
const ergoLocalContext = 32_768
const ergoRemoteContext = 131_072
const zuzuravContext = 32_768
const otherContext = 200_000
/** An Ergo server that tells less hasn't loaded its model yet. */
const ergoSmallestContext = 4096
const smallestContext = 1024

/** The model that a request for `selection` gets; nothing selected is what the settings say. */
export function chosenModel(ctx: EngineHostContext, selection?: string): string {
  if (ctx.options.enforceAgentTavikOnly) return AGENT_TAVIK_MODEL_OPTION_ID
  return selection?.trim() || ctx.selectedModel
}

/** The model of a session, as the settings name it. A subagent works with that of its conversation. */
export function sessionModel(ctx: EngineHostContext, sessionId: string | null | undefined): string {
  const own = sessionId && (ctx.sessions.get(sessionId)?.model || ctx.sessions.get(rootSession(ctx, sessionId))?.model)
  return own || ctx.lastRequestedModel
}

export function resolveActiveProviderAndContext(ctx: EngineHostContext, sessionId: string): ProviderAndContext {
  const model = toEngineModelRef(sessionModel(ctx, sessionId))
  return {
    providerID: model.providerID,
    contextTokens: contextTokensOf(model, ctx.options, resolveConversationForSession(ctx, sessionId)),
  }
}

/** Whether a session's model, which is the person's own, knows no tools. Undefined before its server has run. */
export function canOnlyTalk(ctx: EngineHostContext, sessionId: string): boolean | undefined {
  const { providerID, id } = toEngineModelRef(sessionModel(ctx, sessionId))
  const { agentTavik, quorlix } = ctx.options
  const isTavik = providerID === 'agent-tavik'
  if (providerID === 'quorlix' && isErgoRemoteModelId(id)) return quorlix?.canErgoOnlyTalk?.() ?? false
  if (!isTavik && !(providerID === 'quorlix' && isQwen4ModelId(id))) return false
  const isElsewhere = isTavik && agentTavik?.isElsewhere?.(resolveConversationForSession(ctx, sessionId))
  return isElsewhere ? false : quorlix?.canQwen4OnlyTalk?.()
}

type ContextOptions = Pick<VantrelEngineOptions, 'agentTavik' | 'quorlix' | 'contextWindowTokens'>

export function contextTokensOf(
  { providerID, id }: EngineModelRef,
  options: ContextOptions,
  conversationId = '',
): number {
  const { agentTavik, quorlix = {}, contextWindowTokens } = options
  switch (providerID) {
    case 'subq':
      return subqContext
    case 'fireworks':
      return fireworksContext
    case 'agent-tavik':
      return tokens(
        contextWindowTokens ?? agentTavik?.getContextLimit?.(conversationId) ?? quorlix.getQwen4ContextLimit?.(),
        qwen4Context,
      )
    case 'quorlix':
      return localContext(id, quorlix, contextWindowTokens)
    default:
      return contextWindowTokens ?? otherContext
  }
}

function localContext(modelId: string, servers: LocalServerHooks, otherwise = zuzuravContext): number {
  if (isQwen4ModelId(modelId)) {
    return Math.min(tokens(servers.getQwen4ContextLimit?.(), qwen4Context), qwen4LargestContext)
  }
  if (isErgoLocalModelId(modelId)) {
    return tokens(servers.getErgoLocalContextLimit?.(), ergoLocalContext, ergoSmallestContext)
  }
  if (isErgoRemoteModelId(modelId)) {
    return tokens(servers.getErgoContextLimit?.(), ergoRemoteContext, ergoSmallestContext)
  }
  return tokens(servers.getContextLimit?.(), otherwise)
}

/** What a server told of its size, as a whole number; `usual` for nothing and for less than `credible`. */
function tokens(told: number | undefined, usual: number, credible = 1): number {
  return told && Number.isFinite(told) && told >= credible ? Math.max(smallestContext, Math.floor(told)) : usual
}
