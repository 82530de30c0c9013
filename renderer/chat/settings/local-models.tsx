/*
 * Draws the settings for models that run on this machine. `LocalModels` works out from the
 * snapshot and the selected model whether anything can run here; `canRun` then decides between the
 * server controls with the model sections and a row about the device, with an import where that
 * can help. There are two servers, the snapshot's own and Qwen4's, and the address, error and
 * buttons follow the one that the variant in question uses. Files that can't run here are grouped
 * by `withOneReason` and folded away.
 */
import { Port, port } from '#platform/page/index.ts'
import type { LocalModelSnapshot, LocalModelVariantView, ModelServerState } from '#shared/contracts/local-model.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { localVariantInQuestion } from '../../app/model/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { formatBytes, hardwareSummaryText } from '../../base/format.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { AdvancedSettingsBlock, SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { LocalModelProgress } from '../cards/local-model-progress.tsx'
import {
  canFetchModels,
  localModelSetup,
  runsHere,
  shortVariantName,
  wayOfModelFile,
} from '../cards/local-model-setup.ts'
import { messageMenu } from '../cards/message-menu.tsx'
import type { AppPartProps } from '../shell/app-part.ts'
import { Choice } from './choice.tsx'
import { ModelSources } from './model-sources.tsx'
import { Qwen4Section } from './qwen4-section.tsx'
import { SwitchRow } from './switch-row.tsx'
import { VariantRow } from './variant-row.tsx'
import { ZuzuravSection } from './zuzurav-section.tsx'

/**
 * For the parts that are drawn once `LocalModels` has made sure of a snapshot, so that they
 * needn't test for it again.
 */
export interface LocalModelsProps {
  readonly model: AppModel
  readonly snapshot: LocalModelSnapshot
  readonly onMessage: (message: AppMsg) => void
}

/** The models on this machine. Who has none that runs here hears how to get one, and nothing more. */
export const LocalModels = ({ model, onMessage }: AppPartProps) => {
  const { localModel: snapshot } = model
  if (!snapshot) return null
  const props = { model, snapshot, onMessage }
  const { hardware, prewarm, reasoningEffort } = snapshot
  const { installed, server, supported, variant } = localVariantInQuestion(snapshot, model.selectedModel)
  // Any one of three is enough. A device whose `hardware.supported` is false still gets the server
  // controls if the model in question is installed and supported, or if the server is ready.
  const canRun = hardware.supported || (installed && supported) || server === 'ready'
  // Offered only where nothing can run yet and the Qwen4 program is there to run what is imported.
  // Comparing with `true` makes a missing `qwen4` count as no.
  const canImport = !canRun && canFetchModels(snapshot) && snapshot.qwen4?.binaryAvailable === true
  const { transfer } = localModelSetup(snapshot, model)
  const usesQwen4 = variant?.modelFamily === 'qwen4-35b-a3b'
  // `qwen4` may be missing even if its model is in question. The empty object then leaves all
  // three undefined instead of letting the destructuring throw.
  const { baseUrl: address, engine, error } = (usesQwen4 ? snapshot.qwen4 : snapshot)?.server ?? {}
  // Why the server couldn't start stays true, whatever else is tried.
  const failure = model.localModelError ?? (server === 'failed' && error)
  // A Qwen4 server with an address counts as the person's own unless its engine begins with
  // 'quorlix'. One that names no engine counts too, as `!undefined` is true. The rows for starting
  // with the program and for thinking are then left out, and the server's button only looks again.
  const isOwnServer = Boolean(usesQwen4 && address && !engine?.startsWith('quorlix'))
  return (
    <>
      <SettingsSection
        title="Local models"
        testId="app-settings-local-models"
        rows={[
          // Who has a model that runs need not hear of those that don't.
          (hardware.supported || !canRun) && (
            <Row
              key="hardware"
              size="settings"
              {...deviceTexts(snapshot)}
              control={
                <>
                  <Button
                    color="secondary"
                    variant="ghost"
                    size="sm"
                    disabled={model.localModelActionBusy}
                    onClick={() => onMessage(AppMsg.LocalModelClickedReprobeHardware())}
                  >
                    Check again
                  </Button>
                  {canImport && (
                    <Button
                      color="secondary"
                      variant="outline"
                      size="sm"
                      disabled={model.localModelActionBusy}
                      testId="app-local-model-import"
                      onClick={() => onMessage(AppMsg.LocalModelClickedImportGguf())}
                    >
                      Import model
                    </Button>
                  )}
                </>
              }
            />
          ),
          canImport && transfer && (
            <LocalModelProgress key="transfer" transfer={transfer} idPrefix="app-local-model-import" />
          ),
          canRun && (
            <ServerRow
              key="server"
              server={server}
              address={address}
              isOwn={isOwnServer}
              canStop={!usesQwen4}
              busy={model.localModelActionBusy}
              onMessage={onMessage}
            />
          ),
          canRun && !isOwnServer && (
            <SwitchRow
              key="prewarm"
              title="Start with the program"
              checked={prewarm}
              onChange={(enabled) => onMessage(AppMsg.LocalModelToggledPrewarm({ enabled }))}
            />
          ),
          canRun && !isOwnServer && (
            <Row
              key="effort"
              size="settings"
              label="Thinking"
              control={
                <Choice
                  label="Thinking"
                  value={reasoningEffort}
                  options={efforts}
                  onChange={(value) => onMessage(AppMsg.LocalModelSelectedReasoningEffort({ value }))}
                />
              }
            />
          ),
        ]}
        after={
          <>
            {failure && (
              <Port of={ComeIntoView}>
                <div>
                  <Alert color="danger" description={failure} />
                </div>
              </Port>
            )}
            {canFetchModels(snapshot) && <ModelSources {...props} />}
          </>
        }
      />
      {canRun && snapshot.qwen4 && <Qwen4Section {...props} qwen4={snapshot.qwen4} />}
      {canRun && <ZuzuravSection {...props} />}
      {canRun && <OtherModels {...props} />}
    </>
  )
}

