/*
 * Takes a signed-in person from a prompt to a running self-improvement loop, and checks which
 * actions the cloud was asked for on the way. The scripted model calls the onboarding tool, the
 * cloud peer answers with a calibration, and the page shows it as a card with a choice of monthly
 * caps and a start button. The setup signs in by the same messages that the page sends to the
 * agent side.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { type CloudPeer, startCloudPeer } from '#test/peers/cloud.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`

/**
 * The cloud's answer to the onboarding; the card is recognised by its title.
 */
const calibration = {
  schema: 'vantrel.rsi.calibration.v1',
  loop_id: 'rsi_tests',
  title: 'Faster tests',
  baseline_score_bps: 4250,
  cv_bps: 320,
  dev_case_count: 24,
  confirm_case_count: 12,
  vault_case_count: 12,
}

let cloud: CloudPeer
let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
beforeAll(async () => {
  // Answers each action by its name: empty lists for a waiting list, the calibration for the
  // onboarding, and an empty result for the rest, such as start and status.
  const invoke = ({ action }: { action: string }) => {
    if (action.endsWith('waiting_list')) return { result: { waiting_revision: 0, up_now: [], up_next: [] } }
    return { result: action === 'vantrel.rsi_chat.onboard' ? calibration : {} }
  }
  const unavailable = { error: 'There is nothing to sync with.' }
  cloud = await startCloudPeer({
    routes: { 'POST /api/v1/invoke': invoke },
    // Only the sync token is refused. Undefined lets other requests through to their routes.
    intercept: ({ route }) => (route === 'POST /api/auth/sync-token' ? { status: 503, json: unavailable } : undefined),
  })
  model = await startChatModelPeer({
    answers: [[{ call: 'rsi_rsi_onboard', input: { slug: 'tests' } }], ['The benchmark is ready.']],
  })
  const env = { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''), VANTREL_API_ORIGIN: cloud.origin }
  app = await launchProgram({ env })
  const window = await app.firstWindow()
  await window.page.run('document.title') // however long the first page takes
  page = driver(window.page)
  // The method's name is also the id by which the reply is known, so two calls of one method must
  // not overlap. It listens before it posts.
  const call = (method: string, params: object) =>
    window.page.run(`new Promise((resolve) => {
      VantrelDesktop.agent.onRpc(({ id, result }) => id === '${method}' && resolve(result))
      VantrelDesktop.agent.postMessage({ method: '${method}', id: '${method}', ...${JSON.stringify(params)} })
    })`)
  await call('authMagicStart', { email: 'ada@example.org' })
  await call('authMagicVerify', { code: '123456' })
})
afterAll(async () => {
  await app.close()
  await Promise.all([cloud.close(), model.close()])
})

test('a person sets what a self-improvement loop may cost, and starts it, below the reply that tells of it', async () => {
  await page.click(byId('app-input'))
  await page.type('Make the tests faster')
  await page.waitFor(`${byId('app-submit')}:enabled`)
  await page.press('Enter')
  // The tool call waits for this yes; the card comes after it.
  await page.click(byId('permission-once'))
  await page.waitFor(byId('rsi-onboarding-calibration-card'), 'Faster tests')
  await page.click(byId('rsi-cal-cap-25'))
  // The choice has to show before the loop is started with it.
  await page.waitFor(byId('rsi-cal-cap-summary'), '$25.00')
  await page.click(`${byId('rsi-cal-start-btn')}:enabled`)
  await page.waitFor(byId('rsi-cal-running'))
  // The dot at the end of the prefix leaves out the onboarding, whose action begins with
  // vantrel.rsi_chat.
  const asked = cloud.requests.map(({ body }) => body).filter((body) => body?.action?.startsWith('vantrel.rsi.'))
  const loop = { loop_id: 'rsi_tests' }
  // The cap travels in millionths of a dollar: 25 dollars are 25,000,000.
  const cap = ['guard.configure_cutoff', { ...loop, monthly_cap_usd_micros: 25_000_000, auto_resume: false }]
  const heard = asked.map(({ action, input }) => [action.replace('vantrel.rsi.', ''), input])
  // Status is left out here, as the number of times it is asked for is not fixed. What remains
  // shows the cap set before the start.
  expect(heard.filter(([action]) => action !== 'status')).toEqual([
    ...[cap, cap],
    ['start', { ...loop, conversation_id: expect.any(String) }],
  ])
  // With start among the earlier requests, a status at the very end shows that the loop is watched
  // after it began.
  expect(heard.at(-1)).toEqual(['status', loop])
})
