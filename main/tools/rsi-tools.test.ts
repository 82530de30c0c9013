/*
 * Tests the way from a model's arguments to the cloud's request, and back to what the agent reads.
 * The first two tests call `buildRsiInvokeArgs` directly. The last one runs the plugin in a test
 * engine against a local cloud, which gives prepared replies and records the requests.
 */
import { Effect } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import { type CloudReply, startCloudPeer } from '#test/peers/cloud.ts'
import { buildRsiInvokeArgs, rsiTools } from './rsi-requests.ts'
import { rsiToolsPlugin } from './rsi-tools.ts'

/**
 * The session's conversation is `conv_1` throughout, so that a case can tell it from one that the
 * model names.
 */
const build = (name: string, given: object) => buildRsiInvokeArgs(name, rsiTools[name]!, { ...given }, 'conv_1')

test.each([
  [
    'rsi_onboard',
    { template: 'T3', goal: 'Faster', note: 1 },
    { template: 'T3_support_ops', goalStatement: 'Faster', note: 1 },
  ],
  ['rsi_run_shift', { slug: 'a', timeout_ms: 90_000.7 }, { loop_id: 'a', timeout_ms: 90_000 }],
  [
    'rsi_set_cap',
    { loop_id: 'a', monthly_cap_usd_micros: 0, usd: 12.5 },
    { loopId: 'a', monthlyCapUsdMicros: 12_500_000 },
  ],
  ['rsi_start', { loop_id: 'a', conversationId: 'other' }, { conversationId: 'other' }],
  ['rsi_resume', { loop_id: 'a' }, { conversationId: 'conv_1' }],
])('%s with %j', (name, given, input) => {
  // Matches in part, so a row lists only the fields that it is about.
  expect(build(name, given).input).toMatchObject(input)
})

test('what a tool cannot do without', () => {
  expect(() => build('rsi_set_cap', {})).toThrow('rsi_set_cap: loop_id is required')
  // The `slug` gets past the check of the loop id, so the missing cap is reached.
  expect(() => build('rsi_set_cap', { slug: 'a' })).toThrow('monthly_cap_usd or monthly_cap_usd_micros is required')
})

test('the agent reads what the cloud answers, without secrets, or why it refuses', async () => {
  // Taken in this order, one for each request: the status succeeds, the pause is refused.
  const replies: CloudReply[] = [
    { status: 200, json: { result: { state: 'running', accessToken: 'a', log: `Bearer ${'b'.repeat(20)}` } } },
    { status: 403, json: { error: { message: 'The cap is reached.' } } },
  ]
  const cloud = await startCloudPeer({ intercept: () => replies.shift() })
  onTestFinished(cloud.close)
  const plugin = rsiToolsPlugin({
    getApiOrigin: () => `${cloud.origin}/`,
    // There is no header at first, so the token `access-1` in the requests below can only come
    // from the refresh.
    getAuthHeader: () => null,
    refreshAuthHeader: async () => 'Bearer access-1',
    resolveConversationId: () => 'conv_1',
  })
  const engine = await startTestEngine({
    answers: [
      [{ call: 'rsi_rsi_status', input: { scope: 'team' } }],
      [{ call: 'rsi_rsi_pause', input: { loop_id: 'a' } }],
      ['Done.'],
    ],
    plugin: (handle) => {
      // Of a connected server, which must not hide ours.
      const other = { name: 'rsi_status', description: '', input: {}, options: { namespace: 'cloud' } }
      // If this tool ran in place of the plugin's, it would die and no status request would reach
      // the cloud.
      const addOther = handle.tool.transform((tools) => tools.add({ ...other, execute: () => Effect.die('Not this.') }))
      return Effect.andThen(addOther, plugin.effect(handle))
    },
  })
  onTestFinished(engine.close)
  await engine.ask('How is it?')
  // Compares whole bodies, so nothing extra may be sent: `conv_1` is in neither, because status
  // and pause don't pass it on.
  expect(cloud.requests.map(({ token, body }) => [token, body])).toEqual([
    ['access-1', { action: 'vantrel.rsi_chat.status', scope: 'team', input: {}, options: { version: 1 } }],
    ['access-1', { action: 'vantrel.rsi_chat.pause', input: { loopId: 'a' }, options: { version: 1 } }],
  ])
  const [success, failure] = [await engine.event('session.tool.success'), await engine.event('session.tool.failed')]
  // The field `accessToken` is gone altogether, while in `log` only the value is replaced, and the
  // rest of the answer stays readable.
  expect(JSON.parse(JSON.stringify(success.content))).toEqual([
    { type: 'text', text: JSON.stringify({ state: 'running', log: '[REDACTED]' }, null, 2) },
  ])
  // The agent gets the status code and the cloud's own message, under the tool's name without the
  // prefix used in the call.
  expect(failure.error.message).toBe('rsi_pause failed (403): The cap is reached.')
})
