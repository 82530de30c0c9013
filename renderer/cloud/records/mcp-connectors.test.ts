/*
 * Runs two loosely shaped answers through `toProjectMcpState` and checks the state that comes out.
 * The connector, tool and error lists each mix usable entries with one that must be dropped.
 */
import { expect, test } from 'vitest'
import { toProjectMcpState } from './mcp-connectors.ts'

test('connectors and tools that can be read are kept, with names for those that have none', () => {
  const server = { id: 'docs', name: 'Docs', url: 'https://docs.example/mcp', enabled: true, authMode: 'oauth' }
  const state = toProjectMcpState(
    {
      connectors: [
        { ...server, hasOAuthToken: true },
        { ...server, hasToken: false, hasOAuthToken: true },
        { id: 'odd' },
      ],
    },
    {
      tools: [{ connectorId: 'docs', name: 'search' }, { name: 'nobody' }],
      authRequired: [{ connectorId: 'docs', authorizeUrl: 'https://docs.example/login' }],
      errors: [{ message: ' ' }, { message: 'No answer.' }],
    },
  )
  // Three connectors go in and two come out, as `odd` can't be read. The first gets its flag from
  // `hasOAuthToken`; the second keeps its own false.
  expect(state.connectors.map(({ hasToken }) => hasToken)).toEqual([true, false])
  expect(state).toMatchObject({
    tools: [{ connectorName: 'docs', qualifiedName: 'docs__search', name: 'search' }],
    authChallenges: [{ connectorName: 'docs', reason: 'OAuth authorization required' }],
    error: 'No answer.',
  })
})
