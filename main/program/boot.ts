/*
 * Gets the runtime, ties it to windows, menu, power events and quitting, and returns the functions
 * through which requests from outside reach it. `holdQuit` gives `isQuitting`, which page messages
 * and invokes ask first, so that they don't reach a runtime that is being taken down. After the
 * wiring, open pages are brought up to date and background work starts. In a smoke run, scenarios
 * and an exit take the place of that background work.
 */
import { recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { getAppVersionLabel } from '../base/env/build-info.ts'
import { getSmokeEnv, isSmokeExit } from '../base/env/smoke-env.ts'
import { desktopShell } from '../base/shell.ts'
import { bringForward } from '../host/windows/bring-forward.ts'
import { createPrimaryWindow, setWindowCreatedHook } from '../host/windows/desktop-window.ts'
import { setWorkspaceSource } from '../host/windows/initial-state.ts'
import type { BootedDesktop } from './booted-desktop.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import { disposeDesktopRuntime } from './dispose.ts'
import { ensureDesktopRuntime } from './ensure-runtime.ts'
import { handleIdeInvoke } from './handle-ide-invoke.ts'
import { holdQuit } from './hold-quit.ts'
import { keepAwakeWhile } from './keep-awake.ts'
import { leaving } from './leave.ts'
import { menuActions } from './menu-actions.ts'
import { keepAnsweringModel } from './prefs.ts'
import { routeAgentMessage } from './prompts/route-agent-message.ts'
import { buildApplicationMenu } from './pushes/application-menu.ts'

/** Brings to life what stands behind the windows, and gives what answers them from now on. */
export function bootstrapDesktop(): BootedDesktop {
  const { app, dialogs, menus, power } = desktopShell
  const runtime = ensureDesktopRuntime()
  const { authCoordinator, authManager, features, logger, windowBus } = runtime
  logger.info('boot', `Vantrel Desktop ${getAppVersionLabel()} starting`)

  const stopKeepingAwake = keepAwakeWhile(() => features.isBusy(), power)
  // The logout is finished before the disposal, because disposing of the runtime also disposes of
  // the account manager.
  const isQuitting = holdQuit(app, async () => {
    stopKeepingAwake()
    authCoordinator.finishLogout()
    await disposeDesktopRuntime(runtime)
  })
  // The folders are read at each call, so a window opened later gets the ones of that moment. The
  // spread hands out a copy, which can be changed without touching the runtime's list.
  setWorkspaceSource(() => ({ cwd: runtime.activeCwd, recentCwds: [...runtime.recentCwds] }))
  setWindowCreatedHook((window, kind) => windowBus.attachWindowListeners(window, kind))
  const show = () => bringForward(windowBus.primaryWindow() ?? createPrimaryWindow())
  const { primaryWindow } = windowBus
  const leftBehind = () => (runtime.engine.hasLeftBehind() ? 'command' : null)
  // The first reason found wins: busy features give `'agent'` even if a chat is working too. A
  // command left behind counts only when neither of them has work, and null means there is nothing
  // to lose.
  const work = () => (features.isBusy() ? 'agent' : (runtime.chatStates.work ?? leftBehind()))
  const leave = leaving({ app, dialogs, primaryWindow, show, work })
  const quit = () => void leave().catch(report('leave'))
  menus.setApplicationMenu(buildApplicationMenu({ ...menuActions(runtime), quit }, features))
  authManager.setGitHubCallbackHandler(() => windowBus.pushEventToWeb({ kind: 'creditsRefresh' }))
  power.on('resume', () => {
    // A session may have gone stale while the computer slept, so it is verified again on waking.
    authCoordinator.verifyAuthStateOnRecovery('resume').catch(report('power-monitor-resume-auth'))
  })
  tellOpenPages(runtime)
  startBackgroundWork(runtime)

  return {
    show,
    leave: quit,
    async handleIdeInvoke(request) {
      // `async` turns even a synchronous throw into a rejected promise, and the refusal while
      // quitting has the shape of an ordinary failed answer.
      return isQuitting() ? { ok: false, error: 'Desktop runtime is not ready' } : handleIdeInvoke(runtime, request)
    },
    handleMessage(payload, sender) {
      // While quitting, a message is turned down with a negative acknowledgement instead of being
      // dropped, so its sender isn't left waiting. A payload without a readable id gets an empty
      // one.
      if (!isQuitting()) routeAgentMessage(runtime, payload, sender)
      else windowBus.pushSubmitAckToWeb(textOf(recordOf(payload)?.id) ?? '', false, sender)
    },
    handleIncomingDeepLink(link) {
      authManager.handleDeepLink(link)
      show()
    },
    openFolder: (folder) => void runtime.beginChatIn(folder).catch(report('open-folder')),
  }
}

/** A page that has loaded by now has missed what pages are told when they load. */
function tellOpenPages({ authCoordinator, updater, windowBus }: DesktopRuntime) {
  windowBus.pushCwdStateToWeb()
  windowBus.pushEventToWeb({ kind: 'update', ...updater.currentUpdateState() })
  authCoordinator.verifyAuthStateAsync().catch(report('verify-auth'))
}

function startBackgroundWork(runtime: DesktopRuntime) {
  // A smoke run starts neither the updater nor the model here, and `checkItself` decides for
  // itself whether the features start.
  if (isSmokeExit()) return void checkItself(runtime)
  runtime.updater.start()
  keepAnsweringModel(runtime).catch(report('keep-answering-model'))
  void runtime.features.start()
}

/** A smoke run: the program plays through what it can do, and ends. */
async function checkItself(runtime: DesktopRuntime) {
  // Stays 1 until the scenarios have returned their own code, so a throw before that ends the
  // process as a failure.
  let code = 1
  try {
    const smoke = getSmokeEnv()
    // Programs outside find this one by what features write at their start, and only then it shares models.
    const { agentTavik, fastPath, splitRouting, surgicalLora, swarmUi } = smoke
    if (agentTavik || fastPath || splitRouting || surgicalLora || swarmUi) await runtime.features.start()
    // Loaded on demand, so an ordinary start doesn't load the scenarios.
    const { runSmokeScenarios } = await import('../bench/smoke/run-smoke.ts')
    code = await runSmokeScenarios(runtime, runtime.windowBus.primaryWindow(), smoke)
    await disposeDesktopRuntime(runtime)
    // The disposal only arranges for the store to be closed on `will-quit`. Here it is closed
    // directly, before `exit` ends the process.
    runtime.store.close()
  } finally {
    desktopShell.app.exit(code)
  }
}

const report = (context: string) => (error: unknown) => logNonFatalError('desktop/main', error, context)