/** What this device can't run, folded into one line. */
const OtherModels = ({ model, snapshot, onMessage }: LocalModelsProps) => {
  const variants = snapshot.variants.filter((variant) => !runsHere(variant))
  if (variants.length === 0) return null
  return (
    <AdvancedSettingsBlock
      id="local-others"
      label="Unsupported"
      openIds={model.settingsAdvancedOpen}
      testId="app-local-model-others"
      onToggle={(id, open) => onMessage(AppMsg.SettingsToggledAdvanced({ id, open }))}
      rows={withOneReason(variants, snapshot).map((alike) => {
        // `Map.groupBy` makes a group only when it has an entry to put in, so the first is there.
        const variant = alike[0]!
        if (alike.length === 1) {
          return (
            <VariantRow
              key={variant.id}
              snapshot={snapshot}
              variant={variant}
              onMessage={onMessage}
              active={false}
              busy
            />
          )
        }
        // The first file speaks for its group: family and reason are part of the key, so they are
        // the same for all. Three such files make one row with '3 files'.
        return (
          <Row
            key={variant.id}
            size="settings"
            title={shortVariantName(variant.name)}
            subtitle={variant.hardwareReason}
            ring={{ state: 'idle' }}
            control={`${alike.length} files`}
            disabled
          />
        )
      })}
    />
  )
}

/** Files of a model that can't be used for the same reason stand together, unless some of them is here already. */
function withOneReason(variants: readonly LocalModelVariantView[], { hardware }: LocalModelSnapshot) {
  // Files with the same key share a row, and its own id keeps a file alone. That goes for one that
  // is installed or partly downloaded, has no reason, or has just the reason of the whole device.
  // Otherwise two files of family 'm' with the reason 'Too big' both get 'm: Too big' and stand
  // together, while a file of another family with that reason stays apart.
  const groups = Map.groupBy(variants, ({ downloadedBytes, hardwareReason, id, installed, modelFamily }) =>
    installed || downloadedBytes > 0 || !hardwareReason || hardwareReason === hardware.reason
      ? id
      : `${modelFamily}: ${hardwareReason}`,
  )
  // A Map keeps the order in which its keys came, so a group stands where its first file stood.
  return [...groups.values()]
}

