/*
 * Turns the model's provider state into plain descriptions of forms, so that one component can
 * draw them all. A provider whose status is null gets no form; the others keep a fixed order. Each
 * form joins two sources: the status tells what is saved and reachable, the model holds drafts,
 * the busy flag and the error. Nothing is sent from here: the forms carry finished messages, or
 * functions that make them, for the component to pass on.
 */
import type { ErgoStatus, FireworksStatus, SubqStatus } from '#shared/contracts/status.ts'
import { ERGO_MODEL_OPTION_ID, FIREWORKS_MODEL_OPTION_ID, SUBQ_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { modelDisplayName } from '../../base/model-names.ts'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'

/** How a server or a key of the person's own is set, as data. */
export interface ProviderForm {
  /** Of the section, in the list of those that are unfolded. */
  readonly id: string
  /**
   * Also the beginning of the test ids of the inputs and the save button.
   */
  readonly testId: string
  readonly name: string
  readonly state: ProviderState
  /**
   * One flag for the whole form: it holds back saving and the other actions alike.
   */
  readonly busy: boolean
  /**
   * Null means that there was no error.
   */
  readonly error: string | null
  readonly fields: readonly ProviderField[]
  /**
   * Sent when the form is submitted. Its `disabled` holds for the Enter key as well as for the
   * button.
   */
  readonly save: ProviderAction
  /**
   * Drawn before the save button in this order. Labels must differ, because they serve as keys.
   */
  readonly others: readonly ProviderAction[]
}

export interface ProviderState {
  readonly ring: StatusRingProps
  readonly text: string
}

export interface ProviderField {
  readonly label: string
  /**
   * Ends the test id of the input, so two fields of one type in a form would share an id.
   */
  readonly type: 'text' | 'url' | 'password'
  /**
   * The draft, not what is saved: a saved key shows only through the placeholder.
   */
  readonly value: string
  readonly placeholder?: string
  /**
   * Only makes the message; whoever draws the field sends it.
   */
  readonly change: (value: string) => AppMsg
}

export interface ProviderAction {
  readonly label: string
  readonly message: AppMsg
  readonly disabled?: boolean
}

/** Those that the host has told of. */
export const providerForms = (model: AppModel): readonly ProviderForm[] =>
  [
    model.ergoStatus && ergoForm(model, model.ergoStatus),
    model.subqStatus && subqForm(model, model.subqStatus),
    model.fireworksStatus && fireworksForm(model, model.fireworksStatus),
  ].filter((form) => form !== null)

/**
 * The address is a draft of its own, while the state names the saved one, or the model where no
 * address is saved. Saving has no condition here, as the key is optional; testing and removing
 * need a configured server.
 */
const ergoForm = (model: AppModel, status: ErgoStatus): ProviderForm => ({
  id: 'provider-ergo',
  testId: 'app-settings-ergo-server',
  name: 'Ergo server',
  state: stateOf(status, status.configured, status.url || modelDisplayName(ERGO_MODEL_OPTION_ID)),
  busy: model.ergoActionBusy,
  error: model.ergoError,
  fields: [
    {
      label: 'Address',
      type: 'url',
      value: model.ergoUrlDraft,
      placeholder: 'http://127.0.0.1:8091/v1',
      change: (value) => AppMsg.ErgoUrlDraftChanged({ value }),
    },
    {
      label: 'API key',
      type: 'password',
      value: model.ergoApiKeyDraft,
      placeholder: status.hasApiKey ? SAVED : 'Optional',
      change: (value) => AppMsg.ErgoApiKeyDraftChanged({ value }),
    },
  ],
  save: { label: 'Save and test', message: AppMsg.ErgoClickedSaveAndTest() },
  others: [
    { label: 'Test', message: AppMsg.ErgoClickedTest(), disabled: !status.configured },
    { label: 'Remove', message: AppMsg.ErgoClickedRemove(), disabled: !status.configured },
  ],
})

/**
 * A draft of nothing but spaces can't be saved. Testing uses what is saved, so it depends on the
 * status and not on the draft.
 */
const subqForm = (model: AppModel, status: SubqStatus): ProviderForm => ({
  id: 'provider-subq',
  testId: 'app-settings-subq',
  name: 'SubQ',
  state: stateOf(status, status.configured, modelDisplayName(SUBQ_MODEL_OPTION_ID)),
  busy: model.subqActionBusy,
  error: model.subqError,
  fields: [keyField(model.subqApiKeyDraft, status.configured, (value) => AppMsg.SubqApiKeyDraftChanged({ value }))],
  save: {
    label: 'Save and test',
    message: AppMsg.SubqClickedSaveAndTest(),
    disabled: !model.subqApiKeyDraft.trim(),
  },
  others: [
    { label: 'Test', message: AppMsg.SubqClickedTest(), disabled: !status.configured },
    { label: 'Clear key', message: AppMsg.SubqClickedClearKey(), disabled: !status.configured },
  ],
})

/**
 * Being set up and being clearable are separate: a key from another source allows a test but
 * leaves 'Clear key' disabled.
 */
const fireworksForm = (model: AppModel, status: FireworksStatus): ProviderForm => ({
  id: 'provider-fireworks',
  testId: 'app-settings-fireworks',
  name: 'Fireworks',
  state: stateOf(status, status.hasApiKey, modelDisplayName(FIREWORKS_MODEL_OPTION_ID)),
  busy: model.fireworksActionBusy,
  error: model.fireworksError,
  fields: [
    keyField(model.fireworksApiKeyDraft, status.hasApiKey, (value) => AppMsg.FireworksApiKeyDraftChanged({ value })),
  ],
  save: {
    label: 'Save and test',
    message: AppMsg.FireworksClickedSaveAndTest(),
    disabled: !model.fireworksApiKeyDraft.trim(),
  },
  others: [
    { label: 'Test', message: AppMsg.FireworksClickedTest(), disabled: !status.hasApiKey },
    // A key that was found elsewhere isn't ours to clear.
    {
      label: 'Clear key',
      message: AppMsg.FireworksClickedClearApiKey(),
      disabled: status.keySource !== 'desktop_secret',
    },
  ],
})

/**
 * Stands in the empty field as a sign that a key is kept, without showing any of it.
 */
const SAVED = 'Saved'

const keyField = (value: string, isSaved: boolean, change: ProviderField['change']): ProviderField => ({
  label: 'API key',
  type: 'password',
  value,
  placeholder: isSaved ? SAVED : undefined,
  change,
})

/** The names of services say nothing to whoever doesn't know them: what one gets there stands beside. */
function stateOf(
  { reachable, checkedAtMs }: ErgoStatus | SubqStatus | FireworksStatus,
  isSetUp: boolean,
  what: string,
): ProviderState {
  const state = (ring: StatusRingProps, words: string) => ({ ring, text: `${words} · ${what}` })
  // Order matters: a reachable service counts as connected before anything else is asked.
  if (reachable) return state({ state: 'semantic', tone: 'ok' }, 'Connected')
  if (!isSetUp) return state({ state: 'idle' }, 'Not set up')
  // A time of 0 means that no check has been made, which is no failure yet. A configured service
  // that is unreachable gets the alert ring with any later time, and the idle ring with 0.
  return checkedAtMs > 0
    ? state({ state: 'semantic', tone: 'alert' }, 'Not connected')
    : state({ state: 'idle' }, 'Not checked yet')
}
