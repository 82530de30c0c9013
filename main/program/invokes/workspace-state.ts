import { setTimeout as wait } from 'node:timers/promises'
import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { desktopOs, getAppVersionLabel, getBuildInfo, isDevelopmentBuild } from '../../base/env/build-info.ts'
import { hearFrom } from '../../base/files/resolve-directory.ts'
import { desktopShell } from '../../base/shell.ts'
import { listGitBranchesAndWorktrees } from '../../exec/workspace/git-worktrees.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { readProviders } from './provider-invokes.ts'

/** For git, on a slow disk or in a huge repository: pages wait here for their models too, and hear of its state later. */
const gitPatience = 1000

let reading: Promise<IdeInvokeResult> | null = null

/** All that a page shows of the workspace when it opens. Pages that ask at the same time share an answer. */
export function readWorkspaceState(runtime: DesktopRuntime): Promise<IdeInvokeResult> {
  reading ??= read(runtime).finally(() => {
    reading = null
  })
  return reading
}

async function read(runtime: DesktopRuntime): Promise<IdeInvokeResult> {
  const { chatStates, engine, features, openRequests, updater, windowBus } = runtime
  await hearFrom(runtime.activeCwd)
  const [git, branches, providers, shares] = await Promise.all([
    part('git', soon(windowBus.refreshGitStatusAndPush()), { isGitRepo: false, files: [] }),
    part('branches', soon(listGitBranchesAndWorktrees(runtime.activeCwd)), { branches: [], worktrees: [] }),
    part('providers', readProviders(runtime), {}),
    features.gather('state'),
  ])
  const { permissions, questions } = openRequests.list()
  const { channel, commit, version } = getBuildInfo()
  return {
    ok: true,
    platform: 'desktop',
    cwd: runtime.activeCwd,
    recentCwds: runtime.recentCwds,
    prefs: runtime.prefs,
    ...shares,
    ...providers,
    git,
    worktrees: branches.worktrees,
    branches: branches.branches,
    pendingPermissions: permissions,
    pendingQuestions: questions,
    chatStates: chatStates.current,
    diagnostics: engine.getDiagnostics(),
    updater: updater.currentUpdateState(),
    version,
    channel,
    commit,
    isDevBuild: isDevelopmentBuild(),
    appVersionLabel: getAppVersionLabel(),
    os: desktopOs,
    versions: desktopShell.app.versions,
    windowCount: windowBus.windowCount(),
  }
}

const soon = <Part>(reading: Promise<Part>): Promise<Part | undefined> =>
  Promise.race([reading, wait(gitPatience, undefined, { ref: false })])

/** A part that can't be read is empty; the others still count. */
async function part<Part, Empty>(
  name: string,
  reading: Promise<Part | undefined> | undefined,
  empty: Empty,
): Promise<Part | Empty> {
  try {
    return (await reading) ?? empty
  } catch (error) {
    logNonFatalError('desktop/ipc-session', error, `state-${name}`)
    return empty
  }
}
