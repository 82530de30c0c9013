import { isModalOpen, Port, port } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { AppMsg } from '../../app/model/messages.ts'
import { FollowThreadEnd } from '../../session/follow-thread.ts'
import { LogoMark } from '../../ui/icons/logo-mark.tsx'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import { needsLocalModel } from '../cards/local-model-setup.ts'
import { LocalModelSetupCard } from '../cards/local-model-setup-card.tsx'
import { Transcript } from '../transcript/transcript.tsx'
import { ComposerDock } from './composer-dock.tsx'
import { Requests } from './requests.tsx'

export interface ChatCenterProps {
  readonly model: AppModel
  readonly desktop: boolean
  readonly send: (message: AppMsg) => void
}

/** The shown conversation, and where the person goes on with it. */
export const ChatCenter = ({ model, desktop, send }: ChatCenterProps) => {
  const hasMessages = model.messages.length > 0
  const needsSetup = desktop && !hasMessages && !model.loadingConversationId && needsLocalModel(model)
  const { focusMode, settingsOpen, sidebarOpen } = model
  return (
    <Port of={CatchFocus} args={{ focusMode, settingsOpen, sidebarOpen }}>
      <main class="vx-app-shell" data-has-messages={hasMessages ? 'true' : 'false'} hidden={settingsOpen}>
        {hasMessages ? (
          <Port of={FollowThreadEnd}>
            <div class="vx-app-thread" data-testid="app-thread">
              <div class="vx-transcript">
                <Transcript model={model} send={send} />
              </div>
            </div>
          </Port>
        ) : model.loadingConversationId ? (
          <div class="vx-app-empty" data-testid="app-conv-loading">
            <LoadingRing size={14} label="Loading chat" />
          </div>
        ) : needsSetup && model.localModel ? (
          <LocalModelSetupCard model={model} snapshot={model.localModel} onMessage={send} />
        ) : (
          <div class="vx-app-empty">
            <LogoMark variant="glyph" size={56} />
          </div>
        )}
        <div class="vx-app-composer-wrap">
          <div class="vx-app-composer-col">
            <Requests model={model} onMessage={send} />
            <ComposerDock model={model} desktop={desktop} setupShown={needsSetup} send={send} />
          </div>
        </div>
      </main>
    </Port>
  )
}

interface Layout {
  readonly focusMode: boolean
  readonly settingsOpen: boolean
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
