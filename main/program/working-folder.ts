import { basename, dirname } from 'node:path'
import type { ShellWindow } from '#platform/shell/types.ts'
import { DesktopIpcChannels } from '#shared/ipc/channels.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { folderIsAway } from '#shared/text/turn-refusals.ts'
import type { LaunchWorkspace } from '../base/env/launch-workspace.ts'
import { isSmokeExit } from '../base/env/smoke-env.ts'
import { hearFrom, isSilent, resolveDirectory, silenceOf } from '../base/files/resolve-directory.ts'
import type { WorkspaceState } from '../base/settings/desktop-store.ts'
import { desktopShell } from '../base/shell.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'

export type FolderSwitch =
  | { readonly ok: true; readonly cwd: string /** The person was asked. */; readonly prompted: boolean }
  | { readonly ok: false; readonly reason: 'invalid' | 'apply_failed' | 'busy' | 'canceled' }

/** What was shown when the person last pressed for a folder: it is for this chat. */
interface Shown {
  conversationId: string
  window: ShellWindow | null
}

interface Hearing {
  readonly folder: string
  readonly conversationId: string
  readonly answer: Promise<void>
}

/** Where agents work: the folder that is open now, and those that were open before. */
export class WorkingFolder {
  readonly #getRuntime: () => DesktopRuntime
  /** Were open before, so the person knows them. */
  readonly #trusted: Set<string>
  #state: WorkspaceState
  /** The folder that was chosen last. It opens when its window is in front. */
  #choice: { readonly folder: string; readonly window: ShellWindow | null } | undefined
  /** Whether the person knows this folder. */
  #question: { readonly folder: string; readonly shown: Shown; readonly answer: Promise<number> } | undefined
  /** The dialog is open. */
  #picking: { readonly shown: Shown; readonly answer: Promise<string[]> } | undefined
  /** Of the folder that was chosen last, until it answers or another one opens. */
  #hearing: Hearing | undefined
  /** The folder that was chosen last, also once it is open. */
  #latest: { readonly conversationId: string; readonly heard: Promise<void> } | undefined
  /** The program should have started there. The folder that is open instead, nobody has chosen. */
  #missing: string | undefined

  constructor(getRuntime: () => DesktopRuntime, { missingFolder, ...start }: LaunchWorkspace) {
    this.#getRuntime = getRuntime
    this.#state = start
    this.#trusted = new Set(start.recentCwds)
    this.#missing = missingFolder
  }

  get active(): string {
    return this.#state.cwd
  }

  get recent(): readonly string[] {
    return this.#state.recentCwds
  }

  get chosenHere(): string | undefined {
    const { folder, window } = this.#choice ?? {}
    return window && window === this.#getRuntime().windowBus.primaryWindow() ? folder : undefined
  }

  /**
   * What is said in a chat waits for this, while the folder that was chosen for it hasn't answered. All new chats belong
   * there, too. Without an answer it fails until the drive is awake or a folder is chosen: else an agent would work in the former
   * one.
   */
  async hearingFor(conversationId: string): Promise<void> {
    const isNew = !this.#getRuntime().engine.resolveSessionIdForConversation(conversationId)
    const hearing = this.#hearing
    if (hearing && (isNew || hearing.conversationId === conversationId))
      await hearing.answer.catch(() => this.#chooseAgain(hearing))
    if (this.#missing) await this.#lookFor(this.#missing, conversationId)
  }

  /** Many drives take longer to wake up than anybody waits for them. */
  async #chooseAgain({ folder, conversationId }: Hearing): Promise<void> {
    await hearFrom(folder)
    if (isSilent(folder)) throw new Error(silenceOf(folder))
    const { ok } = await this.request(folder, conversationId)
    throw new Error(ok ? isBack(folder) : folderIsAway)
  }

  /** Its drive may have been plugged in since. Even then this prompt fails: the person has read another folder's name. */
  async #lookFor(missing: string, conversationId: string): Promise<void> {
    const { engine } = this.#getRuntime()
    const [{ folder }] = await Promise.all([engine.findPlace(conversationId), hearFrom(missing)])
    if (folder || this.#missing !== missing) return
    if (isSilent(missing)) throw new Error(silenceOf(missing))
    if (!resolveDirectory(missing)) throw new Error(isGone(missing))
    const isShown = ['', conversationId].includes(engine.getActiveConversationId())
    if (isShown) this.open(missing)
    else engine.moveConversation(conversationId, missing)
    throw new Error(isBack(missing))
  }

  /** Whoever waits for it goes on before a prompt does, which then finds the folder open. */
  #hear(folder: string, conversationId: string): Promise<void> {
    const heard = hearFrom(folder)
    const answer = heard.then(() => {
      if (isSilent(folder)) throw new Error(silenceOf(folder))
      if (this.#hearing?.answer === answer) this.#hearing = undefined
    })
    answer.catch(() => {}) // mostly nobody waits
    this.#hearing = { folder, conversationId, answer }
    this.#latest = { conversationId, heard }
    return heard
  }

  /** A drive may wake up when the person has chosen another folder there. The window shows that one already. */
  #isReplaced(heard: Promise<void>, conversationId: string): boolean {
    return this.#latest?.heard !== heard && this.#latest?.conversationId === conversationId
  }

