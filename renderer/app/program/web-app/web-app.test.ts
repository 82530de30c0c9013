/*
 * Checks which queries a page address leads to, and how the desktop host's answer to a log-in is
 * read. The query tests run real addresses through the site's routes, so they cover the matching
 * of routes as well as the choice of queries.
 */
import { expect, test } from 'vitest'
import { site } from './app-routes.ts'
import { decodeDesktopAuthResult } from './desktop-account.ts'
import type { Invalidations, WebAppModel } from './web-app-model.ts'
import { webAppQueries } from './web-app-queries.ts'

const invalidations: Invalidations = {
  ...{ hydrated: true, environments: 0, teams: 0, projects: 0, auth: 0, balance: 0 },
  ...{ introspect: 0, sidebar: 0, desktop: 0 },
}

/**
 * Names lose everything up to their last slash. The map keeps the order of the queries, so
 * comparing its keys checks the order too.
 */
const queriesAt = (address: string, model: Partial<WebAppModel> = {}) => {
  const shown = { route: site.match(address), sessionId: 's', activeTeamId: 'active', invalidations, ...model }
  return new Map(webAppQueries(shown as WebAppModel).map(({ query, args }) => [query.replace(/.*\//, ''), args]))
}

test('each page asks only for what it shows', () => {
  // A `/chat` that stands only in the `next` parameter, or an address without a page, adds nothing
  // to these two.
  const always = ['DesktopHostStateQuery', 'PlatformCapabilitiesQuery']
  expect(['/', '/login?next=/chat', '/nowhere'].map((address) => [...queriesAt(address).keys()])).toEqual([
    ...[always, always, always],
  ])
  expect([...queriesAt('/library/buttons').keys()]).toEqual([...always, 'AuthStatusQuery'])
  expect(queriesAt('/teams/named/docs/d').get('AccountBalancesQuery')).toEqual({ refresh: 0, teamId: 'named' })
  expect(queriesAt('/settings/usage').get('AccountBalancesQuery')).toEqual({ refresh: 0, teamId: 'active' })
})

test('files are offered only of a conversation that the server has', () => {
  // The address stays the same, so only the ids in the model decide: verified, not verified, still
  // an unsaved draft, and the demonstration.
  const offered = (model: Partial<WebAppModel>) => queriesAt('/chat/s', model).has('WorkspaceTreeQuery')
  expect([
    offered({ verifiedExistingSessionId: 's' }),
    offered({ verifiedExistingSessionId: null }),
    offered({ verifiedExistingSessionId: 's', unsavedDraftSessionId: 's' }),
    offered({ sessionId: 'demo', verifiedExistingSessionId: 'demo' }),
  ]).toEqual([true, false, false, false])
})

test('nobody is signed in unless the host says so', () => {
  const answers = [{ ok: true }, {}, { ok: false }, 'none', { state: 'error', message: ' No. ' }]
  expect(answers.map(decodeDesktopAuthResult)).toMatchObject([
    ...[{ _tag: 'SignedIn' }, { _tag: 'SignedIn' }],
    ...[{ message: 'Log-in did not finish.' }, { message: 'Log-in did not finish.' }, { message: 'No.' }],
  ])
  // An organization without a name takes its id as one; without an id it can't be chosen, so B is
  // dropped, as is the 3.
  expect(decodeDesktopAuthResult({ state: 'need-org', organizations: [{ id: 'a' }, { name: 'B' }, 3] })).toEqual({
    ...{ _tag: 'NeedOrg', pending: '', organizations: [{ id: 'a', name: 'a' }] },
  })
})
