/*
 * Draws the card that takes a person from no local model to a usable one. `localModelSetup` boils
 * the snapshot and the app's state down to a phase, and that phase picks the ring, the title, the
 * middle part and the one main button. The card keeps no state: each click or input goes out
 * through `onMessage`, and the change comes back as new props. Where the program can't fetch
 * models, `FirstModelCard` takes its place.
 */
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { hardwareSummaryText } from '../../base/format.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { FirstModelCard } from './first-model-card.tsx'
import { LocalModelProgress } from './local-model-progress.tsx'
import {
  canFetchModels,
  type LocalModelSetup,
  localModelSetup,
  shortVariantName,
  variantSize,
} from './local-model-setup.ts'
import { type MessageItem, messageMenu } from './message-menu.tsx'
import './local-model.css'

export interface LocalModelSetupCardProps {
  readonly model: AppModel
  readonly snapshot: LocalModelSnapshot
  readonly onMessage: (message: AppMsg) => void
}

/** Leads to a model: what this machine can run, which file, the download. Where none can be fetched, all other ways. */
export const LocalModelSetupCard = ({ model, snapshot, onMessage }: LocalModelSetupCardProps) => {
  const setup = localModelSetup(snapshot, model)
  const { error, needsToken, phase, transfer, variant } = setup
  const { hardware } = snapshot
  // Also false while probing, so it means that support is established and not merely that nothing
  // speaks against it.
  const isSupported = phase !== 'probing' && phase !== 'unsupported'
  // The second case is an import on hardware that isn't supported, which `nextPhase` allows for a
  // custom variant or for a server that runs any model.
  if (!canFetchModels(snapshot) || (phase === 'ready_to_import' && !hardware.supported)) {
    return <FirstModelCard snapshot={snapshot} busy={model.localModelActionBusy} error={error} onMessage={onMessage} />
  }
  // A transfer brings its own phase, so the "unsupported" alert and the progress bar can't meet.
  // The error alert is independent and may stand beside either. A reason made of blanks only is
  // trimmed away and replaced by the general sentence.
  return (
    <div class="vx-setup-stage" data-testid="app-home-local-stage">
      <section class="vx-setup" aria-label="Local model" data-setup-phase={phase} data-testid="app-home-local-setup">
        <div class="vx-setup-head">
          <StatusRing size={14} {...ringOf(setup)} />
          <Title setup={setup} canChoose={isSupported && !transfer} onMessage={onMessage} />
          {messageMenu({
            size: 'sm',
            testId: 'app-home-local-more',
            items: moreItems(setup, model.localModelActionBusy),
            onMessage,
          })}
        </div>
        {phase === 'probing' && <p class="vx-setup-note">Checking what this computer can run…</p>}
        {phase === 'unsupported' ? (
          <Alert
            color="warning"
            description={hardware.reason.trim() || "This device can't run local models."}
            testId="app-home-local-unsupported"
          />
        ) : transfer ? (
          <LocalModelProgress transfer={transfer} idPrefix="app-home-local" />
        ) : (
          isSupported && (
            <p class="vx-setup-note" data-testid="app-home-local-hardware">
              {hardwareSummaryText(hardware)}
            </p>
          )
        )}
        {isSupported && !transfer && variant?.supportedOnHardware === false && variant.hardwareReason && (
          <p class="vx-setup-note">{variant.hardwareReason}</p>
        )}
        {isSupported && needsToken && (
          <TokenForm draft={model.localModelHfTokenDraft} busy={model.localModelActionBusy} onMessage={onMessage} />
        )}
        {error && (
          <Alert
            color="danger"
            description={error}
            actions={
              <Button
                color="secondary"
                variant="ghost"
                size="xs"
                onClick={() => onMessage(AppMsg.LocalModelDismissedError())}
              >
                Dismiss
              </Button>
            }
            testId="app-home-local-error"
          />
        )}
        <NextStep setup={setup} busy={model.localModelActionBusy} onMessage={onMessage} />
        {phase === 'ready_to_download' && snapshot.swarmSeeding?.enabled && (
          <p class="vx-setup-note">Then shared with others, until you switch that off in the settings.</p>
        )}
      </section>
    </div>
  )
}

type Tell = Pick<LocalModelSetupCardProps, 'onMessage'>

/**
 * The list to choose from appears only with more than one variant and while nothing is being
 * transferred; otherwise the name is plain text, so a running transfer keeps its variant.
 */
const Title = ({ setup, canChoose, onMessage }: Tell & { setup: LocalModelSetup; canChoose: boolean }) => {
  const { phase, variant, variants } = setup
  // Before the probe has ended no variant is named, since what this machine can run isn't known
  // yet.
  if (phase === 'probing') return <h2 class="vx-setup-title">Choose a model</h2>
  // An import can be any model, whatever its place is called.
  const name = variant && !variant.isCustom ? shortVariantName(variant.name) : 'Model file'
  // Without their brackets two variants can end up with the same name, so the label adds the size
  // to help tell them apart.
  return (
    <h2 class="vx-setup-title" data-testid="app-home-local-title">
      {canChoose && variants.length > 1 ? (
        <SelectControl
          variant="ghost"
          size="sm"
          value={variant?.id}
          items={variants.map((known) => ({
            value: known.id,
            label: [shortVariantName(known.name), variantSize(known)].filter(Boolean).join(' · '),
          }))}
          ariaLabel="Local model"
          testId="app-home-local-variant-select"
          onPicked={({ value }) => onMessage(AppMsg.LocalModelSelectedVariant({ variantId: value }))}
        />
      ) : (
        name
      )}
      <span>Local · $0.00</span>
    </h2>
  )
}

