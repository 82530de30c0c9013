import type { ComponentChildren } from 'preact'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { canFetchModels } from './local-model-setup.ts'
import './local-model.css'

export interface FirstModelCardProps {
  readonly snapshot: LocalModelSnapshot
  readonly busy: boolean
  /** Why the last attempt has failed. */
  readonly error?: string | null
  readonly onMessage: (message: AppMsg) => void
}

/** Where models in the right format can be found. */
const MODEL_LIST = 'https://huggingface.co/models?library=gguf'

/** All ways to a first answer, where the program has no model to offer that would run here. */
export const FirstModelCard = ({ snapshot, busy, error, onMessage }: FirstModelCardProps) => {
  const { modelsRootDir, qwen4, startCommand } = snapshot
  const canImport = canFetchModels(snapshot) && qwen4?.binaryAvailable !== false
  return (
    <div class="vx-setup-stage" data-testid="app-first-model">
      <section class="vx-setup" aria-label="First model">
        <h2 class="vx-setup-title">A model is missing</h2>
        <p class="vx-setup-note">Agents think with a model. Any one of these will do:</p>
        <Way title="A model file">
          <p>
            Any chat model as a GGUF file (
            <a href={MODEL_LIST} target="_blank" rel="noreferrer">
              find one
            </a>
            ). One with 4 billion parameters needs about 3 GB of memory.
            {canImport ? ' Import it, or put it into this folder:' : ' Put it into this folder, then ask:'}
          </p>
          <Line text={`${modelsRootDir}/qwen4-35b-a3b`} label="Copy folder" />
          {error && <Alert color="danger" description={error} testId="app-first-model-error" />}
          {canImport && (
            <div class="vx-setup-actions">
              <Button
                {...wayButton}
                disabled={busy}
                testId="app-home-local-import-primary-btn"
                onClick={() => onMessage(AppMsg.LocalModelClickedImportGguf())}
              >
                Import model
              </Button>
            </div>
          )}
        </Way>
        <Way title="A server that already runs">
          <p>It speaks the OpenAI chat-completions API. Start the program with its address:</p>
          <Line text={`VX_QUORLIX_QWEN4_URL=http://127.0.0.1:8080 ${startCommand}`} label="Copy command" />
        </Way>
        <Way title="A provider's key, or an account">
          <p>A model elsewhere answers at once, for what it costs there.</p>
          <div class="vx-setup-actions">
            <Button {...wayButton} onClick={() => onMessage(AppMsg.RequestedOpenFireworksSettings())}>
              Add key
            </Button>
            <Button {...wayButton} onClick={() => onMessage(AppMsg.RequestedSignInFromLocalOnly())}>
              Log in
            </Button>
          </div>
        </Way>
        <Button
          color="secondary"
          variant="ghost"
          size="sm"
          disabled={busy}
          onClick={() => onMessage(AppMsg.LocalModelClickedReprobeHardware())}
        >
          Check again
        </Button>
      </section>
    </div>
  )
}

/** No way is better than the others. */
const wayButton = { color: 'secondary', variant: 'outline', size: 'sm' } as const

const Way = ({ title, children }: { title: string; children: ComponentChildren }) => (
  <div class="vx-setup-way">
    <h3>{title}</h3>
    {children}
  </div>
)

/** What is typed elsewhere. */
const Line = ({ text, label }: { text: string; label: string }) => (
  <div class="vx-setup-line">
    <code>{text}</code>
    <CopyButton copyValue={text} size="2xs" uniform ariaLabel={label} />
  </div>
)
