/*
 * Works out which notice, if any, the selected model calls for before it can be used.
 * `providerNotice` looks at the login first and then, on the desktop, passes the model to the
 * function for its provider. Those functions return null when there is nothing to tell; otherwise
 * they give their words and messages to `setupNotice`, which chooses between "missing" and
 * "failed". Nothing is sent from here: the messages travel inside the notice as data for its
 * buttons.
 */
import type { ErgoStatus, FireworksStatus } from '#shared/contracts/status.ts'
import {
  AGENT_TAVIK_MODEL_OPTION_ID,
  isErgoRemoteModelId,
  isFireworksModelId,
  isSubqModelId,
} from '#shared/models/model-ids.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { modelDisplayName } from '../../base/model-names.ts'
import { errorHeadline } from '../transcript/message-error.tsx'
import { alertRing, type StatusNotice, warnRing } from './status-banner.tsx'

/** What a model in the cloud, or on a server of the person's own, still needs. Undefined when that isn't its kind. */
export function providerNotice(model: AppModel, desktop: boolean): StatusNotice | null | undefined {
  // Null and undefined differ: null means that the model is of a kind handled here and needs
  // nothing, undefined that no branch took it. The login comes before the desktop check, so that
  // notice also appears outside the desktop.
  const { authState, selectedModel } = model
  if (authState === 'local_only' && !shouldBypassCloudAuthForSubmit(selectedModel)) return loginNotice(selectedModel)
  if (!desktop) return
  if (isFireworksModelId(selectedModel)) return fireworksNotice(model)
  if (isErgoRemoteModelId(selectedModel)) return ergoNotice(model)
  if (isSubqModelId(selectedModel)) return subqNotice(model)
}

/**
 * Besides logging in, it offers a way round: switching to the Agent Tavik model.
 */
const loginNotice = (selectedModel: string): StatusNotice => ({
  testId: 'app-local-cloud-auth-banner',
  ring: warnRing,
  title: `${modelDisplayName(selectedModel)} needs login`,
  detail: 'Runs on Vantrel Cloud',
  action: { label: 'Log in', testId: 'app-local-cloud-signin-btn', message: AppMsg.RequestedSignInFromLocalOnly() },
  more: {
    testId: 'app-local-cloud-more',
    items: [
      { label: 'Use Agent Tavik', message: AppMsg.SettingsSelectedModel({ model: AGENT_TAVIK_MODEL_OPTION_ID }) },
    ],
  },
})

function fireworksNotice({ fireworksStatus: status, fireworksActionBusy: busy }: AppModel): StatusNotice | null {
  // A key with a check time of 0 has no verdict yet. Without this case, a key just entered would
  // be announced as "Fireworks unreachable" before anything had tried it.
  const isUnchecked = status?.hasApiKey === true && status.checkedAtMs === 0
  // A running action hides the notice altogether. A status of null passes this line and counts as
  // having no key, which gives "Fireworks needs key".
  if (status?.reachable || isUnchecked || busy) return null
  return setupNotice({
    provider: 'fireworks',
    isSetUp: status?.hasApiKey === true,
    titles: { failed: failureTitle('Fireworks', status), missing: 'Fireworks needs key' },
    detail: status?.error ? errorHeadline(status.error) : undefined,
    action: 'Add key',
    settings: AppMsg.RequestedOpenFireworksSettings(),
    retry: AppMsg.FireworksClickedTest(),
    busy,
  })
}

/**
 * Unlike with Fireworks, a running action leaves this notice up and just disables its Retry. The
 * detail is the server's address, followed by the error in brackets if there is one.
 */
function ergoNotice({ ergoStatus: status, ergoActionBusy: busy }: AppModel): StatusNotice | null {
  if (status?.reachable) return null
  return setupNotice({
    provider: 'ergo',
    isSetUp: status?.configured === true,
    titles: { failed: failureTitle('Ergo', status), missing: 'Ergo needs server' },
    detail: status?.error ? `${status.url} (${status.error})` : status?.url,
    action: 'Set up',
    settings: AppMsg.RequestedOpenErgoSettings(),
    retry: AppMsg.ErgoClickedTest(),
    busy,
  })
}

function subqNotice({ subqStatus: status, subqActionBusy: busy }: AppModel): StatusNotice | null {
  // A configured SubQ that isn't reachable but reports no error gets no notice. For a configured
  // one it therefore takes both: not reachable, and an error.
  if (status?.configured && (status.reachable || !status.error)) return null
  return setupNotice({
    provider: 'subq',
    isSetUp: status?.configured === true,
    titles: { failed: 'SubQ check failed', missing: 'SubQ needs key' },
    detail: errorHeadline(status?.error ?? 'unreachable'),
    action: 'Add key',
    settings: AppMsg.RequestedOpenSubqSettings(),
    retry: AppMsg.SubqClickedTest(),
    busy,
  })
}

/**
 * A refused key and a server that doesn't answer call for different repairs, so the title tells
 * them apart. It is built even when `setupNotice` then takes the other title, which is why null is
 * allowed.
 */
const failureTitle = (name: string, status: ErgoStatus | FireworksStatus | null) =>
  `${name} ${status?.refusesKey ? 'key failed' : 'unreachable'}`

interface Setup {
  readonly provider: string
  /** A key or an address is there, so it must be wrong. */
  readonly isSetUp: boolean
  readonly titles: { readonly failed: string; readonly missing: string }
  /** What went wrong with it. */
  readonly detail: string | undefined
  /**
   * Label of the main button while nothing is set up; afterwards it reads "Settings". Both send
   * `settings`.
   */
  readonly action: string
  readonly settings: AppMsg
  /**
   * Offered just when something is set up, since there is nothing to test before.
   */
  readonly retry: AppMsg
  readonly busy: boolean
}

/**
 * `isSetUp` decides ring, title, detail, label and extra menu together. For 'ergo' with a server
 * that fails, that gives the alert ring, "Ergo unreachable", the detail, "Settings" and a Retry;
 * without a server, the warning ring, "Ergo needs server" and "Set up".
 */
const setupNotice = ({ provider, isSetUp, titles, detail, action, settings, retry, busy }: Setup): StatusNotice => ({
  testId: `app-${provider}-setup-banner`,
  ring: isSetUp ? alertRing : warnRing,
  title: isSetUp ? titles.failed : titles.missing,
  detail: isSetUp ? detail : undefined,
  action: { label: isSetUp ? 'Settings' : action, testId: `app-${provider}-configure-btn`, message: settings },
  more: isSetUp
    ? { testId: `app-${provider}-more`, items: [{ label: 'Retry', message: retry }], disabled: busy }
    : undefined,
})
