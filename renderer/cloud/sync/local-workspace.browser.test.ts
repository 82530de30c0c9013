/*
 * Stores choices for one account in the browser's `localStorage` and reads them back for that
 * account, for another one and after clearing.
 */
import { expect, onTestFinished, test } from 'vitest'
import * as workspace from './local-workspace.ts'

test('what an account has chosen is there again, and not for another one', () => {
  onTestFinished(() => localStorage.clear())
  workspace.writeLastSyncAccountId(' ada ')
  workspace.persistWorkspaceContext({ activeTeamId: 't', activeProjectId: null, activeEnvId: 'e' })
  // Leaves out `activeEnvId`, which keeps its `e`, while the project goes from null to `p`.
  workspace.persistWorkspaceContext({ activeTeamId: 't', activeProjectId: 'p' })
  const context = { activeTeamId: 't', activeProjectId: 'p', activeEnvId: 'e', accountId: 'ada' }
  expect(workspace.readWorkspaceContext('ada')).toEqual(context)
  expect(workspace.readWorkspaceContext('bob')).toMatchObject({ activeTeamId: null, accountId: null })

  // These are 65 sessions, and `s0` falls out as the oldest. Then `s1` moves to the end with its
  // new value, null removes `s2`, and `demo` isn't kept: `s3` to `s64` and `s1` make 63.
  for (let session = 0; session <= 64; session++) workspace.rememberSessionEnvironment(`s${session}`, 'e')
  workspace.rememberSessionEnvironment('s1', 'other')
  workspace.rememberSessionEnvironment('s2', null)
  workspace.rememberSessionEnvironment('demo', 'e')
  const sessions = [...workspace.readSessionEnvironments('ada')]
  expect([sessions.length, sessions[0], sessions.at(-1)]).toEqual([63, ['s3', 'e'], ['s1', 'other']])
  expect(workspace.readSessionEnvironments('bob').size).toBe(0)

  workspace.clearLocalWorkspaceState()
  expect([workspace.readLastSyncAccountId(), workspace.readWorkspaceContext().activeTeamId]).toEqual([null, null])
})
