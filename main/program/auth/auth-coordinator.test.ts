import { expect, onTestFinished, test, vi } from 'vitest'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID, FIREWORKS_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { CloudAccount, CloudSession } from '../../host/account/cloud-account.ts'
import { startTestRuntime } from '../runtime.fixture.ts'
import { AuthCoordinator } from './auth-coordinator.ts'

test('a sign-in page that only an outage has brought goes by itself', async () => {
  const { page, runtime } = await startTestRuntime()
  runtime.localOnlyMode = false
  runtime.selectModel(defaultCloudModelId)
  const session = { accountId: 'acc_ada', email: '', label: 'Ada', accessToken: 'a' } as CloudSession
  const answers = [
    { session: null, offline: true },
    { session: null, offline: true },
    { session, offline: false },
  ]
  const account = {
    currentSession: session,
    onSessionChange: () => () => {},
    verifyOrRefreshSessionWithStatus: async () => answers.shift(),
  }
  const coordinator = new AuthCoordinator(account as unknown as CloudAccount, () => runtime)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await coordinator.verifyAuthStateAsync()
  const states = () => page.told.flatMap((event) => ('state' in event ? [event.state] : []))
  expect(states()).toEqual(['signed_out'])
  await vi.advanceTimersByTimeAsync(20_000)
  await vi.waitFor(() => expect(states()).toEqual(['signed_out', 'signed_out', 'signed_in']))
})

test('who works without the cloud has their own model, and gets that of the cloud back with it', async () => {
  const { runtime } = await startTestRuntime()
  const session = { accountId: 'acc_ada', accessToken: 'a' } as CloudSession
  const account = { currentSession: session, onSessionChange: () => () => {} } as unknown as CloudAccount
  const coordinator = new AuthCoordinator(account, () => runtime)
  const chosen = () => runtime.prefs.selectedModel
  const leaveAndReturn = (model: string) => {
    runtime.selectModel(model)
    coordinator.enterLocalOnlyMode()
    const meanwhile = chosen()
    coordinator.activateVerifiedSession(session)
    return [meanwhile, chosen()]
  }
  expect(leaveAndReturn('google/gemini-4-carbon')).toEqual([AGENT_TAVIK_MODEL_OPTION_ID, 'google/gemini-4-carbon'])
  for (const own of [AGENT_TAVIK_MODEL_OPTION_ID, FIREWORKS_MODEL_OPTION_ID]) {
    expect(leaveAndReturn(own)).toEqual([own, own])
  }
})

test('nobody is logged out who has no account', async () => {
  const { page, runtime } = await startTestRuntime()
  const interruptAll = vi.spyOn(runtime.engine, 'interruptAll')
  await runtime.authCoordinator.performLogout()
  expect(interruptAll).not.toHaveBeenCalled()
  await page.hears({ kind: 'auth', state: 'local_only' })
})
