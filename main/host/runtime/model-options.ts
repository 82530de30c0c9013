/*
 * Turns the local servers, the preferences and the secrets into the engine options that decide
 * which models answer. One set of hooks serves both the `quorlix` option and the two provider
 * plugins, so they reach the servers through the same facade. Addresses, keys and server states
 * are handed over as functions and read at the time of the call.
 */
import { Redacted } from 'effect'
import { ERGO_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { VantrelEngineOptions } from '../../engine/options.ts'
import { ERGO_API_KEY_SECRET_NAME, resolveEffectiveErgoEndpointUrl } from '../../inference/provider-keys.ts'
import { QuorlixLocalProvider } from '../../inference/quorlix/quorlix-provider.ts'
import { TavikLocalProvider } from '../../inference/tavik/tavik-provider.ts'
import { readDesktopEnvConfig } from '../base/provider-env.ts'
import type { SecretSlot } from '../base/secret-slot.ts'
import type { DesktopStore } from '../base/settings/desktop-store.ts'
import type { LocalServers } from './local-servers.ts'

interface ModelSources {
  readonly localServers: LocalServers
  readonly store: DesktopStore
  readonly secret: (name: string) => SecretSlot
}

/** Which models answer the agents. */
export function modelOptions({
  localServers: { qwen4, facade },
  store,
  secret,
}: ModelSources): Pick<VantrelEngineOptions, 'plugins' | 'quorlix' | 'resolveAgentTavikUnavailableFallback'> {
  // Reads the preferences at each call, so a changed address counts without building the options
  // again. An empty result also turns off the fallback below.
  const ergoUrl = () => resolveEffectiveErgoEndpointUrl(store.getPrefs())
  const hooks = {
    ...facade,
    // Arrow functions keep `qwen4` as the receiver; a bare method reference would lose its `this`.
    getQwen4StartupStatus: () => qwen4.getStartupStatus(),
    getQwen4ContextLimit: () => qwen4.getEffectiveContextTokens(),
  }
  return {
    quorlix: hooks,
    // Later spreads win: where `host` and `hooks` share a name, the provider gets the hook.
    plugins: (host) => [
      TavikLocalProvider({
        ...host,
        ...hooks,
        getContextLimit: hooks.getQwen4ContextLimit,
        isVisionReady: () => qwen4.isVisionReady(),
        isMtpActive: () => qwen4.isMtpActive(),
      }),
      QuorlixLocalProvider({
        ...host,
        ...hooks,
        isDeterministic: process.env.VX_QUORLIX_DETERMINISTIC === '1',
        getReasoningEffort: () => store.getPrefs().localModelReasoningEffort,
        isQwen4VisionReady: () => qwen4.isVisionReady(),
        isQwen4MtpActive: () => qwen4.isMtpActive(),
        resolveErgoServerBaseUrl: ergoUrl,
        // A stored key comes before the environment's. Only null or undefined moves on to the
        // second source.
        getErgoApiKey: () => secret(ERGO_API_KEY_SECRET_NAME).load() ?? ergoKeyOfEnvironment(),
      }),
    ],
    // A server that the person has named steps in when none on this computer can answer.
    resolveAgentTavikUnavailableFallback: async ({ localError }) =>
      ergoUrl() ? { fallbackModelId: ERGO_MODEL_OPTION_ID, routeLabel: 'Ergo', reason: localError } : null,
  }
}

function ergoKeyOfEnvironment(): string | null {
  const { ergoApiKey } = readDesktopEnvConfig()
  return ergoApiKey ? Redacted.value(ergoApiKey) : null
}
