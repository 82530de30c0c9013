import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { ClaudeDelegateStatus, ErgoStatus, FireworksStatus, SubqStatus } from '#shared/contracts/status.ts'
import { booleanOf, numberOf, recordOf } from '#shared/json/fields.ts'
import { flag, oneOf, trimmed } from '#shared/json/readers.ts'
import type { SwarmSpeed } from './swarm-speeds.ts'

/** A delegate's settings, as far as the page edits them. */
export interface ClaudeDelegateSettings {
  enabled: boolean
  binaryPath: string
  authMode: ClaudeDelegateStatus['authMode']
  model: string
  permissionMode: ClaudePermissionMode
  maxBudgetUsd: number
  worktreeByDefault: boolean
}

export type ClaudePermissionMode = 'default' | 'acceptEdits' | 'plan'

/** Reads the delegate's settings among those that the host keeps. */
export function decodeClaudeDelegateSettings(value: unknown): ClaudeDelegateSettings | null {
  const prefs = recordOf(value)
  const enabled = booleanOf(prefs?.claudeDelegateEnabled)
  if (!prefs || enabled === undefined) return null
  const budget = numberOf(prefs.claudeDelegateMaxBudgetUsd) ?? 0
  return {
    enabled,
    binaryPath: trimmed()(prefs.claudeDelegateBinaryPath),
    authMode: oneOf(['local_cli', 'api_key'], 'local_cli')(prefs.claudeDelegateAuthMode),
    model: trimmed()(prefs.claudeDelegateModel),
    permissionMode: oneOf(['default', 'acceptEdits', 'plan'], 'default')(prefs.claudeDelegatePermissionMode),
    maxBudgetUsd: budget > 0 ? budget : 5,
    worktreeByDefault: flag()(prefs.claudeDelegateWorktreeByDefault),
  }
}

/** Models on this machine, and servers and keys of the person's own. A status is null until the host has told it. */
export interface ProviderFields {
  localModel: LocalModelSnapshot | null
  localModelActionBusy: boolean
  localModelError: string | null
  /** How fast model files come and go between people. */
  swarmSpeeds: readonly SwarmSpeed[]
  /** Points at the settings that download a model. */
  localModelHighlight: boolean
  localModelHfTokenDraft: string
  localModelDriftmarkKeyDraft: string

  ergoStatus: ErgoStatus | null
  ergoUrlDraft: string
  ergoApiKeyDraft: string
  ergoActionBusy: boolean
  ergoError: string | null

  subqStatus: SubqStatus | null
  subqApiKeyDraft: string
  subqActionBusy: boolean
  subqError: string | null

  fireworksStatus: FireworksStatus | null
  fireworksApiKeyDraft: string
  fireworksActionBusy: boolean
  fireworksError: string | null

  claudeDelegateStatus: ClaudeDelegateStatus | null
  /** The settings that the drafts below were last filled from. */
  claudeDelegateSettings: ClaudeDelegateSettings | null
  claudeDelegateBinaryPathDraft: string
  claudeDelegateModelDraft: string
  /** In US dollars, as typed. */
  claudeDelegateMaxBudgetDraft: string
  claudeDelegatePermissionMode: ClaudePermissionMode
  claudeDelegateWorktreeByDefault: boolean
  claudeDelegateApiKeyDraft: string
  claudeDelegateActionBusy: boolean
  claudeDelegateError: string | null
}

export const initialProviders: Readonly<ProviderFields> = {
  localModel: null,
  localModelActionBusy: false,
  localModelError: null,
  swarmSpeeds: [],
  localModelHighlight: false,
  localModelHfTokenDraft: '',
  localModelDriftmarkKeyDraft: '',

  ergoStatus: null,
  ergoUrlDraft: '',
  ergoApiKeyDraft: '',
  ergoActionBusy: false,
  ergoError: null,

  subqStatus: null,
  subqApiKeyDraft: '',
  subqActionBusy: false,
  subqError: null,

  fireworksStatus: null,
  fireworksApiKeyDraft: '',
  fireworksActionBusy: false,
  fireworksError: null,

  claudeDelegateStatus: null,
  claudeDelegateSettings: null,
  claudeDelegateBinaryPathDraft: '',
  claudeDelegateModelDraft: '',
  claudeDelegateMaxBudgetDraft: '5',
  claudeDelegatePermissionMode: 'default',
  claudeDelegateWorktreeByDefault: false,
  claudeDelegateApiKeyDraft: '',
  claudeDelegateActionBusy: false,
  claudeDelegateError: null,
}
