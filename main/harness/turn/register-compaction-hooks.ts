import { Effect } from 'effect'
import { checkEndOfTurn } from '../compaction/end-of-turn.ts'
import { sumUpSession } from '../compaction/sum-up-session.ts'
import type { HarnessPluginContext } from '../context.ts'

/** Sums up long conversations, and checks what an agent says at the end of its turn. */
export const registerCompactionHooks = (harness: HarnessPluginContext): Effect.Effect<void> =>
  Effect.sync(() => {
    const { engine, providers } = harness
    engine.session.hook('compaction', (event) => Effect.promise(() => sumUpSession(harness, event)), providers.filter)
    engine.session.hook('experimental.idle', (event) => checkEndOfTurn(harness, event))
  })
