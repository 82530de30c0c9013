/*
 * Registers one provider with one model in the engine and makes its requests cancellable. The
 * transform supplies the address, while the hook, limited to this provider, ties each HTTP request
 * to its session's canceller.
 */
import { Effect } from 'effect'
import { defaultModel, define, emptyProvider } from '#platform/engine/index.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { PluginHost } from '../../engine/plugin-host.ts'

/**
 * Takes the parts around the first slash: `a/b` gives `a` and `b`, and anything after a second
 * slash would be dropped.
 */
const [providerID = '', modelID = ''] = AGENT_TAVIK_MODEL_OPTION_ID.split('/')

/** Agent Tavik on a chat-completions server that already runs. */
export const plainProvider = (host: PluginHost, server: string) =>
  define({
    id: 'vantrel.provider.plain',
    effect: (engine) =>
      Effect.gen(function* () {
        yield* engine.provider.transform((providers) =>
          providers.add({
            ...emptyProvider(providerID),
            settings: { baseURL: `${server.replace(/\/+$/, '')}/v1`, apiKey: '' },
            models: [defaultModel(providerID, modelID)],
          }),
        )
        engine.session.hook(
          'http.request',
          (event) => {
            // A request's signal can't be replaced in place, hence the copy. Either the engine's
            // own signal or the session's canceller ends it.
            const stop = new AbortController()
            const { request } = event
            event.request = new Request(request, { signal: AbortSignal.any([request.signal, stop.signal]) })
            host.registerActiveStreamCanceller(event.sessionID, () => stop.abort())
          },
          { providerID },
        )
      }),
  })
