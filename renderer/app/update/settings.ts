/*
 * Handles what a person does in the settings, the model picker, the folder choice, the updates and
 * on signing out, as well as the preferences that the host sends back. A change goes into the
 * model at once and a command carries it to the host or the store, so the page doesn't wait for an
 * answer. Where a step builds on `chooseModel`, `openSettings` or `act`, the handler passes on the
 * model they return and keeps their requests ahead of its own. Signing out first collects the
 * running turns, because the account is still needed to store them.
 */
import { set } from '#platform/page/index.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID, isQwen4ModelId } from '#shared/models/model-ids.ts'
import { toggleFavoriteModel } from '../../base/stored-lists.ts'
import { canLogOut, isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers } from '../model/app-shape.ts'
import { noFilesShown } from '../model/chat-info.ts'
import { type EndedTurn, SignOut } from '../model/commands/account.ts'
import { FocusComposer, SavePreferences, StoreList } from '../model/commands/page.ts'
import { ApplyAppUpdate, CheckAppUpdate, PickAppCwd, SetAppCwd } from '../model/commands/settings.ts'
import type { SettingsMessages } from '../model/messages/settings.ts'
import { FAVORITE_MODELS_KEY } from '../model/model-choice.ts'
import { buildModelList } from '../model/model-list.ts'
import type { PageFacts } from '../model/page-facts.ts'
import { resetAccount } from './account.ts'
import { endReply } from './events/end-answer.ts'
import { growingReply, isOwnTurn } from './events/turn.ts'
import { act } from './local-model.ts'
import { chooseModel, openModelPicker } from './model-choice.ts'
import { openSettings, openSettingsSection, unfoldSection } from './open-settings.ts'

const MOST_FOLDERS = 8
/**
 * Used for a download when no variant is active yet.
 */
const DEFAULT_QWEN4_VARIANT = 'qwen4-35b-a3b-q4km'

const open = (model: AppModel, _: unknown, { page }: { page: PageFacts }) => openSettings(model, page)

