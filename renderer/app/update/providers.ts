/*
 * Keeps the settings of the model servers and of the coding agent in step with the host. A click
 * marks its provider busy, clears the old error and sends a command; the matching settled message
 * ends the busy state and brings the error, the status and perhaps new models. Status messages may
 * also arrive without a click. Fields hold drafts of their own, which follow the host's values
 * only while the person hasn't changed them, and the list of models is rebuilt whenever a status
 * comes in.
 */
import { set } from '#platform/page/index.ts'
import type { ModelPickerEntry } from '#shared/models/picker-models.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import {
  ClearClaudeDelegateApiKey,
  ClearFireworksApiKey,
  ProbeErgoEndpoint,
  ProbeFireworksEndpoint,
  ProbeSubqEndpoint,
  SaveClaudeDelegateApiKey,
  SaveClaudeDelegateConfig,
  SaveErgoEndpoint,
  SaveFireworksApiKey,
  SaveSubqConfig,
  TestClaudeDelegate,
} from '../model/commands/providers.ts'
import type { ProviderMessages } from '../model/messages/providers.ts'
import { buildModelList } from '../model/model-list.ts'
import type { PageFacts } from '../model/page-facts.ts'
import type { ClaudeDelegateSettings } from '../model/providers.ts'
import { openSettingsSection } from './open-settings.ts'

const DEFAULT_ERGO_URL = 'http://127.0.0.1:8091/v1'
const DEFAULT_BUDGET_USD = 5

