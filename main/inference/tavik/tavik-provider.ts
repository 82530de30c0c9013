/*
 * Builds an engine plugin that adds one provider with a single model and hands one TavikRequests
 * instance to the shared request hooks. The model's record is made from the current options when
 * the provider is added, and made again from the session's latest route, if there is one, when the
 * model is resolved. In scaffold mode a record without tools and a fixed session title take their
 * place.
 */
import { Effect } from 'effect'
import { define, type EnginePlugin, type PluginHandle, type SessionHooks } from '#platform/engine/index.ts'
import { clampQwen4ContextLimit } from '../../local-servers/protocol/qwen4-limits.ts'
import { tellsNoSize } from '../../local-servers/qwen4/served-model.ts'
import { nameByFirstPrompt } from '../kit/chat-title.ts'
import { handleRequests } from '../kit/hooks.ts'
import { buildProviderInfo, buildProviderModelInfo } from '../kit/provider-records.ts'
import { followWorkspaceFiles } from '../kit/workspace-files.ts'
import { isScaffold, type TavikProviderOptions } from './options.ts'
import { TavikRequests } from './tavik-requests.ts'

const providerID = 'agent-tavik'
const identity = { providerID, id: 'agent-tavik', name: 'Agent Tavik' }

/**
 * Agent Tavik, the program's own agent. Its model is Qwen4 35B-A3B, or whatever lies in its place, on this computer or on
 * another one that the person has chosen.
 */
export function TavikLocalProvider(options: TavikProviderOptions): EnginePlugin {
  return define({
    id: 'vantrel.provider.agent-tavik',
    effect: Effect.fnUntraced(function* (engine) {
      const files = followWorkspaceFiles(engine)
      // The object that clears a session's files is the one TavikRequests reports to, so both work
      // on the same state.
      options.registerWorkspaceContextClearer?.(files.clearSession)
      const requests = new TavikRequests(options, files, (sessionId) =>
        Effect.runPromise(rootSession(engine, sessionId)),
      )

      yield* engine.provider.transform((providers) => providers.add(providerInfo(options)))
      const own = { providerID }
      engine.session.hook(
        'experimental.model.resolve',
        (event) => {
          // Without a route event.record stays untouched. A route's limit is passed without
          // isGuess, so it counts as known.
          const route = options.getLatestRoute?.(event.sessionID)
          if (route) event.record = modelInfo(route.contextLimit, route.visionReady)
        },
        own,
      )
      const nameScaffold = (title: SessionHooks['title']) => {
        // Keeps a title that has been set before.
        title.result ??= 'Agent Tavik Session'
      }
      // Chosen once, at setup, whereas TavikRequests asks isScaffold anew for each request it
      // prepares.
      engine.session.hook('title', isScaffold(options) ? nameScaffold : nameByFirstPrompt, own)
      handleRequests(engine, providerID, requests)
    }),
  })
}

/** Address and key are never used: every request gets its own. */
const providerInfo = (options: TavikProviderOptions) =>
  buildProviderInfo(providerID, 'Agent Tavik', 'http://127.0.0.1/v1', 'agent-tavik-local', [
    isScaffold(options)
      ? scaffoldInfo(options.getContextLimit?.())
      : modelInfo(
          options.getContextLimit?.(),
          options.isVisionReady?.() ?? false,
          tellsNoSize(options.getServedModel?.()),
        ),
  ])

const scaffoldInfo = (contextLimit: number | undefined) =>
  buildProviderModelInfo({
    ...identity,
    contextLimit: clampQwen4ContextLimit(contextLimit),
    outputLimit: 32_768,
    supportsTools: false,
    supportsTemperature: false,
  })

const modelInfo = (contextLimit: number | undefined, supportsImages: boolean, isGuess = false) =>
  buildProviderModelInfo({
    ...identity,
    contextLimit: clampQwen4ContextLimit(contextLimit),
    outputLimit: 16_384,
    isGuess,
    supportsImages,
    compatibility: { reasoningField: 'reasoning_content', supportsEffortUpdates: true },
  })

/** The session of the conversation that a subagent works for. */
const rootSession = Effect.fnUntraced(function* (engine: PluginHandle, sessionID: string) {
  // Climbs until a session has no parent: for C under B under A it makes three lookups and returns
  // A's id. A session without a parent costs one lookup and returns its own.
  let session = yield* engine.session.get({ sessionID })
  while (session.parentID) session = yield* engine.session.get({ sessionID: session.parentID })
  return session.id
})
