/*
 * Builds what the engine host needs to reach the models: a set of options, and a function that
 * makes the provider plugins for a given host. The options and both local providers share one
 * `hooks` object, so they get the same answers about the servers. Most values are passed as
 * functions and read at the call, which lets preferences, routes and served models change without
 * building anew. One function goes the other way: the Tavik provider registers how to forget
 * workspace files, and the options call it.
 */
import type { EnginePlugin } from '#platform/engine/index.ts'
import { hasAgentModel } from '#shared/contracts/local-model.ts'
import { readDesktopEnvConfig } from '../base/env/provider-env.ts'
import type { DesktopStore } from '../base/settings/desktop-store.ts'
import type { SecretSlot } from '../base/settings/secret-slot.ts'
import type { PluginHost, VantrelEngineOptions } from '../engine/options.ts'
import { formatExecutionHostChangedDelta } from '../exec/remote/execution-host-note.ts'
import type { SplitRouting } from '../exec/routing/split-routing.ts'
import { resolveHarnessConfig } from '../harness/core/harness-config.ts'
import { StreamLoopFilter } from '../harness/stream/stream-loop-filter.ts'
import type { PrefixRequest } from '../harness/turn/prompt-prefix.ts'
import type { InferenceTelemetry, StreamProgress } from '../host/ipc/telemetry.ts'
import { FireworksProvider } from '../inference/byok/fireworks-provider.ts'
import { SubqProvider } from '../inference/byok/subq-provider.ts'
import { createNeonCloudProvider } from '../inference/cloud/cloud-provider.ts'
import {
  FIREWORKS_API_KEY_SECRET_NAME,
  resolveEffectiveErgoEndpointUrl,
  resolveErgoApiKey,
  resolveFireworksApiKey,
  resolveSubqApiKey,
} from '../inference/provider-keys.ts'
import { QuorlixLocalProvider } from '../inference/quorlix/quorlix-provider.ts'
import type { ProviderStatuses } from '../inference/status/provider-statuses.ts'
import { TavikLocalProvider } from '../inference/tavik/tavik-provider.ts'
import { filterText, isEventStream } from '../local-servers/protocol/response-body.ts'
import { execCallWrapper } from '../local-servers/qwen4/exec-call-stream.ts'
import { expectedModel } from '../local-servers/qwen4/served-model.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import { findFallback } from './fallback-model.ts'
import { askErgoServer } from './invokes/provider-invokes.ts'
import { type LocalServers, promptAhead } from './local-servers.ts'

export interface ModelSources {
  readonly localServers: LocalServers
  readonly splitRouting: SplitRouting
  readonly store: DesktopStore
  readonly secret: (name: string) => SecretSlot
  readonly providers: ProviderStatuses
  readonly apiOrigin: string
  /** Null when nobody is signed in, or when the cloud isn't wanted. */
  readonly getCloudAuthHeader: () => Promise<string | null>
  /** Whose features hear how the models of this computer work. */
  readonly current: () => DesktopRuntime
}

export interface ModelOptions {
  readonly options: Pick<
    VantrelEngineOptions,
    | 'agentTavik'
    | 'quorlix'
    | 'forgetWorkspaceFiles'
    | 'resolveAgentTavikUnavailableFallback'
    | 'describeExecutionHostChange'
  >
  readonly plugins: (host: PluginHost) => readonly EnginePlugin[]
}

