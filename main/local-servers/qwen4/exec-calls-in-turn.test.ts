/*
 * Sends one prompt through a whole test runtime whose model answers with a call, and checks that
 * the reply told to the page holds the result in the call's place. The same runtime then has to
 * answer two unrelated invokes.
 */
import { expect, test } from 'vitest'
import { dispatchIdeInvoke } from '../../program/invokes/dispatch-ide-invoke.ts'
import { startTestRuntime } from '../../program/runtime.fixture.ts'

test('the agent reads the result of an exact function in the answer that calls it', async () => {
  // The cut lies within the module's name, so the first piece must be held back until the second
  // completes the call.
  const call = ['Balanced: <exec_call module="vx-exec-con', 'f-lint">[3,3,1,1,0,0]</exec_call>.']
  const { page, runtime, say } = await startTestRuntime({ answers: [call] })
  say({ method: 'submit', conversationId: 'c1', text: 'Are the brackets of this file balanced?' })
  const result = 'module="vx-exec-conf-lint" ok="true" receipt="sha256:a2905b61f1f762da"'
  // The reply is complete only once the turn has ended; reading `page.told` earlier could miss its
  // last pieces.
  await page.hears({ kind: 'ended', ending: 'finished' })
  const reply = page.told.map((event) =>
    'kind' in event && event.kind === 'reply' && 'text' in event ? event.text : '',
  )
  expect(reply.join('')).toBe(`Balanced: <exec_return ${result}>[1,0,0]</exec_return>.`)

  // The studio and the proofs of shared files answer pages, too.
  const ask = (method: string) => dispatchIdeInvoke(runtime, { method, params: {} })
  expect(await ask('surgeryStudioGetSnapshot')).toMatchObject({ ok: true, snapshot: { source: 'desktop_ipc' } })
  expect(await ask('localModelGetSwarmXpIdentity')).toMatchObject({ ok: true, seedableFileCount: 0 })
})