  /** Whether the person knows it. */
  wasOpened(folder: string): boolean {
    return this.#trusted.has(folder)
  }

  /** For a folder that was heard from. False when it is none, or when the shown turn still works in the old one. */
  open(path: string): boolean {
    const { engine, logger, store, windowBus } = this.#getRuntime()
    const cwd = resolveDirectory(path)
    if (!cwd || !engine.setCwd(cwd)) {
      windowBus.pushCwdStateToWeb()
      return false
    }
    this.#hearing = undefined
    this.#missing = undefined
    this.#trusted.add(cwd)
    this.#choice = { folder: cwd, window: windowBus.primaryWindow() }
    const before = store.getPrefs()
    this.#state = { cwd, recentCwds: store.saveWorkspaceState(cwd, this.#state.recentCwds) }
    logger.info('workspace', `Switched cwd to ${cwd}`)
    windowBus.pushCwdStateToWeb({ isChosen: true })
    // Some settings follow from whether a folder was ever chosen.
    const prefs = store.getPrefs()
    if (prefs.interactiveApprovals !== before.interactiveApprovals)
      windowBus.pushIdeEventToWeb({ kind: 'prefs', prefs })
    windowBus
      .refreshGitStatusAndPush({ fresh: true })
      .catch((error) => logNonFatalError('desktop/main', error, 'cwd-refresh-git'))
    windowBus.focusWebInput()
    return true
  }

