/*
 * Maps each message about local models to its payload; there is no logic here. Clicks, toggles and
 * typed drafts carry only what the handler can't know otherwise, and results come back as a
 * snapshot or as a settled action. AppMessages extends this table together with the others, so a
 * name that another table declares with a conflicting payload doesn't compile.
 */
import type { LocalModelSnapshot, Qwen4CompanionId } from '#shared/contracts/local-model.ts'

/** The models on this machine. Without an id, the chosen variant is meant. */
export interface LocalModelMessages {
  LocalModelSnapshotReceived: { snapshot: LocalModelSnapshot }
  /**
   * The snapshot may be null whether or not the action went well, so it has to be checked apart
   * from `ok`.
   */
  LocalModelActionSettled: {
    ok: boolean
    snapshot: LocalModelSnapshot | null
    error: string | null
    clearHfDraft?: boolean
    clearDriftmarkDraft?: boolean
  }
  LocalModelDismissedError: {}

  LocalModelSelectedVariant: { variantId: string }
  LocalModelClickedDownload: { variantId?: string }
  LocalModelClickedPause: {}
  LocalModelClickedResume: { variantId?: string }
  LocalModelClickedCancel: { variantId?: string }
  LocalModelClickedVerify: { variantId?: string }
  /**
   * The id is required here, unlike for its neighbours, so a deletion can't fall back on the
   * chosen variant.
   */
  LocalModelClickedDelete: { variantId: string }
  /** Lets others have a model that nobody gets unasked. */
  LocalModelClickedShare: { filePath: string }
  LocalModelClickedImportGguf: {}
  LocalModelClickedImportCustomVariant: { customVariantId: string }
  LocalModelClickedQualify: { variantId?: string }
  LocalModelClickedReprobeHardware: {}
  LocalModelClickedStartBootstrap: { targetVariantId?: string }
  LocalModelToggledBootstrap: { enabled: boolean }

  LocalModelClickedServerStart: {}
  LocalModelClickedServerStop: {}
  LocalModelClickedServerRestart: {}
  LocalModelClickedRevealDir: {}
  LocalModelClickedOpenLog: {}

  /**
   * Choices travel as plain strings: the type promises neither a number nor one of the offered
   * values.
   */
  LocalModelSelectedContext: { value: string }
  LocalModelSelectedQwen4Context: { value: string }
  LocalModelSelectedReasoningEffort: { value: string }
  LocalModelToggledPrewarm: { enabled: boolean }

  LocalModelToggledDuzeze: { enabled: boolean }
  LocalModelClickedInstallDuzeze: {}
  LocalModelClickedRemoveDuzeze: {}
  LocalModelToggledQwen4Companion: { companionId: Qwen4CompanionId; enabled: boolean }
  LocalModelClickedInstallQwen4Companion: { companionId: Qwen4CompanionId }
  LocalModelClickedRemoveQwen4Companion: { companionId: Qwen4CompanionId }

  /**
   * Saving has an empty payload, so the text must have arrived through the draft changes before
   * it.
   */
  LocalModelHfTokenDraftChanged: { value: string }
  LocalModelClickedSaveHfToken: {}
  LocalModelClickedClearHfToken: {}
  LocalModelDriftmarkKeyDraftChanged: { value: string }
  LocalModelClickedSaveDriftmarkKey: {}
  LocalModelClickedClearDriftmarkKey: {}

  LocalModelToggledSwarmSeed: { enabled: boolean }
  LocalModelSelectedSwarmUploadLimit: { value: string }
  LocalModelToggledSwarmHfFirst: { enabled: boolean }
}
