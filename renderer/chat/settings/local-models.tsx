import type { LocalModelSnapshot, ModelServerState } from '#shared/contracts/local-model.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { localVariantInQuestion } from '../../app/model/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { formatBytes, hardwareSummaryText } from '../../base/format.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { canFetchModels } from '../cards/local-model-setup.ts'
import { messageMenu } from '../cards/message-menu.tsx'
import { Choice } from './choice.tsx'
import { ModelSources } from './model-sources.tsx'
import { Qwen4Section } from './qwen4-section.tsx'
import { SwitchRow } from './switch-row.tsx'
import { ZuzuravSection } from './zuzurav-section.tsx'

export interface LocalModelsProps {
  readonly model: AppModel
  readonly snapshot: LocalModelSnapshot
  readonly onMessage: (message: AppMsg) => void
}

/** The models on this machine. One that can't run any hears why, and nothing more. */
export const LocalModels = (props: LocalModelsProps) => {
  const { model, snapshot, onMessage } = props
  const { hardware, prewarm, reasoningEffort } = snapshot
  const { server } = localVariantInQuestion(snapshot, model.selectedModel)
  const canRun = hardware.supported || server === 'ready'
  return (
    <>
      <SettingsSection
        title="Local models"
        testId="app-settings-local-models"
        rows={[
          <Row
            key="hardware"
            size="settings"
            title={hardware.supported ? hardwareSummaryText(hardware) : "This device can't run local models."}
            subtitle={hardware.supported ? `${formatBytes(hardware.freeDiskBytes)} free for models` : hardware.reason}
            control={
              <Button
                color="secondary"
                variant="ghost"
                size="sm"
                disabled={model.localModelActionBusy}
                onClick={() => onMessage(AppMsg.LocalModelClickedReprobeHardware())}
              >
                Check again
              </Button>
            }
          />,
          canRun && <ServerRow key="server" server={server} busy={model.localModelActionBusy} onMessage={onMessage} />,
          canRun && (
            <SwitchRow
              key="prewarm"
              title="Start with the program"
              checked={prewarm}
              onChange={(enabled) => onMessage(AppMsg.LocalModelToggledPrewarm({ enabled }))}
            />
          ),
          canRun && (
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
            {model.localModelError && <Alert color="danger" description={model.localModelError} />}
            {canFetchModels(snapshot) && <ModelSources {...props} />}
          </>
        }
      />
      {canRun && snapshot.qwen4 && <Qwen4Section {...props} qwen4={snapshot.qwen4} />}
      {canRun && <ZuzuravSection {...props} />}
    </>
  )
}

interface ServerRowProps extends Pick<LocalModelsProps, 'onMessage'> {
  readonly server: ModelServerState
  readonly busy: boolean
}

const ServerRow = ({ server, busy, onMessage }: ServerRowProps) => {
  const isUp = server === 'ready' || server === 'starting'
  return (
    <Row
      size="settings"
      label="Server"
      subtitle={serverTexts[server]}
      subtitleTone={server === 'failed' ? 'alert' : undefined}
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
    />
  )
}

const serverTexts: Readonly<Record<ModelServerState, string>> = {
  idle: 'Starts with the first prompt',
  starting: 'Starting',
  ready: 'Running',
  failed: 'Could not start',
}

const efforts = [
  ['low', 'Short'],
  ['medium', 'Usual'],
  ['high', 'Long'],
] as const
