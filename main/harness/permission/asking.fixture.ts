import { Effect } from 'effect'
import { vi } from 'vitest'
import type { PermissionRequest } from '#platform/engine/index.ts'
import type { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import { startTestHarness } from '../harness.fixture.ts'

/** Asks as a tool does, and tells what came of it: the reasons of the question, the refusal or "allowed". */
export async function startAsking(options: Parameters<typeof startTestHarness>[0] = {}) {
  const mood = { asks: false, said: '', foreign: [] as string[] }
  const host = { asksBeforeActions: () => mood.asks, saidByPerson: () => mood.said }
  const tavik = { taintOf: async () => ({ taintSources: mood.foreign }) } as unknown as AgentTavik
  const started = await startTestHarness({
    ...options,
    neighbours: { tavik, ...options.neighbours },
    host: { ...host, ...options.host },
  })
  const { engine, events, harness, sessionID } = started
  const ask = async (action: string, resources: string[], request: Partial<PermissionRequest> = {}) => {
    const before = events.length
    const asserted = Effect.runPromise(
      harness.engine.permission
        .assert({ sessionID, action, resources, ...request })
        .pipe(Effect.match({ onSuccess: () => 'allowed', onFailure: ({ message }) => message })),
    )
    const isAsked = vi.waitFor(() => {
      const asked = events.slice(before).find(({ type }) => type === 'permission.asked')
      if (asked?.type !== 'permission.asked') throw new Error('Nobody is asked.')
      return asked.data
    })
    const first = await Promise.race([asserted, isAsked])
    if (typeof first === 'string') return first
    const decision = request.save && first.always.length > 0 ? 'always' : 'reject'
    await Effect.runPromise(engine.permission.reply({ sessionID, requestID: first.id, decision }))
    await asserted
    return `asked: ${[first.message, ...first.reasons].filter(Boolean).join(' ')}`
  }
  return { ...started, prompt: started.ask, ask, mood }
}
