/*
 * Sends messages through `tell` to a signed-in model and checks both the model that comes out and
 * the requests it asks for. The first test lays different answers over one stored choice; the
 * second follows a refresh with and without a paired origin.
 */
import { expect, test } from 'vitest'
import { normalizeEnvironment } from '../../cloud/records/environments.ts'
import { normalizeDesktopHostRecord } from '../model/desktop-hosts.ts'
import { AppMsg } from '../model/messages.ts'
import { namesOf, signedIn, tell } from './tell.fixture.ts'

const own = normalizeEnvironment({ id: 'own', name: 'Own' })!
const host = normalizeDesktopHostRecord({ id: 'pc' })!
/**
 * Both the environment and the host chosen here are in `answer`, so an unchanged answer must ask
 * for nothing.
 */
const chosen = {
  ...signedIn,
  env: {
    ...signedIn.env,
    ...({ activeEnvId: 'own', activeTargetKind: 'desktop', activeDesktopHostId: 'pc' } as const),
  },
}
const answer = { environments: [own], hosts: [host], cachedRepos: [], error: null }

test('a choice that is gone is given up, also for the next start; one that could not be checked stays', () => {
  const load = (told: Partial<typeof answer> | { hosts: null; environments: null }) =>
    tell(chosen, AppMsg.EnvDataLoaded({ ...answer, ...told }))
  expect(load({}).asked).toEqual([])
  // Null means that a list could not be loaded, while an empty array is a loaded list without
  // entries.
  expect(load({ hosts: null, environments: null }).model.env).toMatchObject({
    activeEnvId: 'own',
    activeDesktopHostId: 'pc',
  })

  // Only the host is missing, so the target falls back to the cloud and the environment stays.
  const gone = load({ hosts: [] })
  expect(gone.model.env).toMatchObject({ activeEnvId: 'own', activeTargetKind: 'cloud', activeDesktopHostId: null })
  expect(gone.asked).toMatchObject([
    ['SaveEnvironmentPrefs', { activeEnvId: 'own', activeTargetKind: 'cloud', activeDesktopHostId: null }],
    ['PostToHost', { method: 'setEnvironment', executionTarget: 'cloud' }],
  ])
  expect(load({ environments: [] }).model.env.activeEnvId).toBe('env_empty')
})

test('back at the page, a paired host is asked first', () => {
  const refresh = AppMsg.EnvPresenceRefreshRequested()
  const loading = tell(signedIn, refresh)
  expect(namesOf(loading)).toEqual(['FetchAppEnvironments'])
  // The first refresh has set `loading`, which holds back a second fetch.
  expect(namesOf(tell(loading.model, refresh))).toEqual([])

  const origin = 'http://127.0.0.1:7'
  const paired = { ...signedIn, env: { ...signedIn.env, localPairedOrigin: origin } }
  expect(tell(paired, refresh).asked).toEqual([['ProbeAppLocalHost', { origin }]])
  const probed = (of: string) => tell(paired, AppMsg.EnvLocalHostProbed({ origin: of, reachable: true })).model.env
  // An answer about another origin is dropped, so the value stays null.
  expect([probed(origin).localPairedReachable, probed('http://other').localPairedReachable]).toEqual([true, null])
})
