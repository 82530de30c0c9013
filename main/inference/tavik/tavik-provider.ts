import { Effect } from 'effect'
import { define, type EnginePlugin, type PluginHandle } from '#platform/engine/index.ts'
import { clampQwen4ContextLimit } from '../../local-servers/protocol/qwen4-limits.ts'
import { nameByFirstPrompt } from '../kit/chat-title.ts'
import { waiting } from '../kit/hooks.ts'
import { buildProviderInfo, buildProviderModelInfo } from '../kit/provider-records.ts'
import { followWorkspaceFiles } from '../kit/workspace-files.ts'
import type { TavikProviderOptions } from './options.ts'
import { TavikRequests } from './tavik-requests.ts'

const providerID = 'agent-tavik'

/**
 * Agent Tavik, the program's own agent. Its model is Qwen4 35B-A3B, or whatever lies in its place, on this computer or on
 * another one that the person has chosen.
 */
export function TavikLocalProvider(options: TavikProviderOptions): EnginePlugin {
  return define({
    id: 'vantrel.provider.agent-tavik',
    effect: Effect.fnUntraced(function* (engine) {
      const files = followWorkspaceFiles(engine)
      options.registerWorkspaceContextClearer?.(files.clearSession)
      const requests = new TavikRequests(options, files, (sessionId) =>
        Effect.runPromise(rootSession(engine, sessionId)),
      )

      yield* engine.provider.transform((providers) => providers.add(providerInfo(options)))
      const own = { providerID }
      engine.session.hook('title', nameByFirstPrompt, own)
      engine.session.hook(
        'http.request',
        waiting((event) => requests.prepare(event)),
        own,
      )
      engine.session.hook('http.response', (event) => requests.receive(event), own)
      engine.session.hook(
        'retry',
        waiting((failure) => requests.decideRetry(failure)),
        own,
      )
    }),
  })
}

/** Address and key are never used: every request gets its own. */
const providerInfo = ({ getContextLimit, isVisionReady }: TavikProviderOptions) =>
  buildProviderInfo(providerID, 'Agent Tavik', 'http://127.0.0.1/v1', 'agent-tavik-local', [
    buildProviderModelInfo({
      providerID,
      id: 'agent-tavik',
      name: 'Agent Tavik',
      contextLimit: clampQwen4ContextLimit(getContextLimit?.()),
      outputLimit: 16_384,
      supportsImages: isVisionReady?.() ?? false,
      compatibility: { reasoningField: 'reasoning_content', supportsEffortUpdates: true },
    }),
  ])

/** The session of the conversation that a subagent works for. */
const rootSession = Effect.fnUntraced(function* (engine: PluginHandle, sessionID: string) {
  let session = yield* engine.session.get({ sessionID })
  while (session.parentID) session = yield* engine.session.get({ sessionID: session.parentID })
  return session.id
})
