/*
 * Shows the ways to get a model: a file on this computer, a key or an account, or a server that
 * already runs. The card holds no state; the snapshot decides which local steps appear, and each
 * button but the model link and the copy buttons sends an app message through onMessage. Progress
 * and failure come back as busy and error.
 */
import type { ComponentChildren } from 'preact'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { LinkButton } from '../../ui/primitives/link-button.tsx'
import { canFetchModels } from './local-model-setup.ts'
import './local-model.css'

export interface FirstModelCardProps {
  /**
   * Supplies the models folder, the start command and what decides whether an import can be
   * offered.
   */
  readonly snapshot: LocalModelSnapshot
  /**
   * Disables import and the new check. Adding a key and logging in stay possible meanwhile, as
   * they don't depend on the local attempt.
   */
  readonly busy: boolean
  /** Why the last attempt has failed. */
  readonly error?: string | null
  /**
   * The only way out of the card; what a message leads to is decided by whoever passes this in.
   */
  readonly onMessage: (message: AppMsg) => void
}

/** Small chat models in the right format, those that most people use first. */
const MODEL_LIST =
  'https://huggingface.co/models?library=gguf&pipeline_tag=text-generation&num_parameters=min:3B,max:6B&sort=downloads'

/** All ways to a first answer, where the program has no model to offer that would run here. */
export const FirstModelCard = ({ snapshot, busy, error, onMessage }: FirstModelCardProps) => {
  // startCommand is shown with the server's address set in front of it as an environment variable,
  // which holds for that one start only.
  const { modelsRootDir, qwen4, startCommand } = snapshot
  // Only an explicit false for binaryAvailable rules the import out; if qwen4 or the field is
  // missing, canFetchModels decides alone. When true, the text ends in "import it." and the Import
  // button appears. When false, the button goes and the folder to put the file into is shown with
  // a copy button instead, so the reader always has one of the two ways to finish.
  const canImport = canFetchModels(snapshot) && qwen4?.binaryAvailable !== false
  return (
    <div class="vx-setup-stage" data-testid="app-first-model">
      <section class="vx-setup" aria-label="First model">
        <h2 class="vx-setup-title">Choose a model</h2>
        <p class="vx-setup-note">Agents think with one. Any of these ways will do.</p>
        <Way title="On this computer, for free">
          <p>
            No graphics card is needed. Download a GGUF file at most half as large as this computer's memory, then{' '}
            {canImport ? 'import it.' : 'put it into this folder:'}
          </p>
          {!canImport && <Line text={`${modelsRootDir}/qwen4-35b-a3b`} label="Copy folder" />}
          <div class="vx-setup-actions">
            <LinkButton href={MODEL_LIST} size="sm" testId="app-first-model-find">
              Find a model
            </LinkButton>
            {canImport && (
              <Button
                {...otherButton}
                disabled={busy}
                testId="app-home-local-import-primary-btn"
                onClick={() => onMessage(AppMsg.LocalModelClickedImportGguf())}
              >
                Import model
              </Button>
            )}
          </div>
          {error && <Alert color="danger" description={error} testId="app-first-model-error" />}
        </Way>
        <Way title="With a Fireworks key, or an account">
          <p>It answers at once, for what it costs there.</p>
          <div class="vx-setup-actions">
            <Button {...otherButton} onClick={() => onMessage(AppMsg.RequestedOpenFireworksSettings())}>
              Add key
            </Button>
            <Button {...otherButton} onClick={() => onMessage(AppMsg.RequestedSignInFromLocalOnly())}>
              Log in
            </Button>
          </div>
        </Way>
        <Way title="A server that already runs">
          <p>It speaks the OpenAI chat-completions API. Quit the program, then start it with the server's address:</p>
          <Line text={`VX_QUORLIX_QWEN4_URL=http://127.0.0.1:8080 ${startCommand}`} label="Copy command" />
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

/** Only the first step on this computer stands out. */
const otherButton = { color: 'secondary', variant: 'outline', size: 'sm' } as const

/**
 * Gives each way the same heading and frame; the order on the page is the order in which the card
 * lists them.
 */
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
