/*
 * Hands the engine's handle to a listener once, then follows the engine's events and tells the
 * listener of reverts that touched files.
 */
import { Effect, Stream } from 'effect'
import type { EnginePlugin, PluginHandle } from '#platform/engine/index.ts'

interface TavikListener {
  readonly onStart: (engine: PluginHandle) => void
  /** A session's files are again as they were before a prompt. */
  readonly onFilesReverted: (sessionId: string) => Promise<void>
}

export const tavikPlugin = ({ onFilesReverted, onStart }: TavikListener): EnginePlugin => ({
  id: 'vantrel.agent-tavik',
  effect(engine) {
    onStart(engine)
    const following = Stream.runForEach(engine.events.subscribe(), ({ data, type }) =>
      type === 'session.reverted' && data.files ? Effect.promise(() => onFilesReverted(data.sessionID)) : Effect.void,
    )
    // The event stream runs in a fiber of the plugin's scope: setup doesn't wait for it, and
    // closing the scope ends it.
    return Effect.asVoid(Effect.forkScoped(following, { startImmediately: true }))
  },
})
