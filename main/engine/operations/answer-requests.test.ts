/*
 * Lets an agent read outside its project on a test host, answers the permission request with
 * `always`, and follows the saved rule until it is removed.
 */
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import { startTestHost } from '../engine-host.fixture.ts'
import { listSavedPermissions, removeSavedPermission, replyPermission } from './answer-requests.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

test('what a person has allowed for good is listed, and can be taken back', async () => {
  const look = [{ call: 'read', input: { path: '/etc/hostname' } }]
  // The first turn reads twice but may ask once only, since the rule saved by the first reply
  // covers the second read.
  host = await startTestHost({ answers: [look, look, ['Done.'], look, ['Done.']] })
  const asked: unknown[] = []
  host.ctx.listeners.add((event) => {
    if (event.kind !== 'permission_asked') return
    asked.push(event.always)
    void Effect.runPromise(replyPermission(host.ctx, event.id, 'always', event.sessionId))
  })
  await host.ask('Look', { conversationId: 'one' })
  expect(asked).toEqual([['/etc/*']])

  const [saved] = await Effect.runPromise(listSavedPermissions(host.ctx))
  expect(saved).toMatchObject({ action: 'external_directory', resource: '/etc/*' })
  await Effect.runPromise(removeSavedPermission(host.ctx, saved!.id))
  await host.ask('Again', { conversationId: 'one' })
  // Were the rule still in force, this read would not have asked and the count would have stayed
  // at one.
  expect(asked).toHaveLength(2)
})