/** Model servers and keys of the person's own, and coding agents to delegate to. */
export const providerHandlers: AppHandlers<ProviderMessages> = {
  // The address is worked out from the model as it was, because followErgoUrl compares the field
  // with the earlier status. Once the new status is set, that comparison would no longer tell an
  // untouched field from a changed one.
  ErgoStatusReceived: (model, { status, models }) => {
    const ergoUrlDraft = followErgoUrl(model, status.url)
    return withModels(set(model, { ergoStatus: status, ergoError: status.error, ergoUrlDraft }), models)
  },
  ErgoUrlDraftChanged: (model, { value }) => set(model, { ergoUrlDraft: value, ergoError: null }),
  ErgoApiKeyDraftChanged: (model, { value }) => set(model, { ergoApiKeyDraft: value }),
  // An empty address field means the default address, which is then also shown in the field. A
  // blank key is sent as undefined, not as the empty string that ErgoClickedRemove sends, so the
  // two requests stay distinct.
  ErgoClickedSaveAndTest: (model) => {
    const url = model.ergoUrlDraft.trim() || DEFAULT_ERGO_URL
    const apiKey = model.ergoApiKeyDraft.trim() || undefined
    return [set(ergoBusy(model), { ergoUrlDraft: url }), SaveErgoEndpoint({ url, apiKey })]
  },
  // The probe gets no arguments, so what is typed but not saved isn't part of the request.
  ErgoClickedTest: (model) => [ergoBusy(model), ProbeErgoEndpoint()],
  ErgoClickedRemove: (model) => [
    set(ergoBusy(model), { ergoUrlDraft: '', ergoApiKeyDraft: '' }),
    SaveErgoEndpoint({ url: '', apiKey: '' }),
  ],
  // Without a status the earlier one stays and the list of models isn't touched. The key field is
  // emptied only after a success that asks for it, so a failed save keeps what was typed.
  ErgoActionSettled: (model, { ok, status, models, clearDraft, savedUrl, error }) => {
    const settled = set(model, {
      ergoActionBusy: false,
      ergoError: error,
      ergoStatus: status ?? model.ergoStatus,
      ergoUrlDraft: ok && status?.url ? followErgoUrl(model, status.url, savedUrl) : model.ergoUrlDraft,
      ergoApiKeyDraft: ok && clearDraft ? '' : model.ergoApiKeyDraft,
    })
    return status ? withModels(settled, models) : settled
  },
  RequestedOpenErgoSettings: opens({ id: 'provider-ergo', testId: 'app-settings-ergo-server' }),

  SubqStatusReceived: (model, { status, models }) =>
    withModels(set(model, { subqStatus: status, subqError: status.error }), models),
  SubqApiKeyDraftChanged: (model, { value }) => set(model, { subqApiKeyDraft: value, subqError: null }),
  // A blank field does nothing here. Without this check it would send the same empty key as
  // SubqClickedClearKey.
  SubqClickedSaveAndTest: (model) => {
    const apiKey = model.subqApiKeyDraft.trim()
    return apiKey ? [subqBusy(model), SaveSubqConfig({ apiKey })] : model
  },
  SubqClickedClearKey: (model) => [subqBusy(model), SaveSubqConfig({ apiKey: '' })],
  SubqClickedTest: (model) => [subqBusy(model), ProbeSubqEndpoint()],
  // The status is set before withModels runs, since the list is built from the model it is given.
  SubqActionSettled: (model, { ok, status, models, clearDraft, error }) => {
    const settled = set(model, {
      subqActionBusy: false,
      subqError: error,
      subqStatus: status ?? model.subqStatus,
      subqApiKeyDraft: ok && clearDraft ? '' : model.subqApiKeyDraft,
    })
    return status ? withModels(settled, models) : settled
  },
  RequestedOpenSubqSettings: opens({ id: 'provider-subq', testId: 'app-settings-subq' }),

  FireworksStatusReceived: (model, { status, models }) =>
    withModels(set(model, { fireworksStatus: status, fireworksError: status.error }), models),
  FireworksApiKeyDraftChanged: (model, { value }) => set(model, { fireworksApiKeyDraft: value, fireworksError: null }),
  // Only a key that is more than whitespace is sent; removing one has its own command.
  FireworksClickedSaveAndTest: (model) => {
    const apiKey = model.fireworksApiKeyDraft.trim()
    return apiKey ? [fireworksBusy(model), SaveFireworksApiKey({ apiKey })] : model
  },
  FireworksClickedClearApiKey: (model) => [fireworksBusy(model), ClearFireworksApiKey()],
  FireworksClickedTest: (model) => [fireworksBusy(model), ProbeFireworksEndpoint()],
  FireworksActionSettled: (model, { ok, status, models, clearDraft, error }) => {
    const settled = set(model, {
      fireworksActionBusy: false,
      fireworksError: error,
      fireworksStatus: status ?? model.fireworksStatus,
      fireworksApiKeyDraft: ok && clearDraft ? '' : model.fireworksApiKeyDraft,
    })
    return status ? withModels(settled, models) : settled
  },
  RequestedOpenFireworksSettings: opens({ id: 'provider-fireworks', testId: 'app-settings-fireworks' }),

  ClaudeDelegateStatusReceived: (model, { status, prefs }) =>
    receiveClaudeSettings(set(model, { claudeDelegateStatus: status, claudeDelegateError: status.error }), prefs),
  // The switch and the choice of sign-in are not changed in the model here; they show the new
  // value when settings come back.
  ClaudeDelegateToggledEnabled: (model, { enabled }) => saveClaude(model, { enabled }),
  ClaudeDelegateAuthModeSelected: (model, { authMode }) => saveClaude(model, { authMode }),
  // The choice is shown at once, before the host answers. The busy mark that saveClaude sets keeps
  // receiveClaudeSettings from putting an older value back meanwhile.
  ClaudeDelegatePermissionModeSelected: (model, { permissionMode }) =>
    saveClaude(set(model, { claudeDelegatePermissionMode: permissionMode }), { permissionMode }),
  ClaudeDelegateToggledWorktreeDefault: (model, { worktreeByDefault }) =>
    saveClaude(set(model, { claudeDelegateWorktreeByDefault: worktreeByDefault }), { worktreeByDefault }),
  ClaudeDelegateBinaryPathDraftChanged: (model, { value }) =>
    set(model, { claudeDelegateBinaryPathDraft: value, claudeDelegateError: null }),
  ClaudeDelegateModelDraftChanged: (model, { value }) =>
    set(model, { claudeDelegateModelDraft: value, claudeDelegateError: null }),
  ClaudeDelegateBudgetDraftChanged: (model, { value }) =>
    set(model, { claudeDelegateMaxBudgetDraft: value, claudeDelegateError: null }),
  ClaudeDelegateApiKeyDraftChanged: (model, { value }) =>
    set(model, { claudeDelegateApiKeyDraft: value, claudeDelegateError: null }),
  ClaudeDelegateClickedSaveConfig: (model) => {
    // A decimal comma is accepted: "2,5" becomes 2.5. Empty, unreadable, zero, negative or
    // infinite input falls back to 5.
    const budget = Number.parseFloat(model.claudeDelegateMaxBudgetDraft.replace(',', '.'))
    const saved = {
      binaryPath: model.claudeDelegateBinaryPathDraft.trim(),
      model: model.claudeDelegateModelDraft.trim(),
      permissionMode: model.claudeDelegatePermissionMode,
      maxBudgetUsd: Number.isFinite(budget) && budget > 0 ? budget : DEFAULT_BUDGET_USD,
      worktreeByDefault: model.claudeDelegateWorktreeByDefault,
    }
    // The fields then show what the host has made of it.
    const known = model.claudeDelegateSettings && { ...model.claudeDelegateSettings, ...saved }
    // The saved values count as known before the host answers, so the fields don't look changed by
    // hand. If "2,5" was typed, both the field and the known budget become 2.5, and a host that
    // answers 3 makes the field show "3". If no settings have arrived yet, they stay absent.
    const shown = set(model, {
      claudeDelegateSettings: known,
      claudeDelegateMaxBudgetDraft: String(saved.maxBudgetUsd),
    })
    return saveClaude(shown, saved)
  },
  ClaudeDelegateClickedSaveApiKey: (model) => {
    const apiKey = model.claudeDelegateApiKeyDraft.trim()
    return apiKey ? [claudeBusy(model), SaveClaudeDelegateApiKey({ apiKey })] : model
  },
  ClaudeDelegateClickedClearApiKey: (model) => [claudeBusy(model), ClearClaudeDelegateApiKey()],
  ClaudeDelegateClickedTest: (model) => [claudeBusy(model), TestClaudeDelegate()],
  // The busy mark is taken off before the settings are received, so this answer may also set the
  // permission mode and the worktree choice. A status message that comes during a save leaves both
  // alone.
  ClaudeDelegateActionSettled: (model, { ok, status, prefs, clearApiKeyDraft, error }) => {
    const settled = set(model, {
      claudeDelegateActionBusy: false,
      claudeDelegateError: error,
      claudeDelegateStatus: status ?? model.claudeDelegateStatus,
      claudeDelegateApiKeyDraft: ok && clearApiKeyDraft ? '' : model.claudeDelegateApiKeyDraft,
    })
    return receiveClaudeSettings(settled, prefs)
  },
  RequestedOpenClaudeDelegateSettings: opens({ id: 'provider-claude-code', testId: 'app-settings-claude-delegate' }),

  // While this list is empty, typing the practice command in the composer fetches the tasks again.
  TBenchCatalogReceived: (model, { tasks }) => set(model, { tbenchTasks: tasks }),
}