/** What went wrong may have been asked for far below. Who has just opened the settings begins at their top. */
const ComeIntoView = port('settings/ComeIntoView', (notice) => {
  // At a `scrollTop` of 0, or without a `main` around it, the page stays where it is. 'nearest'
  // scrolls no further than needed, and not at all if the notice is in full view.
  if (notice.closest('main')?.scrollTop) notice.scrollIntoView({ block: 'nearest' })
})

/**
 * The first case that holds wins. A ready Qwen4 server is named even on a device whose hardware
 * isn't supported, and the hardware's own reason comes last, when there is neither an address nor
 * a Qwen4 program to point to.
 */
function deviceTexts(snapshot: LocalModelSnapshot) {
  const { hardware, qwen4 } = snapshot
  // Whichever model is chosen.
  if (qwen4?.server.state === 'ready') return { title: 'Model server', subtitle: `Runs at ${qwen4.server.baseUrl}` }
  if (hardware.supported) {
    return { title: hardwareSummaryText(hardware), subtitle: `${formatBytes(hardware.freeDiskBytes)} free for models` }
  }
  const ownServer = qwen4?.server.baseUrl
  if (ownServer) return { title: 'No model server', subtitle: `Nothing answers at ${ownServer}` }
  // Its server takes any model, and does without a GPU.
  if (qwen4?.binaryAvailable) return { title: 'No local model', subtitle: wayOfModelFile(snapshot) }
  return { title: "This device can't run local models.", subtitle: hardware.reason }
}

interface ServerRowProps extends Pick<LocalModelsProps, 'onMessage'> {
  readonly server: ModelServerState
  /**
   * Without one, a ready server reads 'Running' instead of 'Runs at' and the address.
   */
  readonly address: string | null | undefined
  /** The person runs it. The program can only look whether it is there, and what it has to offer. */
  readonly isOwn: boolean
  /** Qwen4's server stays up for other conversations. */
  readonly canStop: boolean
  readonly busy: boolean
}

const ServerRow = ({ server, address, isOwn, canStop, busy, onMessage }: ServerRowProps) => {
  // One that is still starting counts as up, so it can be stopped or restarted but isn't offered a
  // second start.
  const isUp = server === 'ready' || server === 'starting'
  const restart = AppMsg.LocalModelClickedServerRestart()
  // Being the person's own decides first, whatever the state. Otherwise a server that is down gets
  // 'Start', and one that is up gets 'Stop', or 'Restart' where it can't be stopped. The menu
  // lists 'Restart' only if `canStop` holds, so that it doesn't stand there twice.
  const [label, message] = isOwn
    ? ['Look again', restart]
    : !isUp
      ? ['Start', AppMsg.LocalModelClickedServerStart()]
      : canStop
        ? ['Stop', AppMsg.LocalModelClickedServerStop()]
        : ['Restart', restart]
  return (
    <Row
      size="settings"
      label="Server"
      subtitle={server === 'ready' && address ? `Runs at ${address}` : serverTexts[server]}
      subtitleTone={server === 'failed' ? 'alert' : undefined}
      control={
        <>
          <Button
            color="secondary"
            variant="outline"
            size="sm"
            disabled={busy}
            attrs={{ 'aria-label': `${label} ${isOwn ? 'for ' : ''}the server` }}
            onClick={() => onMessage(message)}
          >
            {label}
          </Button>
          {messageMenu({
            label: 'More for the server',
            testId: 'app-local-model-server-more',
            items: [
              ...(canStop ? [{ label: 'Restart', disabled: busy || !isUp, message: restart }] : []),
              { label: 'Open log', message: AppMsg.LocalModelClickedOpenLog() },
            ],
            onMessage,
          })}
        </>
      }
    />
  )
}

/**
 * The Record type asks for a text for each state, so a new state won't compile without one.
 */
const serverTexts: Readonly<Record<ModelServerState, string>> = {
  idle: 'Starts with the first prompt',
  starting: 'Starting',
  ready: 'Running',
  failed: 'Could not start',
}

/**
 * `as const` keeps the values as literals, so that what `Choice` hands to `onChange` is one of
 * these three and not just any string.
 */
const efforts = [
  ['low', 'Short'],
  ['medium', 'Usual'],
  ['high', 'Long'],
] as const
