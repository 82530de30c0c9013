import { engineNames, modelFetch } from '#platform/engine/index.ts'
import { cloudProviderId } from '#shared/models/cloud-models.ts'
import { type EngineModelRef, toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { isQwen4ModelId } from '#shared/models/model-ids.ts'
import { isLoopbackHost } from '#shared/net/loopback.ts'
import { resolveCloudInferenceUrl } from '../../inference/cloud/inference-url.ts'
import { prewarmPrefix, readingLimitMs } from '../../local-servers/qwen4/prefix-prewarm.ts'
import { refreshAuthHeader } from '../auth.ts'
import type { EngineHostContext, PrewarmResult } from '../context.ts'
import { chosenModel, contextTokensOf } from '../models.ts'
import { isAnyTurnActive } from './active-turn.ts'

export interface PrewarmOptions {
  /** Instead of the selected one. */
  readonly model?: string
  /** Also when it was done a moment ago. */
  readonly force?: boolean
  readonly timeoutMs?: number
}

const usualCooldownMs = 60_000
const shortestTimeoutMs = 250
const longestTimeoutMs = 15_000
const headers = { 'x-vantrel-client': engineNames.clientID, 'x-vantrel-prewarm': '1' }

/**
 * Before a prompt comes, the place that will answer it is made ready: a local server reads the beginning that all prompts
 * share, to the cloud a connection is opened. Nothing depends on it, so nothing here fails.
 */
export async function prewarmInferenceConnection(
  ctx: EngineHostContext,
  options: PrewarmOptions = {},
): Promise<PrewarmResult> {
  if (isClosed(ctx)) return skipped('closed')
  const model = toEngineModelRef(chosenModel(ctx, options.model))
  const isTavik = model.providerID === 'agent-tavik'
  // The cloud steps in where Agent Tavik has no model.
  const isForCloud = isTavik && ctx.authHeader !== null && ctx.options.quorlix?.hasAgentModel?.() === false
  if (model.providerID === cloudProviderId || isForCloud) return prewarmCloud(ctx, options)
  return isTavik || isQwen4ModelId(model.id) ? prewarmLocalPrefix(ctx, model, options) : skipped('local_model')
}

/** A person's prompt goes first. */
export function abortLocalPrefixPrewarm(ctx: EngineHostContext): void {
  ctx.prewarms.local?.abort('qwen4_prewarm_preempted_by_user_turn')
  ctx.prewarms.local = null
}

/** Any answer will do, also a refusal: the connection stands. */
async function prewarmCloud(ctx: EngineHostContext, options: PrewarmOptions): Promise<PrewarmResult> {
  const authorization = ctx.authHeader ?? (await refreshAuthHeader(ctx, { force: false }).catch(() => null))?.trim()
  if (ctx.requireAuth && !authorization) return skipped('unauthenticated')
  const endpoint = resolveCloudInferenceUrl(ctx.options.apiOrigin, ctx.options.inferenceUrl)
  return warm(ctx, endpoint, options, async () => {
    const { status } = await send(endpoint, {
      method: 'OPTIONS',
      headers: authorization ? { ...headers, authorization } : headers,
      signal: timeLimit(options.timeoutMs ?? 5000),
    })
    return { ok: true, status }
  })
}

async function prewarmLocalPrefix(
  ctx: EngineHostContext,
  model: EngineModelRef,
  options: PrewarmOptions,
): Promise<PrewarmResult> {
  const { agentTavik, quorlix } = ctx.options
  const startServer = agentTavik?.ensureQwen4ServerBaseUrl ?? quorlix?.ensureQwen4ServerBaseUrl
  const promptPrefix = quorlix?.getQwen4PromptPrefix
  if (!startServer || !promptPrefix || quorlix.mayStartQwen4?.() === false) return skipped('local_model')
  if (isAnyTurnActive(ctx)) return skipped('in_flight')

  const startedAt = performance.now()
  const server = await startServer().then(localServerRoot, () => null)
  if (isClosed(ctx)) return skipped('closed', startedAt)
  if (isAnyTurnActive(ctx)) return skipped('in_flight', startedAt)
  if (!server) return skipped('offline', startedAt)

  const stop = new AbortController()
  return warm(
    ctx,
    `${server}/v1/prefix/prewarm of ${ctx.cwd}`,
    options,
    async () => {
      abortLocalPrefixPrewarm(ctx) // of another folder
      ctx.prewarms.local = stop
      const limit = options.timeoutMs ? timeLimit(options.timeoutMs) : AbortSignal.timeout(readingLimitMs)
      const signal = AbortSignal.any([stop.signal, ctx.closing.signal, limit])
      const contextTokens = contextTokensOf(model, ctx.options)
      return prewarmPrefix(server, promptPrefix({ cwd: ctx.cwd, model, contextTokens }), signal)
    },
    stop.signal,
  )
}

/** Only a server on this computer gets the prompt. */
function localServerRoot(baseUrl: string): string | null {
  const url = URL.parse(baseUrl)
  if (url?.protocol !== 'http:' || !isLoopbackHost(url.hostname)) return null
  return url.origin + url.pathname.replace(/(\/v1)?(\/chat\/completions)?\/*$/, '')
}

/** One at a time of each, and none soon after one that worked. */
async function warm(
  ctx: EngineHostContext,
  goal: string,
  { force }: PrewarmOptions,
  request: () => Promise<Pick<Response, 'ok' | 'status'>>,
  preempted?: AbortSignal,
): Promise<PrewarmResult> {
  const { lastAt, running } = ctx.prewarms
  const begun = running.get(goal)
  if (begun) return begun
  const age = Date.now() - (lastAt.get(goal) ?? 0)
  if (!force && age < (ctx.options.prewarmCooldownMs ?? usualCooldownMs)) return skipped('cooldown')

  const startedAt = performance.now()
  const result = request().then(
    ({ ok, status }): PrewarmResult => {
      if (!ok) return { ...skipped('offline', startedAt), status }
      lastAt.set(goal, Date.now())
      return { warmed: true, status, elapsedMs: since(startedAt) }
    },
    () => skipped(isClosed(ctx) ? 'closed' : preempted?.aborted ? 'in_flight' : 'offline', startedAt),
  )
  running.set(goal, result)
  return result.finally(() => running.delete(goal))
}

/** As the model requests go out, whose connections it shares; a connection stays open when the answer was read. */
async function send(url: string, init: RequestInit): Promise<Response> {
  const response = await modelFetch(url, init)
  await response.arrayBuffer()
  return response
}

const skipped = (skippedReason: PrewarmResult['skippedReason'], startedAt = performance.now()): PrewarmResult => ({
  warmed: false,
  skippedReason,
  elapsedMs: since(startedAt),
})

const since = (startedAt: number) => Math.round((performance.now() - startedAt) * 100) / 100
const timeLimit = (ms: number) =>
  AbortSignal.timeout(Math.min(Math.max(Math.trunc(ms), shortestTimeoutMs), longestTimeoutMs))
const isClosed = (ctx: EngineHostContext) => ctx.closing.signal.aborted
