/*
 * Runs the real fork command against a faked desktop bridge, and checks both the request that goes
 * out and the message made of the answer. `run` sets the shared `answer` before the command
 * starts, and the bridge notes in `asked` what it was given. Runs must therefore be awaited one
 * after the other.
 */
import { Effect } from 'effect'
import { beforeAll, expect, test } from 'vitest'
import type { Run } from '#platform/page/index.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import type { DesktopBridge, HostGlobals } from '../../host-bridge/host-globals.ts'
import { ForkSessionFromTurn } from '../model/commands/past-turns.ts'
import { pastTurnCommands } from './past-turns.ts'

/** The desktop, which answers as a test says. */
let answer: object = {}
const asked: (JsonRecord | undefined)[] = []
beforeAll(() => {
  const ide = {
    async invoke(_: string, said?: JsonRecord) {
      asked.push(said)
      return answer
    },
  }
  const desktop = { ide, agent: {}, window: {}, navigation: {} }
  ;(globalThis as HostGlobals).VantrelDesktop = desktop as unknown as DesktopBridge
})

const run = <Answer>({ work }: Run<Answer>, answered: object) => {
  answer = answered
  return Effect.runPromise(Effect.provide(work as Effect.Effect<Answer>, pastTurnCommands))
}

test('a fork is what the cloud has made of the request', async () => {
  const scope = { scope: 'account', scopeId: 'acc' } as const
  const fork = (answered: object) =>
    run(ForkSessionFromTurn({ ...scope, sessionId: 'c', replySeq: 2, turnId: ' ' }), answered)
  const made = await fork({ ok: true, data: { result: { session_id: 'd', copied_turns: 2 } } })
  expect(made).toMatchObject({ sessionId: 'c', ok: true, forkedSessionId: 'd', forkedTitle: 'Fork @2', copiedTurns: 2 })
  // The blank `turnId` isn't sent: `toEqual` would fail on a further field with a value in
  // `input`. The ids go out in snake case.
  expect(asked.at(-1)?.payload).toEqual({
    action: 'vantrel.agent_session.fork',
    scope: 'account',
    scope_id: 'acc',
    input: { session_id: 'c', reply_seq: 2 },
    options: { version: 1 },
  })
  // An answer that is `ok` but names no new session counts as a failure, with an error text of the
  // command's own.
  expect(await fork({ ok: true, data: {} })).toMatchObject({ ok: false, error: 'Fork response missing session_id.' })
  // The host's own error text comes through unchanged.
  expect(await fork({ ok: false, error: 'No credits.' })).toMatchObject({ ok: false, error: 'No credits.' })
})
