import { setTimeout as wait } from 'node:timers/promises'
import { hasAgentModel } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import {
  isAgentTavikModelSelection,
  isStrictLocalModelSelection,
  shouldBypassCloudAuthForSubmit,
  shouldEnterOfflineLocalOnlyMode,
} from '#shared/models/model-selection.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { isSmokeExit } from '../../base/env/smoke-env.ts'
import { personLeaves } from '../../base/person.ts'
import type { CloudAccount, CloudSession } from '../../host/account/cloud-account.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

const focusReverifyInterval = 300_000
/** For a cloud that says nothing, as in a network that wants to be logged in to. */
const firstAnswerLimit = 5000
/** How long a person stays without their account after the cloud is back, at most. */
const outageInterval = 10_000

/**
 * Keeps the runtime, the settings, the engine and the pages in step with the account: signed in, local only or signed
 * out.
 */
export class AuthCoordinator {
  readonly #getRuntime: () => DesktopRuntime
  readonly #account: CloudAccount
  #isChecking = false
  #isLoggingOut = false
  /** The person has logged out, and a page still stores what their agents said. */
  #isLogoutDue = false
  /** The account of the person at the computer, also in "Local". */
  #accountId: string | undefined
  /** The cloud has answered for the account. Until then it counts as signed in as it was. */
  #isConfirmed = false
  #lastVerifiedAt = 0
  #nextLook: NodeJS.Timeout | undefined

  constructor(account: CloudAccount, getRuntime: () => DesktopRuntime) {
    this.#getRuntime = getRuntime
    this.#account = account
    this.#accountId = account.currentSession?.accountId
    account.onSessionChange((session) => this.#followSession(session))
  }

  // What the pages are told

  /** The state as it is known now. While it's being found out, its result follows. */
  syncWindowAuthState(): void {
    const { authVerified, localOnlyMode } = this.#getRuntime()
    if (authVerified) this.pushAuthStateToWeb(this.#account.currentSession)
    else if (localOnlyMode) this.pushAuthLocalOnlyToWeb()
    else if (!this.#isChecking) this.pushAuthStateToWeb(null)
  }

  /**
   * With an account, only the network is missing: what is said now belongs into it. The address tells who could go back into
   * theirs without a code.
   */
  pushAuthLocalOnlyToWeb(isByChoice = isLocalByChoice(this.#getRuntime())): void {
    const { accountId = '', email = '', label = '' } = this.#account.currentSession ?? {}
    const address = email || label || accountId
    this.#push({ state: 'local_only', accountId: isByChoice ? '' : accountId, email: address, label: 'Local Mode' })
  }

  /** Null: signed out. */
  pushAuthStateToWeb(session: CloudSession | null): void {
    const { accountId = '', email = '', label = '' } = session ?? {}
    this.#push({ state: session ? 'signed_in' : 'signed_out', accountId, email, label })
  }

  #push(state: { state: 'signed_in' | 'local_only' | 'signed_out'; accountId: string; email: string; label: string }) {
    const { prefs, windowBus } = this.#getRuntime()
    // Before the account: a page that knows no settings yet would name the cloud's usual model.
    windowBus.pushIdeEventToWeb({ kind: 'prefs', prefs })
    const hasEnded = state.state === 'signed_out' && this.#hasEnded
    windowBus.pushEventToWeb({ kind: 'auth', ...state, ...(hasEnded && { hasEnded }) })
  }

  /**
   * The cloud has ended the last session, perhaps before there was a page or in an earlier run. Nobody has logged in since,
   * or chosen to do without.
   */
  get #hasEnded(): boolean {
    const { localOnlyMode, vantrelMode } = this.#getRuntime().prefs
    return !this.#account.currentSession && !this.#isLoggingOut && !localOnlyMode && vantrelMode === 'cloud'
  }

  // What a person does

  /** Takes over a session that the cloud has just given or confirmed. `isAsBefore`: nobody has just signed in or come back. */
  activateVerifiedSession(session: CloudSession, { hydrateJobs = false, isAsBefore = false } = {}): void {
    const runtime = this.#getRuntime()
    this.#lastVerifiedAt = Date.now()
    this.#isConfirmed = true
    runtime.authVerified = true
    runtime.localOnlyMode = false

    const { localOnlyMode, vantrelMode, runtimeTrack, selectedModel } = runtime.prefs
    const cloudModel = isAgentTavikModelSelection(selectedModel) ? this.#cloudModelFor(runtime, isAsBefore) : ''
    if (localOnlyMode || vantrelMode !== 'cloud' || runtimeTrack !== 'pro' || cloudModel) {
      runtime.applyPrefs({
        localOnlyMode: false,
        vantrelMode: 'cloud',
        runtimeTrack: 'pro',
        egressPolicy: 'pro_cloud',
        ...(cloudModel && { selectedModel: cloudModel }),
      })
    }
    this.#forgetLeftModel()
    runtime.engine.setAccessToken(session.accessToken)
    this.pushAuthStateToWeb(session)
    this.#warmUp({ hydrateJobs })
  }

  /**
   * The one that was left when the cloud was, else the usual one for who has no model here. A choice of before stays: that
   * model may be away only for now.
   */
  #cloudModelFor({ localModels, prefs: { leftCloudModel } }: DesktopRuntime, isAsBefore: boolean): string {
    if (leftCloudModel || isAsBefore) return leftCloudModel
    return hasAgentModel(localModels.buildSnapshot()) ? '' : defaultCloudModelId
  }

  #forgetLeftModel() {
    const { applyPrefs, prefs } = this.#getRuntime()
    if (prefs.leftCloudModel) applyPrefs({ leftCloudModel: '' })
  }

