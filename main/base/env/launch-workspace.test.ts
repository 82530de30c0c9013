import { homedir, tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import { openDesktopStore } from '../settings/desktop-store.ts'
import { openWorkspace } from './launch-workspace.ts'

test.for([
  [['--cwd', tmpdir()], tmpdir()],
  [['vantrel://x', '--folder', '~'], homedir()],
  [['--cwd', '/no/such/folder'], '/'],
  [['--cwd', import.meta.filename], '/'],
  [['--cwd'], '/'],
  [[], '/'],
] as const)('%j starts in %s', ([args, cwd]) => {
  const store = openDesktopStore(':memory:')
  store.saveWorkspaceState('/', [])
  const recentCwds = [...new Set([cwd, '/'])]
  expect(openWorkspace(store, args)).toEqual({ cwd, recentCwds })
  expect(store.getWorkspaceState()).toEqual({ cwd, recentCwds })
})
