/*
 * Answers the calls by which the settings pages read, change and try out the Claude and
 * Antigravity delegates. A change is stored first and the agent is probed afterwards, so the
 * status already reflects it. `tellClaude` and `tellAntigravity` then both push the status as an
 * event and return it, which keeps the caller and the listeners at the same state. Antigravity's
 * install and login steps go through `orReason`, which turns a failure into an answer.
 */
import type { AntigravityDelegateStatus } from '#shared/contracts/antigravity-status.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { ClaudeDelegateStatus } from '#shared/contracts/status.ts'
import type { AntigravityDelegateCalls } from '#shared/ipc/calls/antigravity-delegate.ts'
import type { ClaudeDelegateCalls } from '#shared/ipc/calls/claude-delegate.ts'
import type { IdeEvent } from '#shared/ipc/events.ts'
import { type JsonRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { SecretSlot } from '../base/settings/secret-slot.ts'
import { invokeFamily } from '../host/ipc/invoke-family.ts'
import type { AntigravitySetup } from './antigravity-setup.ts'
import type { ClaudeDelegateManager } from './claude/claude-delegate.ts'

/**
 * What both agents need alike. `push` reaches the listeners, while the return value of a call
 * reaches only its caller.
 */
interface SettingsHost {
  readonly prefs: Readonly<DesktopPrefs>
  readonly applyPrefs: (patch: Partial<DesktopPrefs>) => unknown
  readonly apiKey: SecretSlot
  readonly push: (event: IdeEvent) => void
}
export interface ClaudeSettingsHost extends SettingsHost {
  readonly claude: ClaudeDelegateManager
}
export interface AntigravitySettingsHost extends SettingsHost {
  readonly antigravity: AntigravitySetup
}

/** Whoever changes something learns at once whether it works. */
export const claudeDelegateInvokes = invokeFamily<ClaudeDelegateCalls, ClaudeSettingsHost>({
  delegateClaudeGetStatus: (host) => refreshClaude(host),
  delegateClaudeSetConfig(host, config) {
    // `named` adds the prefix: a field `binaryPath` is stored as `claudeDelegateBinaryPath`.
    host.applyPrefs(named('claudeDelegate', config))
    return refreshClaude(host)
  },
  delegateClaudeSetApiKey(host, { apiKey }) {
    keep(host.apiKey, apiKey)
    return refreshClaude(host)
  },
  delegateClaudeClearApiKey(host) {
    host.apiKey.clear()
    return refreshClaude(host)
  },
  async delegateClaudeTest(host) {
    const status = await host.claude.test()
    // `ok` repeats `ready`, so a trial that fails is an ordinary answer with the reason in the
    // status.
    return { ...tellClaude(host, status), ok: status.ready }
  },
})

export const refreshClaude = async (host: ClaudeSettingsHost) => tellClaude(host, await host.claude.status.refresh())

/**
 * `prefs` is taken from the host only when the status is there, so it is read after the probe and
 * not before it.
 */
function tellClaude({ prefs, push }: ClaudeSettingsHost, claudeDelegateStatus: ClaudeDelegateStatus) {
  push({ kind: 'claude_delegate_status', claudeDelegateStatus, prefs })
  return { claudeDelegateStatus, prefs }
}

export const antigravityDelegateInvokes = invokeFamily<AntigravityDelegateCalls, AntigravitySettingsHost>({
  delegateAntigravityGetStatus(host) {
    // Not awaited: the caller gets the last known status at once, and the fresh one follows as a
    // pushed event. The rejection has to be caught here, since nobody else holds this promise.
    refreshAntigravity(host).catch((error) => logNonFatalError('desktop/delegates', error, 'refresh-antigravity'))
    return { antigravityDelegateStatus: host.antigravity.status.current, prefs: host.prefs }
  },
  delegateAntigravitySetConfig(host, config) {
    host.applyPrefs(named('antigravityDelegate', config))
    return refreshAntigravity(host)
  },
  delegateAntigravityInstallCli: (host) =>
    orReason(host, async () => {
      const status = await host.antigravity.installCli()
      // An installation can end without an exception and still leave no program, so `ok` follows
      // the status.
      return { ...tellAntigravity(host, status), ok: status.installed }
    }),
  delegateAntigravityStartLogin: (host) =>
    orReason(host, async () => {
      const { authUrl } = await host.antigravity.startLogin()
      // `authorizeUrl` is left out altogether when the login has no address to open.
      return { ...tellAntigravity(host, host.antigravity.status.current), ...(authUrl && { authorizeUrl: authUrl }) }
    }),
  delegateAntigravitySubmitLoginCode: (host, { code }) =>
    orReason(host, async () => {
      // A code that isn't text is passed on as an empty one.
      const isTaken = await host.antigravity.submitLoginCode(textOf(code) ?? '')
      // The status is probed even if the code wasn't taken, so that the refusal comes with the
      // present state.
      const told = await refreshAntigravity(host, true)
      return isTaken ? told : { ...told, ok: false, error: 'No active Antigravity login session.' }
    }),
  async delegateAntigravityCancelLogin(host) {
    await host.antigravity.cancelLogin()
    return refreshAntigravity(host)
  },
  delegateAntigravitySetApiKey(host, { apiKey }) {
    keep(host.apiKey, apiKey)
    // A quota that was read with the former key may not hold for the new one, hence the forced
    // refresh.
    return refreshAntigravity(host, true)
  },
  delegateAntigravityClearApiKey(host) {
    host.apiKey.clear()
    return refreshAntigravity(host, true)
  },
  async delegateAntigravityTest(host) {
    const told = await refreshAntigravity(host, true)
    return { ...told, ok: told.antigravityDelegateStatus.ready }
  },
})

/**
 * The quota is refreshed by force only on request. Reading the status, changing the configuration
 * and cancelling a login leave that off.
 */
export const refreshAntigravity = async (host: AntigravitySettingsHost, forceQuotaRefresh = false) =>
  tellAntigravity(host, await host.antigravity.probe({ forceQuotaRefresh }))

function tellAntigravity(
  { prefs, push }: AntigravitySettingsHost,
  antigravityDelegateStatus: AntigravityDelegateStatus,
) {
  push({ kind: 'antigravity_delegate_status', antigravityDelegateStatus, prefs })
  return { antigravityDelegateStatus, prefs }
}

/** What goes wrong is shown beside the state that it has left. */
async function orReason<Told extends object>(host: AntigravitySettingsHost, act: () => Promise<Told>) {
  try {
    return await act()
  } catch (error) {
    // Read after the failure, so that changes which `act` made before it failed are included.
    // Nothing is pushed in this case; only the caller hears of it.
    const { prefs } = host
    return { ok: false, error: messageOf(error), antigravityDelegateStatus: host.antigravity.status.current, prefs }
  }
}

/** Settings of one agent by their names among all settings. Whoever stores them checks each value. */
const named = (agent: string, config: JsonRecord): Partial<DesktopPrefs> =>
  Object.fromEntries(
    Object.entries(config).map(([name, value]) => [`${agent}${name.charAt(0).toUpperCase()}${name.slice(1)}`, value]),
  )

/** Nothing typed means that the key is to go. */
function keep(slot: SecretSlot, typed: unknown): void {
  // Text of mere spaces counts as nothing typed, and the saved key is cleared.
  const key = trimmedTextOf(typed)
  if (key) slot.save(key)
  else slot.clear()
}