  /** From now on nothing goes to the cloud, also after the next start. */
  enterLocalOnlyMode(): Readonly<DesktopPrefs> {
    this.#goLocal({ forGood: true })
    return this.#getRuntime().prefs
  }

  exitLocalOnlyMode(): void {
    const runtime = this.#getRuntime()
    runtime.localOnlyMode = false
    runtime.authVerified = false
    if (runtime.prefs.localOnlyMode) runtime.applyPrefs({ localOnlyMode: false })
    const session = this.#account.currentSession
    if (session) this.verifyAuthStateAsync({ wantsAccount: true }).catch(report('exit-local-only'))
    else this.pushAuthStateToWeb(null)
  }

  /** From now on the person is logged out when the program quits, if not before. */
  announceLogout(): void {
    this.#isLogoutDue = this.#account.currentSession !== null
  }

  /** For a program that quits: nothing begins any more, and nobody waits for the cloud. */
  finishLogout(): void {
    if (this.#isLogoutDue) this.#logOut().catch(report('finish-logout'))
  }

  async performLogout(): Promise<void> {
    // Whoever works without an account goes on.
    if (!this.#account.currentSession) return this.syncWindowAuthState()
    const toldCloud = this.#logOut()
    this.#warmUp()
    await toldCloud
    this.#getRuntime().logger.info('auth', 'Logged out')
  }

  /** Here the session is gone at once, and what worked for it has ended. Done when the cloud was told, or didn't answer. */
  async #logOut(): Promise<void> {
    const runtime = this.#getRuntime()
    this.#isLoggingOut = true
    try {
      runtime.applyPrefs({ egressPolicy: runtime.prefs.offlineForced ? 'strict_local' : 'local_with_byo' })
      const toldCloud = this.#account.logout()
      // Pages forget the account at this, which they don't when the network is gone.
      this.pushAuthStateToWeb(null)
      this.#leaveCloud({ forGood: true })
      this.#forgetLeftModel()
      return toldCloud
    } finally {
      this.#isLoggingOut = false
    }
  }

  // Checking the account

  /**
   * Asks the cloud whether the session is still good. Until it answers, whoever was signed in is. In the background, a
   * person whose session is good notices nothing. Who has none goes on locally, unless they are about to sign in.
   */
  async verifyAuthStateAsync({ background = false, wantsAccount = false } = {}): Promise<void> {
    this.#enterAsBefore()
    if (this.#isChecking) return
    this.#isChecking = true
    try {
      await this.#verify({ background, wantsAccount })
    } finally {
      this.#isChecking = false
    }
  }

  /** The window has the focus again, the network is back, or the computer woke up. */
  async verifyAuthStateOnRecovery(reason: 'focus' | 'online' | 'resume'): Promise<void> {
    const runtime = this.#getRuntime()
    if (isLocalByChoice(runtime)) return
    if (!runtime.authVerified && !this.#account.currentSession) return
    if (runtime.localOnlyMode && runtime.engine.isTurnActive()) return this.#lookAgain()
    if (reason === 'focus' && Date.now() - this.#lastVerifiedAt < focusReverifyInterval) return
    await this.verifyAuthStateAsync({ background: true })
  }

  #enterAsBefore() {
    const runtime = this.#getRuntime()
    const session = this.#account.currentSession
    if (!session || runtime.authVerified || runtime.localOnlyMode) return
    runtime.authVerified = true
    runtime.engine.setAccessToken(session.accessToken)
    this.pushAuthStateToWeb(session)
    this.#startEngine({ hydrateJobs: true })
  }

  async #verify({ background, wantsAccount }: { background: boolean; wantsAccount: boolean }) {
    const runtime = this.#getRuntime()
    if (isLocalByChoice(runtime)) {
      this.#goLocal({ hydrateJobs: true })
      return
    }
    const accountId = this.#accountId
    /** Chosen, signed in or signed out while the cloud took its time. What it says is about somebody else then. */
    const isOutdated = () => this.#accountId !== accountId || isLocalByChoice(runtime)
    this.#lastVerifiedAt = Date.now()
    const answer = this.#account.verifyOrRefreshSessionWithStatus()
    const look = runtime.localServers.qwen4.lookForServer().catch(report('look-for-server'))
    if (!this.#isConfirmed && !(await comesWithin(firstAnswerLimit, answer)) && !isOutdated()) {
      await this.#continueOffline()
    }
    const { session, offline } = await answer
    // With a server of their own nobody needs the cloud's model. The look may wait for a person's word.
    await comesWithin(firstAnswerLimit, look)
    if (isOutdated()) return
    // Whoever works without the cloud by now isn't disturbed.
    if (runtime.localOnlyMode && runtime.engine.isTurnActive()) return this.#lookAgain()

    if (session) {
      if (background && this.#isConfirmed) {
        runtime.engine.setAccessToken(session.accessToken)
        return
      }
      runtime.logger.info('auth', `Session verified (${session.email || session.accountId})`)
      this.activateVerifiedSession(session, { hydrateJobs: true, isAsBefore: !wantsAccount })
    } else if (!offline) {
      if (runtime.localOnlyMode) this.#goLocal({ hydrateJobs: true })
      else if (this.#hasEnded) this.pushAuthStateToWeb(null)
      else if (!wantsAccount) this.#goLocal({ forGood: true })
    } else if (background && this.#isConfirmed) {
      runtime.logger.info('auth', 'Background auth check skipped while offline — keeping session')
    } else await this.#continueOffline()
  }

  /** The cloud can't be reached. Who has a model here goes on with that; for all others their account stays as it was. */
  async #continueOffline() {
    this.#lookAgain()
    const runtime = this.#getRuntime()
    const { engine, localModels, localServers, logger } = runtime
    if (runtime.localOnlyMode) return
    const accountId = this.#accountId
    await localModels.ensureProbed().catch(report('offline-local-model-probe'))
    if (this.#accountId !== accountId || runtime.localOnlyMode || engine.isTurnActive()) return
    const hasInstalledLocalWeights = localServers.qwen4.resolvePaths().installed || localModels.hasAnyInstalledVariant()
    const { selectedModel } = runtime.prefs
    if (!shouldEnterOfflineLocalOnlyMode({ offline: true, hasInstalledLocalWeights, selectedModel })) return
    logger.info('auth', 'Offline (WorkOS unreachable) — keeping local Zuzurav 2 Mini usable in local_only mode')
    this.#goLocal()
  }

  /** Nobody says when the cloud answers again. */
  #lookAgain() {
    clearTimeout(this.#nextLook)
    this.#nextLook = setTimeout(() => {
      this.verifyAuthStateOnRecovery('online').catch(report('look-again'))
    }, outageInterval).unref()
  }

  /** The session was renewed, the cloud has ended it, or somebody else has come. */
  #followSession(session: CloudSession | null) {
    const runtime = this.#getRuntime()
    const left = this.#accountId
    this.#accountId = session?.accountId
    if (left !== undefined && left !== session?.accountId) {
      this.#isConfirmed = false
      this.#isLogoutDue = false
      this.#forgetLeftModel()
      if (!runtime.authVerified) this.#makePagesForget(left)
      personLeaves()
    }
    runtime.authVerified &&= session !== null
    if (!runtime.localOnlyMode) runtime.engine.setAccessToken(session?.accessToken ?? null)
    if (session || this.#isLoggingOut) return
    runtime.logger.warn('auth', 'Session lost (refresh rejected)')
    this.pushAuthStateToWeb(null)
    if (runtime.localOnlyMode) this.pushAuthLocalOnlyToWeb()
  }

  /** Pages that were opened in "Local" don't know whose chats they show, and would keep them for the next person. */
  #makePagesForget(accountId: string) {
    this.#push({ state: 'local_only', accountId, email: '', label: 'Local Mode' })
    this.pushAuthStateToWeb(null)
  }

