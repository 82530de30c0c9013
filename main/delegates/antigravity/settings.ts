/*
 * Reduces the program-wide preferences to the read-only settings that one delegate works with. The
 * types of the modes are taken straight from the preferences, so a mode added there is accepted
 * here without an edit. The function keeps nothing between calls: it builds a new object from the
 * preferences it is given, and a later change to them needs another call.
 */
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { DelegateConfig } from '../manager.ts'

export const ANTIGRAVITY_API_KEY_SECRET_NAME = 'antigravity_delegate.apiKey'

export interface AntigravityDelegateSettings extends DelegateConfig {
  readonly authMode: DesktopPrefs['antigravityDelegateAuthMode']
  /** With the person's own sign-in, or with one for this program alone. */
  readonly profileMode: DesktopPrefs['antigravityDelegateProfileMode']
  /** Empty: found by itself. */
  readonly binaryPath: string
  /** Empty: the agent's own choice. The same for the effort. */
  readonly model: string
  readonly effort: string
  readonly executionMode: DesktopPrefs['antigravityDelegateExecutionMode']
  readonly enableSandbox: boolean
  readonly gcpProject: string
  readonly gcpLocation: string
  readonly shareMcpServers: boolean
  readonly worktreeByDefault: boolean
  readonly autoResumeAfterUsageLimit: boolean
  readonly disableTelemetry: boolean
}

/**
 * Path, model, project and location are free text and get trimmed, so a model of `' x '` becomes
 * `'x'` and a field with nothing but blanks counts as empty. The effort is passed on untouched.
 */
export const antigravitySettings = (prefs: Readonly<DesktopPrefs>): AntigravityDelegateSettings => ({
  enabled: prefs.antigravityDelegateEnabled,
  authMode: prefs.antigravityDelegateAuthMode,
  profileMode: prefs.antigravityDelegateProfileMode,
  binaryPath: prefs.antigravityDelegateBinaryPath.trim(),
  model: prefs.antigravityDelegateModel.trim(),
  effort: prefs.antigravityDelegateEffort,
  executionMode: prefs.antigravityDelegateExecutionMode,
  enableSandbox: prefs.antigravityDelegateEnableSandbox,
  gcpProject: prefs.antigravityDelegateGcpProject.trim(),
  gcpLocation: prefs.antigravityDelegateGcpLocation.trim(),
  shareMcpServers: prefs.antigravityDelegateShareMcpServers,
  worktreeByDefault: prefs.antigravityDelegateWorktreeByDefault,
  autoResumeAfterUsageLimit: prefs.antigravityDelegateAutoResumeAfterUsageLimit,
  disableTelemetry: prefs.antigravityDelegateDisableTelemetry,
})
