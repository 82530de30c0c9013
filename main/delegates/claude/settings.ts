/*
 * Turns the flat desktop preferences into the settings object that the Claude Code delegate works
 * with.
 */
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { DelegateConfig } from '../manager.ts'

export const CLAUDE_API_KEY_SECRET_NAME = 'claude_delegate.apiKey'

export interface ClaudeDelegateSettings extends DelegateConfig {
  readonly authMode: DesktopPrefs['claudeDelegateAuthMode']
  /** Empty: found by itself. */
  readonly binaryPath: string
  /** Empty: Claude Code's own choice. */
  readonly model: string
  readonly permissionMode: DesktopPrefs['claudeDelegatePermissionMode']
  readonly maxBudgetUsd: number
  readonly worktreeByDefault: boolean
}

/**
 * Path and model are trimmed because an empty text has a meaning of its own: a path of mere spaces
 * becomes "" and so counts as not chosen.
 */
export const claudeSettings = (prefs: Readonly<DesktopPrefs>): ClaudeDelegateSettings => ({
  enabled: prefs.claudeDelegateEnabled,
  authMode: prefs.claudeDelegateAuthMode,
  binaryPath: prefs.claudeDelegateBinaryPath.trim(),
  model: prefs.claudeDelegateModel.trim(),
  permissionMode: prefs.claudeDelegatePermissionMode,
  maxBudgetUsd: prefs.claudeDelegateMaxBudgetUsd,
  worktreeByDefault: prefs.claudeDelegateWorktreeByDefault,
})
