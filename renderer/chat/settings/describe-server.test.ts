/*
 * Checks which need `describeServer` names, by token and `oauth`, when a server is listed as
 * wanting a sign-in.
 */
import { expect, test } from 'vitest'
import type { McpServerRecord } from '#shared/contracts/mcp-connector.ts'
import { describeServer } from './describe-server.ts'

const lists = { servers: [], excludedServerIds: [], signInRequiredServerIds: ['a'], catalog: [] }
const state = { ...lists, repoRoot: '', revision: 0, gatewayEndpoint: null }

test.each([
  [{ hasAccessToken: false }, 'Needs a sign-in'],
  [{ hasAccessToken: true, oauth: {} }, 'Needs a sign-in'], // the last one has run out
  [{ hasAccessToken: true }, 'Needs a valid token'],
])('a server that lets nobody in says what it needs: %o', (known, text) => {
  // The id matches the one in `signInRequiredServerIds`; the cast allows a record with just the
  // fields that matter here.
  const server = { id: 'a', enabled: true, ...known } as McpServerRecord
  expect(describeServer(server, state, undefined)).toMatchObject({ text, wantsSignIn: true })
})
