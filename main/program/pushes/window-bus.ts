import type { ShellWindow } from '#platform/shell/types.ts'
import { type DesktopIpcChannel, DesktopIpcChannels } from '#shared/ipc/channels.ts'
import type { AgentAck, AgentRpcReply, AgentWorkerEvent, IdeEvent } from '#shared/ipc/events.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { isSmokeExit } from '../../base/env/smoke-env.ts'
import { hearFrom, resolveDirectory } from '../../base/files/resolve-directory.ts'
import type { DesktopRuntime, WindowBus } from '../desktop-runtime.ts'
import { GitRefresh } from './git-refresh.ts'

/** People go to and fro between windows; git isn't asked each time. */
const focusGitInterval = 3000

export function createWindowBus(getRuntime: () => DesktopRuntime): WindowBus {
  const windows = new Set<ShellWindow>()
  /** They hear what goes on, and are never the window that menus and dialogs belong to. */
  const popouts = new Set<ShellWindow>()
  let primary: ShellWindow | undefined

  const broadcast = (channel: DesktopIpcChannel, payload: unknown) => {
    for (const { page } of [...windows, ...popouts]) page.send(channel, payload)
  }
  const pushEventToWeb = (event: AgentWorkerEvent) => broadcast(DesktopIpcChannels.EVENT, event)
  const pushIdeEventToWeb = (event: IdeEvent) => broadcast(DesktopIpcChannels.IDE_EVENT, event)
  const sendToFocusedRenderer = (channel: DesktopIpcChannel, payload?: unknown) => primary?.page.send(channel, payload)

  const pushCwdStateToWeb: WindowBus['pushCwdStateToWeb'] = (choice) => {
    const { activeCwd, engine, recentCwds } = getRuntime()
    const state = { kind: 'cwd', cwd: activeCwd, recentCwds } as const
    const conversationId = engine.getActiveConversationId()
    // Each window shows the folder of its own chat, and may have chosen another one for a new chat.
    if (conversationId) pushFolderOf(conversationId).catch(report('push-folder'))
    else sendToFocusedRenderer(DesktopIpcChannels.EVENT, { ...state, ...choice } satisfies AgentWorkerEvent)
    pushIdeEventToWeb(state)
  }

  /** Also when it isn't on this computer: the page tells the person's other ones where the chat works. */
  const pushFolderOf = async (conversationId: string): Promise<void> => {
    const { engine } = getRuntime()
    const { folder } = await engine.findPlace(conversationId)
    await hearFrom(folder)
    if ((await engine.findPlace(conversationId)).folder !== folder) return pushFolderOf(conversationId)
    const { activeCwd, practice, recentCwds } = getRuntime()
    const isPractised = practice.hasPractised(conversationId, folder)
    // The real path, by which pages know whose files and branch they are told.
    const cwd = folder && !isPractised ? (resolveDirectory(folder) ?? folder) : activeCwd
    pushEventToWeb({ kind: 'cwd', cwd, recentCwds, conversationId })
  }

  const git = new GitRefresh(
    () => getRuntime().activeCwd,
    (snapshot) => pushIdeEventToWeb({ kind: 'git', snapshot }),
  )

  const focusWebInput = () => {
    sendToFocusedRenderer(DesktopIpcChannels.FOCUS)
    const { authVerified, engine, localOnlyMode } = getRuntime()
    if (!authVerified || localOnlyMode || isSmokeExit()) return
    engine.prewarmInferenceConnection().catch(report('prewarm-inference-connection'))
  }

  /** The person may have been elsewhere to change something that is shown here. */
  const onFocus = () => {
    focusWebInput()
    getRuntime().features.tell('onFocus')
    git.refresh({ minIntervalMs: focusGitInterval }).catch(report('focus-git-refresh'))
    getRuntime().authCoordinator.verifyAuthStateOnRecovery('focus').catch(report('focus-auth-recovery'))
  }

  /** What a page asked before it could hear an answer, it is told now. */
  const onLoad = () => {
    const { authCoordinator, chatStates, updater } = getRuntime()
    pushCwdStateToWeb()
    pushEventToWeb({ kind: 'update', ...updater.currentUpdateState() })
    pushIdeEventToWeb({ kind: 'chat_states', chatStates: chatStates.current })
    authCoordinator.syncWindowAuthState()
    focusWebInput()
  }

  return {
    primaryWindow: () => primary ?? null,
    windowCount: () => windows.size,
    pushEventToWeb,
    pushIdeEventToWeb,
    sendToFocusedRenderer,
    pushRpcReplyToWeb(id, result, target) {
      if (id) target.send(DesktopIpcChannels.RPC, { id, result } satisfies AgentRpcReply)
    },
    pushSubmitAckToWeb(id, accepted, target) {
      if (id) target.send(DesktopIpcChannels.ACK, { id, accepted } satisfies AgentAck)
    },
    focusWebInput,
    pushCwdStateToWeb,
    refreshGitStatusAndPush: (options) => git.refresh(options),
    get lastGitSnapshot() {
      return git.last
    },
    attachWindowListeners(window, kind) {
      if (kind === 'popout') {
        popouts.add(window)
        window.on('closed', () => popouts.delete(window))
        return
      }
      primary = window
      if (windows.has(window)) return
      windows.add(window)
      window.on('focus', () => {
        primary = window
        onFocus()
      })
      window.page.on('load-finished', onLoad)
      window.on('closed', () => {
        windows.delete(window)
        if (primary === window) [primary] = windows
      })
    },
  }
}

const report = (context: string) => (error: unknown) => logNonFatalError('desktop/window-bus', error, context)