/**
 * Makes a handler for one settings section, ignoring the message's content. It has to remain a
 * function declaration: providerHandlers calls it while the module loads, before a const at this
 * place would have its value.
 */
function opens(section: { id: string; testId: string }) {
  return (model: AppModel, _: unknown, { page }: { page: PageFacts }) => openSettingsSection(model, page, section)
}

/** The field shows the address that the host has. What the person has typed since stays. */
function followErgoUrl({ ergoStatus, ergoUrlDraft }: AppModel, url: string, savedUrl?: string): string {
  // The field counts as untouched if it equals the earlier host address, an empty one when there
  // was no status, or the address just saved. With A known and B saved, a field that still says B
  // takes the host's form of B, while one that now says C keeps C.
  return [ergoStatus?.url ?? '', savedUrl].includes(ergoUrlDraft) ? url : ergoUrlDraft
}

function ergoBusy(model: AppModel): AppModel {
  return set(model, { ergoActionBusy: true, ergoError: null })
}
function subqBusy(model: AppModel): AppModel {
  return set(model, { subqActionBusy: true, subqError: null })
}
function fireworksBusy(model: AppModel): AppModel {
  return set(model, { fireworksActionBusy: true, fireworksError: null })
}
function claudeBusy(model: AppModel): AppModel {
  return set(model, { claudeDelegateActionBusy: true, claudeDelegateError: null })
}

/** The list of models follows from what is known of the providers. */
function withModels(model: AppModel, models: readonly ModelPickerEntry[] = []): AppModel {
  // No models, or an empty list, means that the present ones are kept. They still pass through
  // buildModelList, because a changed status alone can alter the result.
  return set(model, { availableModels: buildModelList(models.length > 0 ? models : model.availableModels, model) })
}

/**
 * Sends just the fields that change, so a single switch doesn't save drafts still being edited.
 */
const saveClaude = (model: AppModel, change: Partial<ClaudeDelegateSettings>): AppStep => [
  claudeBusy(model),
  SaveClaudeDelegateConfig(change),
]

/** Fields that the person has changed stay as they are; they are saved with a button. */
function receiveClaudeSettings(model: AppModel, settings: ClaudeDelegateSettings | null | undefined): AppModel {
  // An answer without settings changes neither the known settings nor the fields.
  if (!settings) return model
  const known = model.claudeDelegateSettings
  // With 5 known and "5" in the field, a new 10 shows as "10", but a typed "7" stays. Numbers are
  // compared as text, and the trim lets a path or model saved without its outer spaces still count
  // as the same.
  const follow = (draft: string, before: string | number, now: string | number) =>
    draft.trim() === String(before) ? String(now) : draft
  return set(model, {
    claudeDelegateSettings: settings,
    claudeDelegateBinaryPathDraft: follow(
      model.claudeDelegateBinaryPathDraft,
      known?.binaryPath ?? '',
      settings.binaryPath,
    ),
    claudeDelegateModelDraft: follow(model.claudeDelegateModelDraft, known?.model ?? '', settings.model),
    claudeDelegateMaxBudgetDraft: follow(
      model.claudeDelegateMaxBudgetDraft,
      known?.maxBudgetUsd ?? DEFAULT_BUDGET_USD,
      settings.maxBudgetUsd,
    ),
    // These are saved at once, so an answer is on its way while one is.
    ...(!model.claudeDelegateActionBusy && {
      claudeDelegatePermissionMode: settings.permissionMode,
      claudeDelegateWorktreeByDefault: settings.worktreeByDefault,
    }),
  })
}