/** Settings, the choice of the model and of the folder, updates and signing out. */
export const settingsHandlers: AppHandlers<SettingsMessages> = {
  RequestedOpenSettings: open,
  RequestedOpenCredits: (model, _, { page }) => openSettingsSection(model, page, { testId: 'app-settings-account' }),
  RequestedOpenLocalModelsSettings: (model, _, { page }) =>
    openSettingsSection(model, page, { testId: 'app-settings-local-models' }),
  RequestedOpenVisionSettings: (model, _, { page }) =>
    openSettingsSection(model, page, { id: 'local-qwen4', testId: 'app-local-model-qwen4-mmproj-badge' }),
  ToggledSettings: open,
  // Both fields change together, so that closing the settings leads back to the chat.
  ClosedSettings: (model) => set(model, { settingsOpen: false, activeView: 'chat' }),
  SettingsToggledAdvanced: (model, { id, open }) => unfoldSection(model, id, open),
  SettingsToggledApprovals: (model, { enabled: interactiveApprovals }) => [
    set(model, { interactiveApprovals }),
    SavePreferences({ interactiveApprovals }),
  ],
  // The model gets the merged settings, but only the changed fields are sent, so that a save can't
  // write back old values of the others.
  ChangedSettings: (model, { changes }) => [
    set(model, { settings: { ...model.settings, ...changes } }),
    SavePreferences(changes),
  ],
  OpenedRecoveryModal: (model, _, { page }) => {
    // A narrow page closes the sidebar for the dialog. A wide one leaves it as it was, and a
    // closed sidebar is never opened.
    const sidebarOpen = model.sidebarOpen && !page.narrow()
    return set(model, { recoveryModalOpen: true, modelPickerOpen: false, sidebarOpen })
  },
  ClosedRecoveryModal: (model) => set(model, { recoveryModalOpen: false }),

  OpenedModelPicker: (model, _, { page }) => openModelPicker(model, page),
  // If the picker is closed already, nothing happens; otherwise a late message would pull the
  // focus into the composer.
  ClosedModelPicker: (model) =>
    model.modelPickerOpen ? [set(model, { modelPickerOpen: false }), FocusComposer({ force: true })] : model,
  // The new list goes both into the model and into the store, so the two can't differ.
  ToggledFavoriteModel: (model, { modelId }) => {
    const favoriteModels = toggleFavoriteModel(model.favoriteModels, modelId)
    return [set(model, { favoriteModels }), StoreList({ key: FAVORITE_MODELS_KEY, list: favoriteModels })]
  },
  SettingsSelectedModel: (model, { model: given }) => {
    // An id of nothing but spaces is ignored, and the choice isn't marked as explicit either.
    const id = given.trim()
    return id ? chooseModel(set(model, { sessionModelExplicitlyChanged: true }), id) : model
  },
  ModelPickerRequestedDownloadLocal: (model, { modelId }) => {
    // Without a snapshot both parts are undefined, and the defaults below apply. `||` also
    // replaces an empty variant id, while `??` keeps an `enabled` that is explicitly false.
    const { duzeze, qwen4 } = model.localModel ?? {}
    const params = isQwen4ModelId(modelId)
      ? { variantId: qwen4?.activeVariantId || DEFAULT_QWEN4_VARIANT }
      : { includeDuzeze: duzeze?.enabled ?? true }
    // The same option is chosen whichever local model was asked for; `modelId` only decides what
    // is downloaded. `act` has to work on `next`, or the choice would be lost from the returned
    // model.
    const [next, ...requests] = chooseModel(model, AGENT_TAVIK_MODEL_OPTION_ID)
    const [busy, download] = act(next, 'localModelStartDownload', params)
    return [busy, ...requests, download]
  },
  IdePreferencesSynced: (model, { selectedModel, interactiveApprovals, settings, delegates, models }) => {
    // A blank selection from the host keeps the current model.
    const chosen = selectedModel.trim() || model.selectedModel
    const synced = set(model, {
      selectedModel: chosen,
      interactiveApprovals,
      delegates,
      settings: { ...model.settings, ...settings },
    })
    // The list is built from `synced`, so it already reflects the new choice and delegates. An
    // empty list from the host doesn't wipe the known models.
    return models.length > 0 ? set(synced, { availableModels: buildModelList(models, synced) }) : synced
  },

  RequestedPickCwd: (model) => (canChangeFolder(model) ? [model, PickAppCwd()] : model),
  // Also the one that is shown: the chat may have come with it from another computer, and it isn't open here yet.
  SelectedCwd: (model, { path }) => {
    const cwd = path.trim()
    // The folder is checked again here, since a turn may have begun while the person was picking.
    if (!canChangeFolder(model) || !cwd) return model
    // Taking the folder out before putting it in front avoids duplicates: with a, b, c, choosing b
    // gives b, a, c. A ninth folder pushes out the oldest.
    const recentCwds = [cwd, ...model.recentCwds.filter((folder) => folder !== cwd)].slice(0, MOST_FOLDERS)
    // Choosing the current folder again still tells the host, but keeps the files that are shown.
    // They are reset only when the folder differs.
    const hasMoved = cwd !== model.cwd
    return [
      set(model, {
        cwd,
        recentCwds,
        attachmentError: null,
        ...(hasMoved && noFilesShown),
        ...(model.conversationId === '' && { askedFolder: cwd }),
      }),
      SetAppCwd({ path: cwd }),
      FocusComposer({ force: true }),
    ]
  },
  RequestedNewestVersion: (model, _, { page }) => {
    // A version that is known to be available is applied directly. Otherwise the settings open,
    // and the check is requested after their own requests.
    if (model.updateState?.status === 'available') return [model, ApplyAppUpdate()]
    const [next, ...requests] = openSettings(model, page)
    return [next, ...requests, CheckAppUpdate()]
  },
  RequestedCheckForUpdate: (model) => [model, CheckAppUpdate()],
  RequestedApplyUpdate: (model) => [model, ApplyAppUpdate()],
  RequestedLogout: (model, _, __, { now }) => {
    if (!canLogOut(model)) return model
    // Collected before `resetAccount` gets the model, and only for someone signed in.
    const turns = model.authState === 'signed_in' ? endOwnTurns(model, now) : []
    // The host tells what follows. Whoever still has something to store needs the account until then.
    const [left, ...requests] = turns.length > 0 ? [model] : resetAccount(model)
    // With turns to store, the model keeps its account data and changes only to "checking";
    // without any, the account is reset right away. `SignOut` is asked for last in both cases.
    return [set(left, { authState: 'checking' }), ...requests, SignOut({ turns })]
  },
}

/** Not in the middle of a turn: it works in the folder that it began in. */
const canChangeFolder = ({ authState, streaming, submitting }: AppModel) =>
  isSignedInOrLocal(authState) && !submitting && !streaming

/** The turns that run for this window, as they are when the person leaves. */
const endOwnTurns = (model: AppModel, now: number): readonly EndedTurn[] =>
  [model, ...Object.values(model.backgroundThreads)].flatMap((turn) => {
    // The shown chat and the background threads are treated alike. A turn with no growing reply
    // gives undefined here and drops out below.
    const growing = turn.messages[growingReply(turn)]
    const ending = 'interrupted'
    const reply = growing && endReply(growing, { kind: 'ended', ending, text: '' }, now, model.selectedModel)
    // Returning an empty list makes `flatMap` leave the turn out: there is no reply to end, the
    // reply stays here, or the turn belongs elsewhere.
    if (!reply || reply.staysHere || !isOwnTurn(turn)) return []
    const { activity, errorText, model: answeredBy, text } = reply
    // These come from the turn itself, not from the shown chat, so a background thread is stored
    // under its own conversation and folder.
    const { activeTurnId: turnId, conversationId, cwd } = turn
    return [{ conversationId, turnId, text, activity, errorText, ending, cwd, model: answeredBy }]
  })
