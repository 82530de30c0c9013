import { expect, onTestFinished, test, vi } from 'vitest'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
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
  expect(states()).toEqual(['signed_out', 'signed_out', 'signed_in'])
})