  /**
   * For a folder that a page names: a person has to know it, or say yes to it. By default the shown chat goes there. Who
   * chooses one while a question is open gets that in front; who opens a `chat` only looks at it.
   */
  async request(
    path: string,
    conversationId = this.#getRuntime().engine.getActiveConversationId(),
    from: 'choice' | 'chat' = 'choice',
  ): Promise<FolderSwitch> {
    const { windowBus } = this.#getRuntime()
    const shown = { conversationId, window: windowBus.primaryWindow() }
    const refuse = (reason: 'invalid' | 'busy' | 'canceled'): FolderSwitch => {
      // Who says no to another folder has chosen this one.
      windowBus.pushCwdStateToWeb(reason === 'canceled' ? { isChosen: true } : undefined)
      return { ok: false, reason }
    }
    const heard = this.#hear(path, conversationId)
    await heard
    if (this.#isReplaced(heard, conversationId)) return { ok: false, reason: 'canceled' }
    const cwd = resolveDirectory(path)
    if (!cwd) return refuse('invalid')
    const prompted = !this.wasOpened(cwd)
    const answer = prompted ? await this.#ask(cwd, shown, from) : 'yes'
    if (answer !== 'yes') return refuse(answer)
    return this.#openFor(shown, cwd) ? { ok: true, cwd, prompted } : { ok: false, reason: 'apply_failed' }
  }

  /** The window shows a new chat there, if the person knows the folder or says yes to it. */
  async beginChatIn(path: string): Promise<void> {
    const { engine, prompts, windowBus } = this.#getRuntime()
    await this.#hear(path, '')
    const folder = resolveDirectory(path)
    if (!folder) return
    if (!this.wasOpened(folder) && (await this.#ask(folder, this.#shown())) !== 'yes') return
    engine.setConversation('') // the shown chat stays where it is
    prompts.lookAt('')
    if (this.#choose(folder)) windowBus.sendToFocusedRenderer(DesktopIpcChannels.SHORTCUT, 'new-chat')
  }

  /** Lets the person choose one. While the dialog is open, it comes to the front again, and its first caller has the answer. */
  async pick(): Promise<boolean> {
    const { dialogs } = desktopShell
    const shown = this.#shown()
    if (this.#picking) {
      Object.assign(this.#picking.shown, shown)
      dialogs.bringForward(shown.window, this.#picking.answer)
      return false
    }
    const options = { title: 'Choose Vantrel folder', defaultPath: this.active, folder: true }
    const answer = dialogs.open(shown.window, options)
    this.#picking = { shown, answer }
    const [chosen] = await answer.finally(() => {
      this.#picking = undefined
    })
    if (chosen) {
      const { conversationId } = shown
      // To a project's path that is typed, some dialogs add the only folder in it.
      const folder = basename(chosen) === '.git' ? dirname(chosen) : chosen
      const heard = this.#hear(folder, conversationId)
      await heard
      return !this.#isReplaced(heard, conversationId) && this.#openFor(shown, folder)
    }
    this.#getRuntime().windowBus.focusWebInput()
    return false
  }

  #shown(): Shown {
    const { engine, windowBus } = this.#getRuntime()
    return { conversationId: engine.getActiveConversationId(), window: windowBus.primaryWindow() }
  }

  /** The person may have gone on to another chat or window before they chose. What is shown there stays where it is. */
  #openFor({ conversationId, window }: Shown, path: string): boolean {
    const { engine, prompts, store, windowBus } = this.#getRuntime()
    const shown = engine.getActiveConversationId()
    const isNewHere = !conversationId && window === windowBus.primaryWindow() && ['', prompts.begun].includes(shown)
    if (isNewHere || (conversationId && shown === conversationId)) return this.#choose(path)
    const folder = resolveDirectory(path)
    if (!folder) return false
    const { cwd, recentCwds } = this.#state
    this.#trusted.add(folder)
    this.#state = { cwd, recentCwds: store.saveWorkspaceState(cwd, [folder, ...recentCwds]) }
    if (conversationId) engine.moveConversation(conversationId, folder)
    else this.#choice = { folder, window }
    return true
  }

  /** Opens a folder in which the person is about to ask something. A model here can read what it has to know of it before. */
  #choose(path: string): boolean {
    const isOpen = this.open(path)
    if (isOpen && !isSmokeExit()) {
      const { engine } = this.#getRuntime()
      engine
        .prewarmInferenceConnection()
        .catch((error) => logNonFatalError('desktop/main', error, 'prewarm-on-folder-choice'))
    }
    return isOpen
  }

  /** One question at a time. */
  async #ask(folder: string, shown: Shown, from: 'choice' | 'chat' = 'choice'): Promise<'yes' | 'busy' | 'canceled'> {
    const { logger, windowBus } = this.#getRuntime()
    const { dialogs } = desktopShell
    if (this.#question) {
      logger.warn('security', `Ignored concurrent workspace re-root request to ${folder}`)
      if (from === 'chat') return 'busy'
      if (this.#question.folder === folder) Object.assign(this.#question.shown, shown)
      dialogs.bringForward(shown.window, this.#question.answer)
      return 'busy'
    }
    windowBus.pushCwdStateToWeb() // nothing has changed yet
    const answer = dialogs.message(shown.window, {
      kind: 'warning',
      title: 'Switch Folder',
      message: 'Switch to this folder?',
      detail: `${folder}\n\nAllow only if you recognize it.`,
      buttons: ['Cancel', 'Switch Folder'],
      defaultId: 0,
      cancelId: 0,
    })
    this.#question = { folder, shown, answer }
    const isConfirmed = await answer
      .finally(() => {
        this.#question = undefined
      })
      .then((button) => button === 1)
    if (!isConfirmed) logger.warn('security', `User declined workspace re-root to ${folder}`)
    return isConfirmed ? 'yes' : 'canceled'
  }
}

export const isGone = (folder: string) => `${folder} isn't there. ${folderIsAway}`

const isBack = (folder: string) => `${folder} is there again.`
