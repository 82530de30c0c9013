/*
 * Turns what the person does with the models on this machine into commands for the host, and takes
 * the host's reports into the app's state. Most clicks go through `act`, which raises a busy flag
 * that stays up until the settled message arrives; smaller settings go through `tell`, which
 * leaves that flag alone. Both drop the last error first. A snapshot, whether it comes by itself
 * or with a settled action, passes through `receiveSnapshot`, so that the model list, the swarm
 * speeds, the highlight and the reason under a failed answer keep in step with it.
 */
import { set } from '#platform/page/index.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { isAgentTavikModelId, isQwen4ModelId } from '#shared/models/model-ids.ts'
import { isTurnRefusal } from '#shared/text/turn-refusals.ts'
import type { CallFields, CallName } from '../../host-bridge/ask-host.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import { RunLocalModelAction } from '../model/commands/providers.ts'
import { localVariantInQuestion } from '../model/local-model.ts'
import type { LocalModelMessages } from '../model/messages/local-model.ts'
import { buildModelList } from '../model/model-list.ts'
import { noteSwarmSpeed } from '../model/swarm-speeds.ts'

/**
 * Stands in when a chosen limit is not a finite number of at least zero.
 */
const DEFAULT_UPLOAD_MBPS = 10

/** The models on this machine. Every action ends in `LocalModelActionSettled`. */
export const localModelHandlers: AppHandlers<LocalModelMessages> = {
  // The busy flag and the error stay untouched here, since a snapshot can arrive while an action
  // is still running.
  LocalModelSnapshotReceived: (model, { snapshot }, _, { now }) => receiveSnapshot(model, snapshot, now),
  // The flags for the drafts go out with the command in `act`. A typed draft stays as it is unless
  // the settled message carries its flag.
  LocalModelActionSettled: (model, { snapshot, error, clearHfDraft, clearDriftmarkDraft }, _, { now }) => {
    const settled = set(model, {
      localModelActionBusy: false,
      localModelError: error,
      ...(clearHfDraft && { localModelHfTokenDraft: '' }),
      ...(clearDriftmarkDraft && { localModelDriftmarkKeyDraft: '' }),
    })
    // The snapshot is applied on top of the settled model, so neither change is lost. Without one,
    // the last known snapshot stays in place and only the flag, the error and the drafts change.
    return snapshot ? receiveSnapshot(settled, snapshot, now) : settled
  },
  LocalModelDismissedError: (model) => set(model, { localModelError: null }),

  LocalModelSelectedVariant: (model, { variantId }) => act(model, 'localModelSelectVariant', { variantId }),
  LocalModelClickedDownload: (model, { variantId }) => {
    // Before the first snapshot there is no setting to read, and it counts as switched on.
    const includeDuzeze = model.localModel?.duzeze.enabled ?? true
    return act(model, 'localModelStartDownload', { ...named({ variantId }), includeDuzeze })
  },
  LocalModelClickedPause: (model) => tell(model, 'localModelPauseDownload'),
  LocalModelClickedResume: (model, { variantId }) => act(model, 'localModelStartDownload', named({ variantId })),
  LocalModelClickedCancel: (model, { variantId }) => act(model, 'localModelCancelDownload', named({ variantId })),
  LocalModelClickedVerify: (model, { variantId }) => act(model, 'localModelVerify', named({ variantId })),
  // The id is passed as it is, not through `named`: a missing one must not quietly become the
  // chosen variant when something is deleted.
  LocalModelClickedDelete: (model, { variantId }) => act(model, 'localModelDelete', { variantId }),
  LocalModelClickedShare: (model, { filePath }) => act(model, 'localModelSwarmAction', { action: 'resume', filePath }),
  LocalModelClickedImportGguf: (model) => act(model, 'localModelImportGguf'),
  LocalModelClickedImportCustomVariant: (model, { customVariantId }) =>
    act(model, 'localModelImportGguf', { customVariantId }),
  LocalModelClickedQualify: (model, { variantId }) => act(model, 'localModelQualify', named({ variantId })),
  LocalModelClickedReprobeHardware: (model) => act(model, 'localModelReprobeHardware'),
  LocalModelClickedStartBootstrap: (model, { targetVariantId }) =>
    act(model, 'localModelStartBootstrap', named({ targetVariantId })),
  LocalModelToggledBootstrap: (model, { enabled }) => tell(model, 'localModelSetBootstrap', { enabled }),

  LocalModelClickedServerStart: (model) => act(model, 'localModelServerStart'),
  LocalModelClickedServerStop: (model) => act(model, 'localModelServerStop'),
  LocalModelClickedServerRestart: (model) => act(model, 'localModelServerRestart'),
  // The model is handed on unchanged, so this click neither locks the controls nor drops an error
  // that is shown.
  LocalModelClickedRevealDir: (model) => [model, RunLocalModelAction({ method: 'localModelRevealDir' })],
  LocalModelClickedOpenLog: (model) => [model, RunLocalModelAction({ method: 'localModelOpenLog' })],

  // `tokensOf` reads leading digits and never goes below zero: "8192" gives 8192, "12k" gives 12,
  // and both "-5" and "auto" give 0.
  LocalModelSelectedContext: (model, { value }) => savePrefs(model, { localModelContextTokens: tokensOf(value) }),
  LocalModelSelectedQwen4Context: (model, { value }) =>
    savePrefs(model, { localModelQwen4ContextTokens: tokensOf(value) }),
  // Whatever isn't "low" or "high" is saved as "medium", so an unknown value never reaches the
  // preferences.
  LocalModelSelectedReasoningEffort: (model, { value }) =>
    savePrefs(model, { localModelReasoningEffort: value === 'low' || value === 'high' ? value : 'medium' }),
  LocalModelToggledPrewarm: (model, { enabled }) => savePrefs(model, { localModelPrewarm: enabled }),

  LocalModelToggledDuzeze: (model, { enabled }) =>
    act(model, 'localModelToggleDuzeze', { enabled, autoDownload: true }),
  LocalModelClickedInstallDuzeze: (model) => act(model, 'localModelDownloadDuzeze'),
  LocalModelClickedRemoveDuzeze: (model) => act(model, 'localModelDeleteDuzeze'),
  LocalModelToggledQwen4Companion: (model, { companionId, enabled }) =>
    act(model, 'localModelToggleCompanion', { companionId, enabled, autoDownload: true }),
  LocalModelClickedInstallQwen4Companion: (model, { companionId }) =>
    act(model, 'localModelDownloadCompanion', { companionId }),
  LocalModelClickedRemoveQwen4Companion: (model, { companionId }) =>
    act(model, 'localModelDeleteCompanion', { companionId }),

  LocalModelHfTokenDraftChanged: (model, { value }) => set(model, { localModelHfTokenDraft: value }),
  LocalModelClickedSaveHfToken: (model) => {
    // A draft of nothing but spaces sends no command and leaves the model as it is. Otherwise the
    // typed text stays until the action has settled, because only the flag is sent along here.
    const token = model.localModelHfTokenDraft.trim()
    return token ? act(model, 'localModelSetHfToken', { token }, { clearHfDraft: true }) : model
  },
  // The `undefined` fills the place of the parameters, so that the flag lands in the fourth one.
  // What was typed but not saved is cleared too.
  LocalModelClickedClearHfToken: (model) => act(model, 'localModelClearHfToken', undefined, { clearHfDraft: true }),
  LocalModelDriftmarkKeyDraftChanged: (model, { value }) => set(model, { localModelDriftmarkKeyDraft: value }),
  LocalModelClickedSaveDriftmarkKey: (model) => {
    // Handled like the token above, with its own flag, so that saving one leaves the draft of the
    // other alone.
    const key = model.localModelDriftmarkKeyDraft.trim()
    return key ? act(model, 'localModelSetDriftmarkKey', { key }, { clearDriftmarkDraft: true }) : model
  },
  LocalModelClickedClearDriftmarkKey: (model) =>
    act(model, 'localModelClearDriftmarkKey', undefined, { clearDriftmarkDraft: true }),

  LocalModelToggledSwarmSeed: (model, { enabled }) => saveSwarm(model, { seedEnabled: enabled }),
  LocalModelSelectedSwarmUploadLimit: (model, { value }) => {
    // "2.6" becomes 3 and "0" stays 0, while "-1", "abc" and "Infinity" become 10. `Number` gives
    // NaN for "abc", which fails the first comparison.
    const limit = Number(value)
    return saveSwarm(model, { maxUploadMbps: limit >= 0 && limit < Infinity ? Math.round(limit) : DEFAULT_UPLOAD_MBPS })
  },
  LocalModelToggledSwarmHfFirst: (model, { enabled }) => saveSwarm(model, { hfFirst: enabled }),
}

