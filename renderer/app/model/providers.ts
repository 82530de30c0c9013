import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { ClaudeDelegateStatus, ErgoStatus, FireworksStatus, SubqStatus } from '#shared/contracts/status.ts'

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

/** Models on this machine, and servers and keys of the person's own. A status is null until the host has told it. */
export interface ProviderFields {
  localModel: LocalModelSnapshot | null
  localModelActionBusy: boolean
  localModelError: string | null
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