/**
 * The draft lives in the app's model, not in the form, so it outlasts a redraw. A draft of blanks
 * alone can't be saved.
 */
const TokenForm = ({ draft, busy, onMessage }: Tell & { draft: string; busy: boolean }) => (
  <form
    class="vx-setup-token"
    data-testid="app-home-local-hf-prompt"
    onSubmit={(event) => {
      // Without this the browser would submit the form itself and load a new page.
      event.preventDefault()
      // Carries no token, because each input has already been sent on as the draft.
      onMessage(AppMsg.LocalModelClickedSaveHfToken())
    }}
  >
    <Input
      type="password"
      size="sm"
      value={draft}
      placeholder="Hugging Face token"
      ariaLabel="Hugging Face read token"
      testId="app-home-local-hf-input"
      onInput={(value) => onMessage(AppMsg.LocalModelHfTokenDraftChanged({ value }))}
    />
    <Button
      type="submit"
      color="secondary"
      variant="outline"
      size="sm"
      disabled={busy || !draft.trim()}
      testId="app-home-local-hf-save"
    >
      Save
    </Button>
  </form>
)

/** The one thing that leads on from here. */
const NextStep = ({ setup, busy, onMessage }: Tell & { setup: LocalModelSetup; busy: boolean }) => {
  const { canDownload, companionBusy, phase, variant } = setup
  const variantId = variant?.id
  const size = variant ? variantSize(variant) : ''
  // Bytes left from an earlier attempt change only the button's label to "Continue download"; the
  // message stays the same. Without a variant the count is 0.
  const isBegun = (variant?.downloadedBytes ?? 0) > 0
  switch (phase) {
    // Neither phase has a next step for the person. While verifying, the menu above still offers
    // to cancel.
    case 'probing':
    case 'verifying':
      return null
    case 'unsupported':
      // Nothing can run here, so the way on is to log in.
      return (
        <Button
          block
          testId="app-home-local-signin-primary-btn"
          onClick={() => onMessage(AppMsg.RequestedSignInFromLocalOnly())}
        >
          Log in
        </Button>
      )
    case 'downloading':
      return (
        <Button block testId="app-home-local-pause-btn" onClick={() => onMessage(AppMsg.LocalModelClickedPause())}>
          Pause
        </Button>
      )
    case 'paused':
      // Only one file moves at a time, so a companion on its way blocks the resume, as does
      // another action under way.
      return (
        <Button
          block
          disabled={companionBusy || busy}
          testId="app-home-local-resume-btn"
          onClick={() => onMessage(AppMsg.LocalModelClickedResume({ variantId }))}
        >
          Resume
        </Button>
      )
    case 'ready_to_import':
      // Reached only on supported hardware, since the card hands the other case to
      // `FirstModelCard`. By the order in `nextPhase` that leaves the custom variant.
      return (
        <Button
          block
          disabled={busy}
          testId="app-home-local-import-primary-btn"
          onClick={() => onMessage(AppMsg.LocalModelClickedImportGguf())}
        >
          Import model
        </Button>
      )
    case 'ready_to_download':
      // `canDownload` already covers a busy action, a missing token and a moving companion, so
      // `busy` isn't tested again.
      return (
        <Button
          block
          disabled={!canDownload}
          testId="app-home-local-download-btn"
          onClick={() => onMessage(AppMsg.LocalModelClickedDownload({ variantId }))}
        >
          {isBegun ? 'Continue download' : size ? `Download ${size}` : 'Download'}
        </Button>
      )
  }
}

/**
 * An error changes the ring only in the two ready phases. In the others the ring goes on telling
 * the phase, and the alert in the card shows the error.
 */
function ringOf({ phase, error }: LocalModelSetup): StatusRingProps {
  switch (phase) {
    case 'probing':
      return { state: 'working', label: 'Checking hardware' }
    case 'unsupported':
      return { state: 'semantic', tone: 'warn', label: 'Not supported' }
    case 'downloading':
      return { state: 'working', label: 'Downloading' }
    case 'verifying':
      return { state: 'working', label: 'Verifying' }
    case 'paused':
      return { state: 'semantic', tone: 'warn', label: 'Paused' }
    case 'ready_to_import':
    case 'ready_to_download':
      if (error) return { state: 'semantic', tone: 'alert', label: 'Failed' }
      return { state: 'idle', label: phase === 'ready_to_download' ? 'Ready to download' : 'Ready' }
  }
}

/**
 * The first entry depends on the transfer: cancel while there is one, import while there is none.
 * The two differ in what locks them, a moving companion for the first and a busy action for the
 * second.
 */
const moreItems = ({ companionBusy, transfer, variant }: LocalModelSetup, busy: boolean): readonly MessageItem[] => [
  transfer
    ? // An import keeps everything else locked until it ends.
      { label: 'Cancel', disabled: companionBusy, message: AppMsg.LocalModelClickedCancel({ variantId: variant?.id }) }
    : { label: 'Import model', disabled: busy, message: AppMsg.LocalModelClickedImportGguf() },
  { label: 'Local settings', message: AppMsg.RequestedOpenLocalModelsSettings() },
  { label: 'Log in', message: AppMsg.RequestedSignInFromLocalOnly() },
]