/**
 * Each flag is either `true` or absent, and `act` spreads them into the command, so an action
 * without a draft adds no key to it.
 */
type Draft = { clearHfDraft?: true; clearDriftmarkDraft?: true }

/** Controls are locked until it has ended. */
export const act = <Name extends CallName>(
  model: AppModel,
  method: Name,
  params?: CallFields<Name> & object,
  draft?: Draft,
) =>
  [
    set(model, { localModelActionBusy: true, localModelError: null }),
    RunLocalModelAction({ method, params, ...draft }),
  ] as const

/** Takes a moment only, so nothing is locked. */
const tell = <Name extends CallName>(model: AppModel, method: Name, params?: CallFields<Name> & object): AppStep => [
  set(model, { localModelError: null }),
  RunLocalModelAction({ method, params }),
]

/**
 * These two go through `tell`, so changing a setting while an action runs leaves its busy flag
 * standing.
 */
const savePrefs = (model: AppModel, prefs: CallFields<'ideSetPrefs'>) => tell(model, 'ideSetPrefs', prefs)
const saveSwarm = (model: AppModel, config: CallFields<'localModelSetSwarmConfig'>) =>
  tell(model, 'localModelSetSwarmConfig', config)

/** Without the ids that weren't given: the chosen variant is meant then. */
const named = <Name extends string>(ids: { readonly [Key in Name]?: string }): { [Key in Name]?: string } =>
  Object.fromEntries(Object.entries(ids).filter(([, id]) => id)) as { [Key in Name]?: string }

