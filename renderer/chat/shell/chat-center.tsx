import { isModalOpen, Port, port } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { isOpeningFirst } from '../../app/model/conversations.ts'
import { workingDirLabel } from '../../composer/pickers/working-dir-label.ts'
import { FollowThreadEnd } from '../../session/follow-thread.ts'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import { FirstModelCard } from '../cards/first-model-card.tsx'
import { isModelUnknown, lacksAnyModel, needsLocalModel } from '../cards/local-model-setup.ts'
import { LocalModelSetupCard } from '../cards/local-model-setup-card.tsx'
import { Transcript } from '../transcript/transcript.tsx'
import { WaitingQueue } from '../waiting-queue/waiting-queue.tsx'
import type { AppPartProps } from './app-part.ts'
import { ComposerDock } from './composer-dock.tsx'
import { Requests } from './requests.tsx'

export interface ChatCenterProps extends AppPartProps {
  /** Another place is shown. The conversation stays, with what is being written. */
  readonly hidden: boolean
}

/** The shown conversation, and where the person goes on with it. */
export const ChatCenter = ({ model, desktop, hidden, onMessage }: ChatCenterProps) => {
  const hasMessages = model.messages.length > 0
  const isOpening = isOpeningFirst(model)
  const isNew = !hasMessages && !model.loadingConversationId && !isOpening
  const needsSetup = desktop && isNew && needsLocalModel(model)
  const needsAnyModel = desktop && isNew && lacksAnyModel(model)
  const { focusMode, sidebarOpen } = model
  return (
    <Port of={CatchFocus} args={{ focusMode, hidden, sidebarOpen }}>
      <main class="vx-app-shell" data-has-messages={hasMessages ? 'true' : 'false'} hidden={hidden}>
        {hasMessages ? (
          <Port of={FollowThreadEnd}>
            <div class="vx-app-thread" data-testid="app-thread">
              <div class="vx-transcript">
                <Transcript model={model} send={onMessage} />
              </div>
            </div>
          </Port>
        ) : model.loadingConversationId ? (
          <div class="vx-app-empty" data-testid="app-conv-loading">
            <LoadingRing size={14} label="Loading chat" />
          </div>
        ) : needsSetup && model.localModel ? (
          <LocalModelSetupCard model={model} snapshot={model.localModel} onMessage={onMessage} />
        ) : needsAnyModel && model.localModel ? (
          <FirstModelCard snapshot={model.localModel} busy={model.localModelActionBusy} onMessage={onMessage} />
        ) : isOpening || (desktop && isModelUnknown(model)) ? (
          <div class="vx-app-empty" />
        ) : (
          <p class="vx-app-empty" data-testid="app-empty">
            {invitation(model)}
          </p>
        )}
        <div class="vx-app-composer-wrap">
          <div class="vx-app-composer-col">
            <Requests model={model} onMessage={onMessage} />
            <ComposerDock model={model} desktop={desktop} setupShown={needsSetup || needsAnyModel} send={onMessage} />
            <WaitingQueue model={model} />
          </div>
        </div>
      </main>
    </Port>
  )
}

/** What an empty chat says. */
function invitation({ cwd }: AppModel): string {
  if (!cwd) return 'What shall be done?'
  const folder = workingDirLabel(cwd)
  return `What shall be done in ${folder === '~' ? 'your home folder' : folder}?`
}

interface Layout {
  readonly focusMode: boolean
  readonly hidden: boolean
  readonly sidebarOpen: boolean
}

/** When what had the focus is out of sight or gone, the person goes on typing here. */
const CatchFocus = port<never, Layout>('chat/CatchFocus', (main) => {
  const focusEditor = () => main.querySelector<HTMLElement>('[data-vx-editor]')?.focus()
  const catchTyping = ({ altKey, ctrlKey, defaultPrevented, key, metaKey }: KeyboardEvent) => {
    const isText = key.length === 1 && key !== ' ' && !altKey && !ctrlKey && !metaKey
    // Letters mean nothing to a plain button, which keeps the focus after a click.
    const isFree = document.activeElement?.matches('body, button:not([role]), a')
    if (isText && !defaultPrevented && isFree && !isModalOpen()) focusEditor()
  }
  window.addEventListener('keydown', catchTyping)
  return {
    change() {
      const { activeElement, body } = document
      if (!activeElement || activeElement === body || !activeElement.checkVisibility()) focusEditor()
    },
    detach: () => window.removeEventListener('keydown', catchTyping),
  }
})