  // Working without the cloud

  #goLocal({ forGood = false, hydrateJobs = false } = {}) {
    this.#leaveCloud({ forGood })
    this.#warmUp({ hydrateJobs })
  }

  #leaveCloud({ forGood }: { forGood: boolean }) {
    const runtime = this.#getRuntime()
    runtime.localOnlyMode = true
    runtime.authVerified = false
    this.#isConfirmed = false
    runtime.engine.setAccessToken(null)
    // Before the settings change: a page with an account would choose the cloud again.
    this.pushAuthLocalOnlyToWeb(forGood || isLocalByChoice(runtime))
    const { localOnlyMode, selectedModel } = runtime.prefs
    const needsCloud = !shouldBypassCloudAuthForSubmit(selectedModel)
    const patch: Partial<DesktopPrefs> = {
      ...(forGood && !localOnlyMode && { localOnlyMode: true, vantrelMode: 'local', runtimeTrack: 'local' }),
      ...(needsCloud && { selectedModel: AGENT_TAVIK_MODEL_OPTION_ID, leftCloudModel: selectedModel }),
    }
    if (Object.keys(patch).length > 0) runtime.applyPrefs(patch)
  }

  /** Starts what the first prompt will need. */
  #warmUp({ hydrateJobs = false } = {}) {
    const { localModels, prefs } = this.#getRuntime()
    this.#startEngine({ hydrateJobs })
    if (isSmokeExit() || !isStrictLocalModelSelection(prefs.selectedModel)) return
    localModels.probeAndPrewarmIfConfigured().catch(report('local-model-prewarm'))
  }

  #startEngine({ hydrateJobs }: { hydrateJobs: boolean }) {
    const runtime = this.#getRuntime()
    const { chatStates, engine, localOnlyMode, logger } = runtime
    const withoutCloud = isLocalByChoice(runtime) ? 'Local-only warm start' : 'Offline local warm start'
    const start = localOnlyMode ? withoutCloud : 'Warm start'
    engine
      .start()
      .then(() => chatStates.recall().catch(report('recall-chat-states')))
      .then(() => (hydrateJobs ? engine.hydrateJobsForConversation() : undefined))
      .catch((error: Error) => logger.warn('engine', `${start} failed: ${error.message}`))
  }
}

/** The saved choice, not a start without a network. */
export const isLocalByChoice = ({ localOnlyMode, prefs }: Pick<DesktopRuntime, 'localOnlyMode' | 'prefs'>): boolean =>
  localOnlyMode && prefs.localOnlyMode

const comesWithin = (limit: number, answer: Promise<unknown>): Promise<boolean> =>
  Promise.race([answer.then(() => true), wait(limit, false, { ref: false })])

const report = (context: string) => (error: unknown) => logNonFatalError('desktop/auth', error, context)
