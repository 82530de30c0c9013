/*
 * Draws the settings rows for running models on this computer, from the hardware down to how long
 * a model thinks. Nothing is kept here: what is shown comes from the snapshot and the model, and a
 * click or switch becomes an AppMsg handed to onMessage. The state of the server decides the ring,
 * the text and what the main button does. An error of the local models, if there is one, stands
 * below the rows, followed by ModelSources, which gets the same props.
 */
import type { ModelServerState } from '#shared/contracts/local-model.ts'
import { localVariantInQuestion } from '../../app/model/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { formatBytes, hardwareSummaryText } from '../../base/format.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { messageMenu } from '../cards/message-menu.tsx'
import { Choice } from './choice.tsx'
import { ModelSources } from './model-sources.tsx'
import type { ModelSectionProps } from './qwen4-section.tsx'
import { SwitchRow } from './switch-row.tsx'

/** What runs the models on this machine, and where their files come from. */
export const LocalServerSection = ({ model, snapshot, onMessage }: ModelSectionProps) => {
  const { hardware, prewarm, reasoningEffort } = snapshot
  // While an action runs, the hardware check, Start or Stop, and Restart are disabled. The log,
  // the switch and the choice of thinking stay usable.
  const busy = model.localModelActionBusy
  // The state belongs to the variant found for the selected model, so the row may show another
  // state once another model is selected.
  const server = localVariantInQuestion(snapshot, model.selectedModel).server
  // A server that is still starting counts as up, so that it can be stopped or restarted before it
  // is ready. With 'failed' this is false: the button says Start and Restart is disabled.
  const isUp = server === 'ready' || server === 'starting'
  return (
    <SettingsSection
      title="Local models"
      testId="app-settings-local-models"
      rows={[
        <Row
          key="hardware"
          size="settings"
          title={hardwareSummaryText(hardware)}
          subtitle={`${formatBytes(hardware.freeDiskBytes)} free for models`}
          control={
            <Button
              color="secondary"
              variant="ghost"
              size="sm"
              disabled={busy}
              onClick={() => onMessage(AppMsg.LocalModelClickedReprobeHardware())}
            >
              Check again
            </Button>
          }
        />,
        <Row
          key="server"
          size="settings"
          label="Server"
          ring={servers[server].ring}
          subtitle={servers[server].text}
          control={
            <>
              <Button
                color="secondary"
                variant="outline"
                size="sm"
                disabled={busy}
                onClick={() =>
                  onMessage(isUp ? AppMsg.LocalModelClickedServerStop() : AppMsg.LocalModelClickedServerStart())
                }
              >
                {isUp ? 'Stop' : 'Start'}
              </Button>
              {messageMenu({
                label: 'More for the server',
                testId: 'app-local-model-server-more',
                items: [
                  { label: 'Restart', disabled: busy || !isUp, message: AppMsg.LocalModelClickedServerRestart() },
                  { label: 'Open log', message: AppMsg.LocalModelClickedOpenLog() },
                ],
                onMessage,
              })}
            </>
          }
        />,
        <SwitchRow
          key="prewarm"
          title="Start with the program"
          checked={prewarm}
          onChange={(enabled) => onMessage(AppMsg.LocalModelToggledPrewarm({ enabled }))}
        />,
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
        />,
      ]}
      after={
        <>
          {model.localModelError && <Alert color="danger" description={model.localModelError} />}
          <ModelSources {...{ model, snapshot, onMessage }} />
        </>
      }
    />
  )
}

/**
 * The first of each pair goes into the message, the second is only shown. Without `as const` the
 * values would widen to string.
 */
const efforts = [
  ['low', 'Short'],
  ['medium', 'Usual'],
  ['high', 'Long'],
] as const

/**
 * The Record type demands an entry for each state, so a new member of ModelServerState fails the
 * type check here until it has a ring and a text. That is why the row can look up
 * `servers[server]` without a fallback.
 */
const servers: Readonly<Record<ModelServerState, { readonly ring: StatusRingProps; readonly text: string }>> = {
  idle: { ring: { state: 'idle' }, text: 'Starts with the first prompt' },
  starting: { ring: { state: 'working' }, text: 'Starting' },
  ready: { ring: { state: 'semantic', tone: 'ok' }, text: 'Running' },
  failed: { ring: { state: 'semantic', tone: 'alert' }, text: 'Could not start' },
}