/** 0 lets the host choose. */
const tokensOf = (text: string) => Math.max(0, Number.parseInt(text, 10) || 0)

function receiveSnapshot(model: AppModel, snapshot: LocalModelSnapshot, now: number): AppModel {
  // The speeds noted so far go in together with the time of arrival, and the result replaces them.
  const swarmSpeeds = noteSwarmSpeed(model.swarmSpeeds, snapshot.swarmSeeding, now)
  // The list below is built from this model and not from the old one; otherwise it would lag one
  // snapshot behind.
  const known = set(model, { localModel: snapshot, swarmSpeeds })
  // The highlight can only be switched off here: it stays while the variant in question is not
  // installed, and one that is off remains off.
  const { installed } = localVariantInQuestion(snapshot, model.selectedModel)
  return set(known, {
    messages: withPresentReason(model, snapshot),
    availableModels: buildModelList(model.availableModels, known),
    // It has led the person to the download.
    localModelHighlight: model.localModelHighlight && !installed,
  })
}

/** What the last prompt has failed for may be mended since, and "Retry" would fail for another reason. */
function withPresentReason({ messages, selectedModel }: AppModel, { qwen4 }: LocalModelSnapshot) {
  // A snapshot without this server leaves both undefined, and the messages are then returned as
  // they are.
  const { error, state } = qwen4?.server ?? {}
  const last = messages.at(-1)
  // The reason is that of the Qwen4 server, so it may replace an error only if the selected model
  // is one that counts as needing it.
  const needsQwen4 = isAgentTavikModelId(selectedModel) || isQwen4ModelId(selectedModel)
  if (state !== 'failed' || !error || !needsQwen4 || !last?.errorText || last.text) return messages
  // It names the way on, and says itself what was found.
  if (isTurnRefusal(last.errorText)) return messages
  // `with` copies the list, so the old model keeps its own. If the last answer says "port in use"
  // and the server now reports "out of memory", that answer alone takes the new text. With an
  // equal reason the same array is returned. An answer that already has some text was left alone
  // above.
  return last.errorText === error ? messages : messages.with(-1, { ...last, errorText: error })
}