/** Which models answer the agents: their providers, and what the engine host itself asks of them. */
export function modelOptions(sources: ModelSources): ModelOptions {
  const { localServers, splitRouting, store, secret, providers, apiOrigin, current } = sources
  const { router } = splitRouting
  const { qwen4, zuzurav, facade } = localServers
  // A key written here wins over one of the same name in the facade, and a key that a provider
  // sets after spreading `hooks` wins over both.
  const hooks = {
    ...facade,
    // The preference for prewarming allows a start. With it off, a server that is ready already
    // still counts.
    mayStartQwen4: () => store.getPrefs().localModelPrewarm || qwen4.getServerSnapshot().state === 'ready',
    hasAgentModel: () => hasAgentModel(current().localModels.buildSnapshot()),
    getQwen4StartupStatus: () => qwen4.getStartupStatus(),
    getServedModel: () => qwen4.model,
    getQwen4ModelDisplayName: () => qwen4.modelName,
    getQwen4ContextLimit: () => qwen4.getEffectiveContextTokens(),
    // Has three answers: undefined while the model is the `expectedModel` object itself, compared
    // by identity, and otherwise true or false by whether it takes no tools.
    canQwen4OnlyTalk: () => (qwen4.model === expectedModel ? undefined : !qwen4.model.takesTools),
    askErgoServer: () => askErgoServer(current()),
    getErgoModel: () => providers.ergo.current.served,
    // Only an explicit false counts, so with nothing served the answer is false: not known to be
    // limited to talk.
    canErgoOnlyTalk: () => providers.ergo.current.served?.takesTools === false,
    // Turns null into undefined, so that an unknown limit has one form for the providers.
    getErgoContextLimit: () => providers.ergo.current.maxCtx ?? undefined,
    getQwen4PromptPrefix: (turn: PrefixRequest) => promptAhead(current(), turn),
  }
  // Telemetry reaches the host first and then the features. Stream progress goes to the features
  // alone, in place of any handler of that name from the host.
  const watched = (host: PluginHost) => ({
    ...host,
    onTelemetry(request: InferenceTelemetry) {
      host.onTelemetry(request)
      current().features.tell('onTelemetry', request)
    },
    onStreamProgress: (progress: StreamProgress) => current().features.tell('onStreamProgress', progress),
  })
  const harness = resolveHarnessConfig()
  // With the harness or its loop guard off this is a falsy value, and spreading that adds no key:
  // the provider gets no `guardAnswer` from here.
  const guardedBy = (host: PluginHost, limits?: { readonly isOfSmallModel: true }) =>
    harness.enabled && harness.streamLoopGuard && { guardAnswer: endLoops(host.onStreamLoopAborted, limits) }
  // Does nothing until the Tavik provider has registered its own function.
  let forgetWorkspaceFiles = (_sessionId: string) => {}
  return {
    options: {
      agentTavik: {
        resolveInferenceRoute: (conversationId) => router.resolveInferenceRoute(conversationId),
        isElsewhere: (conversationId) => router.isRemoteInferenceActive(conversationId),
        getContextLimit: (conversationId) => router.latestRoute(conversationId)?.contextLimit,
      },
      quorlix: hooks,
      // Has to stay a closure: passing the variable itself would hand over the empty function for
      // good, as the real one is assigned later.
      forgetWorkspaceFiles: (sessionId) => forgetWorkspaceFiles(sessionId),
      // Sources and hooks are merged into one object; where names are equal, the hooks win.
      resolveAgentTavikUnavailableFallback: (failure) => findFallback(failure, { ...sources, ...hooks }),
      describeExecutionHostChange: formatExecutionHostChangedDelta,
    },
    plugins: (host) => [
      createNeonCloudProvider({
        ...host,
        getApiOrigin: () => apiOrigin,
        // The harness tells more.
        includeDefaultSystemNotice: !harness.enabled,
        ...guardedBy(host),
      }),
      TavikLocalProvider({
        ...watched(host),
        ...guardedBy(host, { isOfSmallModel: true }),
        ...hooks,
        onRouteTelemetry: (route) => current().features.tell('onInferenceRoute', route),
        // The provider asks by session and the router by conversation, so the host translates. A
        // session without a conversation falls back to one fixed id instead of failing.
        resolveInferenceRoute: (sessionId) => router.resolveInferenceRoute(host.resolveConversationId(sessionId) ?? ''),
        getLatestRoute: (sessionId) => router.latestRoute(host.resolveConversationId(sessionId) ?? ''),
        getContextLimit: hooks.getQwen4ContextLimit,
        isVisionReady: () => qwen4.isVisionReady(),
        isMtpActive: () => qwen4.isMtpActive(),
        wrapExecCalls: execCallWrapper({ homeDir: localServers.places.homeDir, onReceipt: host.onClassEExecReceipt }),
        // The last registration wins: if plugins are made for a second host, its function replaces
        // the first one.
        registerWorkspaceContextClearer(clear) {
          forgetWorkspaceFiles = clear
        },
      }),
      QuorlixLocalProvider({
        ...watched(host),
        ...guardedBy(host, { isOfSmallModel: true }),
        ...hooks,
        // Context size and name come from the zuzurav server here, whereas the Tavik provider
        // above takes its limit from qwen4.
        getContextLimit: () => zuzurav.contextTokens,
        getModelDisplayName: () => zuzurav.modelName,
        isDuzezeActive: () => zuzurav.getServerSnapshot().duzezeActive,
        isDeterministic: process.env.VX_QUORLIX_DETERMINISTIC === '1',
        getReasoningEffort: () => store.getPrefs().localModelReasoningEffort,
        isQwen4VisionReady: () => qwen4.isVisionReady(),
        isQwen4MtpActive: () => qwen4.isMtpActive(),
        // Works from the preferences of the moment, so that a changed address needs no new
        // provider.
        resolveErgoServerBaseUrl: () => resolveEffectiveErgoEndpointUrl(store.getPrefs()),
        getErgoApiKey: () => resolveErgoApiKey(secret),
      }),
      SubqProvider({
        ...host,
        getApiKey: () => resolveSubqApiKey(secret),
        getBaseUrl: () => readDesktopEnvConfig().subqBaseUrl,
      }),
      FireworksProvider({
        ...host,
        // This resolver takes the slot itself and returns an object, of which only the key is
        // passed on. The Subq one gets the whole lookup function.
        getApiKey: () => resolveFireworksApiKey(secret(FIREWORKS_API_KEY_SECRET_NAME)).apiKey,
      }),
    ],
  }
}

/** An answer that only repeats itself is cut off. */
const endLoops = (onLoop: () => void, limits?: { readonly isOfSmallModel: true }) => (answer: Response) =>
  isEventStream(answer) ? filterText(answer, new StreamLoopFilter(onLoop, limits)) : answer
