/*
 * Keeps a summary of this computer's swarm activity in a local file and, while the account can be
 * reached, in the account's list of computers. Changes of the models come in through #notify,
 * which waits a little before it sends; logins, preference changes and the heartbeat go through
 * #follow, which sends at once. Both end in #push, which lets one request run at a time and
 * remembers the mark of the last summary that the account accepted. Comparing marks keeps
 * unchanged summaries from being sent again by #notify.
 */
import { existsSync } from 'node:fs'
import { hostname } from 'node:os'
import path from 'node:path'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { SwarmSummary } from '#shared/contracts/swarm-summary.ts'
import { type JsonRecord, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import type { CloudAccount } from '../../host/account/cloud-account.ts'
import type { Feature } from '../../host/feature.ts'
import { buildDesktopHostIdentity } from './host-identity.ts'
import { summarizeSwarmForHost } from './swarm-host-summary.ts'

export interface HostSwarmSyncOptions {
  readonly account: () => Pick<CloudAccount, 'currentSession' | 'onSessionChange' | 'getSyncToken'>
  readonly models: {
    buildSnapshot(): LocalModelSnapshot
    /** Something may have changed of them. */
    onPush(listener: (snapshot: LocalModelSnapshot) => void): unknown
  }
  readonly isLocalOnly: () => boolean
  readonly appVersion: string
  readonly warn: (message: string) => void
  /** False in trial runs: they belong to no list of computers. */
  readonly isEnabled?: boolean
  readonly debounceMs?: number
  readonly heartbeatMs?: number
}

/**
 * 'not_found' is kept apart from 'error' because it is the one outcome that leads to a
 * registration.
 */
type Outcome = 'ok' | 'not_found' | 'error'

const ANSWER_MS = 10_000
const LONGEST_VERSION = 64

/** Lets the account's other devices see what this computer downloads and shares, while the person is logged in. */
export class DesktopHostSwarmSync implements Feature {
  readonly #options: HostSwarmSyncOptions
  #stopListening = () => {}
  #heartbeat: NodeJS.Timeout | undefined
  /**
   * Set while a push waits for its debounce; #notify starts no second timer meanwhile.
   */
  #soon: NodeJS.Timeout | undefined
  #isClosed = false
  #isPushing = false
  #mustPushAgain = false
  /**
   * Mark of the last summary the account took. It is empty before that and after going offline,
   * and an empty text equals no mark.
   */
  #pushed = ''
  /**
   * Mark of the last summary handed to the file, kept apart from #pushed because the file is also
   * written when nobody is logged in.
   */
  #written = ''

  constructor(options: HostSwarmSyncOptions) {
    this.#options = options
  }

  start(): void {
    // This comes before the check for trial runs, so the summary file is kept up to date there
    // too.
    this.#options.models.onPush((snapshot) => this.#notify(snapshot))
    if (this.#options.isEnabled === false) return
    const { account, heartbeatMs = 30_000 } = this.#options
    this.#stopListening = account().onSessionChange(() => this.#follow())
    // The timer is unref'd, so it doesn't keep the process alive. Each beat sends even an
    // unchanged summary, which also repeats a push that failed.
    this.#heartbeat = setInterval(() => this.#follow(), heartbeatMs).unref()
    this.#follow()
  }

  /** Who logs in is still local-only when the session comes. */
  onPrefsChange(after: Pick<DesktopPrefs, 'localOnlyMode'>, before: Pick<DesktopPrefs, 'localOnlyMode'>): void {
    if (after.localOnlyMode !== before.localOnlyMode) this.#follow()
  }

  close(): void {
    this.#isClosed = true
    this.#stopListening()
    clearInterval(this.#heartbeat)
    clearTimeout(this.#soon)
  }

  #notify(snapshot = this.#options.models.buildSnapshot()) {
    // Summarizing comes before the test for being online, because it also writes the file.
    const mark = markOf(this.#summarize(snapshot))
    // A change during the wait needs no timer of its own: #push builds a fresh snapshot when it
    // runs. With the default, changes at 0, 1 and 2 seconds make one push at 3 seconds.
    if (!this.#isOnline || mark === this.#pushed || this.#soon) return
    const { debounceMs = 3000 } = this.#options
    this.#soon = setTimeout(() => {
      this.#soon = undefined
      void this.#push()
    }, debounceMs).unref()
  }

  get #isOnline(): boolean {
    const { account, isEnabled = true, isLocalOnly } = this.#options
    return isEnabled && !this.#isClosed && !isLocalOnly() && account().currentSession !== null
  }

  #follow() {
    // Forgetting the mark makes the next summary count as new once the computer is online again.
    if (this.#isOnline) void this.#push()
    else this.#pushed = ''
  }

  /** One at a time; whoever asks meanwhile is served after it. Never fails. */
  async #push(): Promise<void> {
    // The person may have logged out or gone local-only while the timer ran.
    if (!this.#isOnline) return
    if (this.#isPushing) {
      this.#mustPushAgain = true
      return
    }
    this.#isPushing = true
    try {
      const snapshot = this.#options.models.buildSnapshot()
      const summary = this.#summarize(snapshot)
      // The mark moves on when the account has accepted the summary. After any other outcome the
      // old one stays, so the next #notify still sees a difference.
      if ((await this.#tell(summary, snapshot.hardware)) === 'ok') this.#pushed = markOf(summary)
    } catch (error) {
      this.#options.warn(`The account's list of computers wasn't brought up to date: ${messageOf(error)}`)
    } finally {
      this.#isPushing = false
    }
    if (!this.#mustPushAgain) return
    this.#mustPushAgain = false
    // Going through #notify drops the extra push when the summary is the same as the one just
    // sent, and otherwise lets it wait for the debounce.
    this.#notify()
  }

  /**
   * Tries a heartbeat first, as the computer is usually known, and registers it when the account
   * answers that it isn't. Registering sends the same report, so no second heartbeat is needed.
   */
  async #tell(swarmSummary: SwarmSummary, { deviceName }: LocalModelSnapshot['hardware']): Promise<Outcome> {
    const { appVersion } = this.#options
    const { arch, platform } = process
    const identity = buildDesktopHostIdentity({ hostname: hostname(), platform, arch, deviceName })
    const report = { daemonVersion: appVersion.trim().slice(0, LONGEST_VERSION), swarmSummary }
    const outcome = await this.#mutate('desktop:heartbeatHost', { hostId: identity.hostId, ...report })
    if (outcome !== 'not_found') return outcome
    // The list of workspace roots is sent empty, so no folder of this computer is named in it.
    const registration = { ...identity, workspaceRoots: [], capabilities: ['local_swarm'], ...report }
    return this.#mutate('desktop:registerHost', registration)
  }

  async #mutate(name: string, args: object): Promise<Outcome> {
    // A 401 or 403 leads to one more round, in which getSyncToken is told that it is the second.
    // Other failures end at once; a timeout or a broken connection throws and is caught in #push.
    for (const isSecondTry of [false, true]) {
      const grant = await this.#options.account().getSyncToken(isSecondTry)
      const [token, backend] = [textOf(grant.token), textOf(grant.convexUrl)]
      if (!grant.ok || !token || !backend) return 'error'
      const response = await fetch(`${backend.replace(/\/+$/, '')}/api/mutation`, {
        method: 'POST',
        headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
        body: JSON.stringify({ path: name, args, format: 'json' }),
        signal: AbortSignal.timeout(ANSWER_MS),
      })
      const answer = parseRecord(await response.text())
      // The request can succeed while the mutation inside it fails, so the body decides the
      // outcome.
      if (response.ok) return outcomeOf(answer)
      if (response.status !== 401 && response.status !== 403) return 'error'
    }
    return 'error'
  }

  /** Other programs of the person read the summary from a file. */
  #summarize(snapshot: LocalModelSnapshot): SwarmSummary {
    const summary = summarizeSwarmForHost(snapshot, Date.now())
    const mark = markOf(summary)
    // The folder is not created for this. As long as it is missing the mark stays unset, and the
    // file is written on the first summary after it appears.
    if (mark !== this.#written && existsSync(snapshot.modelsRootDir)) {
      // Set before the write ends, so that a second call in the meantime doesn't write the same
      // summary again.
      this.#written = mark
      const file = path.join(snapshot.modelsRootDir, 'swarm-summary.json')
      writeFileAtomic(file, JSON.stringify(summary)).catch((error) => logNonFatalError('swarm-summary', error, file))
    }
    return summary
  }
}

/** The same as long as nothing but the time has changed. */
const markOf = (summary: SwarmSummary) => JSON.stringify({ ...summary, updatedAtMs: 0 })

/**
 * A missing computer is recognized by the error's code or, where that is absent, by the words of
 * its message. An answer that isn't a JSON record counts as an error.
 */
function outcomeOf(answer: JsonRecord | undefined): Outcome {
  if (answer?.status === 'success') return 'ok'
  const isUnknown =
    recordOf(answer?.errorData)?.code === 'not_found' ||
    /not registered|not_found/i.test(textOf(answer?.errorMessage) ?? '')
  return isUnknown ? 'not_found' : 'error'
}
