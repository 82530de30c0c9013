/*
 * Lays out the main area: the thread or what stands in its place, and below it the requests, the
 * composer and the waiting prompts. The first that applies is drawn: the thread, the loading ring,
 * the model setup card, a blank, the invitation. Two ports defined here act on the drawn elements.
 * One scrolls to a setup card that stands below a thread, the other moves the focus to the editor
 * after a change of layout or when somebody starts to type with no field focused.
 */
import { isModalOpen, Port, port } from '#platform/page/index.ts'
import { typedKey } from '#shared/text/typed-key.ts'
import { isOpeningFirst } from '../../app/model/conversations.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { canPutBack } from '../../app/model/transcript.ts'
import { workingDirLabel } from '../../composer/pickers/working-dir-label.ts'
import { FollowThreadEnd } from '../../session/follow-thread.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import { isModelUnknown, lacksAnyModel, needsLocalModel } from '../cards/local-model-setup.ts'
import { LocalModelSetupCard } from '../cards/local-model-setup-card.tsx'
import { failureOf } from '../transcript/message-error.tsx'
import { Transcript } from '../transcript/transcript.tsx'
import { WaitingQueue } from '../waiting-queue/waiting-queue.tsx'
import type { AppPartProps } from './app-part.ts'
import { ComposerDock } from './composer-dock.tsx'
import { leadToField } from './lead-to-field.ts'
import { stopRepeatedKeys } from './repeated-keys.ts'
import { Requests } from './requests.tsx'
import { TurnPages } from './turn-pages.ts'

export interface ChatCenterProps extends AppPartProps {
  /** Another place is shown. The conversation stays, with what is being written. */
  readonly hidden: boolean
  /** What is shown beside it; empty for nothing. */
  readonly paneId: string
}

/** The shown conversation, and where the person goes on with it. */
export const ChatCenter = ({ model, desktop, hidden, paneId, onMessage }: ChatCenterProps) => {
  // What can be put back counts like a message, so an empty list alone doesn't bring up the
  // invitation.
  const hasMessages = model.messages.length > 0 || canPutBack(model)
  const isOpening = isOpeningFirst(model)
  const isNew = !hasMessages && !model.loadingConversationId && !isOpening
  // The setup card is considered only for a new chat or when the last message carries a failure.
  // Below a conversation that works it would be in the way.
  const wantsModel = isNew || failureOf(model.messages.at(-1)) !== ''
  // The last operand also gives the card its snapshot, so no card is drawn before there is one.
  // When a condition fails, this holds that falsy value instead of a card, which is why the dock
  // is given Boolean(setup).
  const setup = desktop && wantsModel && (needsLocalModel(model) || lacksAnyModel(model)) && model.localModel && (
    <LocalModelSetupCard model={model} snapshot={model.localModel} onMessage={onMessage} />
  )
  const { focusMode, sidebarOpen } = model
  return (
    <Port of={CatchFocus} args={{ focusMode, hidden, paneId, sidebarOpen }}>
      <main class="vx-app-shell" data-has-messages={hasMessages ? 'true' : 'false'} hidden={hidden}>
        {hasMessages ? (
          <Port of={FollowThreadEnd}>
            <Port of={TurnPages}>
              <div class="vx-app-thread" data-testid="app-thread">
                <div class="vx-transcript">
                  <Transcript model={model} desktop={desktop} send={onMessage} />
                  {setup && (
                    <Port of={BeginHere}>
                      <div class="vx-setup-below">{setup}</div>
                    </Port>
                  )}
                </div>
              </div>
            </Port>
          </Port>
        ) : model.loadingConversationId ? (
          <div class="vx-app-empty" data-testid="app-conv-loading">
            <LoadingRing size={14} label="Loading chat" />
          </div>
        ) : setup ? (
          setup
        ) : isOpening || (desktop && isModelUnknown(model)) ? (
          <div class="vx-app-empty" />
        ) : (
          <Invitation cwd={model.cwd} onChoose={desktop ? () => onMessage(AppMsg.RequestedPickCwd()) : undefined} />
        )}
        <div key={`composer-${model.accountGen}`} class="vx-app-composer-wrap">
          <div class="vx-app-composer-col">
            <Requests model={model} onMessage={onMessage} />
            <ComposerDock model={model} desktop={desktop} setupShown={Boolean(setup)} send={onMessage} />
            <WaitingQueue model={model} />
          </div>
        </div>
      </main>
    </Port>
  )
}

/** What an empty chat says. The home folder is no project: there one may want to choose another first. */
const Invitation = ({ cwd, onChoose }: { cwd: string; onChoose?: () => void }) => {
  // An empty cwd stays '' and then counts as no project, like '~'. A label such as 'reports' gives
  // "What should we do in reports?"; the other two give the bare question, with the button if
  // onChoose was passed.
  const folder = cwd && workingDirLabel(cwd)
  const isProject = folder !== '' && folder !== '~'
  return (
    <div class="vx-app-empty">
      <p data-testid="app-empty">What should we do{isProject && ` in ${folder}`}?</p>
      {!isProject && onChoose && (
        <Button color="secondary" variant="outline" size="sm" testId="app-empty-choose-folder" onClick={onChoose}>
          Choose folder
        </Button>
      )}
    </div>
  )
}

/**
 * CatchFocus reads none of these values. They are its args because a change in them can hide or
 * remove the element that had the focus, which is when it has to look again.
 */
interface Layout {
  readonly focusMode: boolean
  readonly hidden: boolean
  readonly paneId: string
  readonly sidebarOpen: boolean
}

/** The thread follows its end. In a small window one would see only the last of all ways to a model. */
const BeginHere = port('chat/BeginHere', (card) => {
  const begin = () => card.scrollIntoView({ block: 'start' })
  // Once the thread has grown by it.
  let frame = requestAnimationFrame(() => {
    // The same variable takes the second request, so detach cancels whichever of the two frames is
    // still pending.
    frame = requestAnimationFrame(begin)
  })
  return { detach: () => cancelAnimationFrame(frame) }
})

/** When what had the focus is out of sight or gone, the person goes on typing here. */
const CatchFocus = port<never, Layout>('chat/CatchFocus', (main) => {
  const focusEditor = () => main.querySelector<HTMLElement>('[data-vx-editor]')?.focus()
  const catchTyping = (event: KeyboardEvent) => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey } = event
    // Pasting counts as typing, also with Ctrl or Cmd held: the focus moves on keydown, before the
    // browser pastes, so the text lands in the editor.
    const isPaste = typedKey(event).toLowerCase() === 'v'
    // Named keys such as Enter or Tab are longer than one character and drop out. The space is
    // left out because it presses a focused button or scrolls the page. Ctrl+C drops out too, so
    // copying a marked text doesn't move the focus.
    const isText = key.length === 1 && key !== ' ' && !altKey && (isPaste || (!ctrlKey && !metaKey))
    // Letters mean nothing to a plain button, which keeps the focus after a click.
    const isFree = document.activeElement?.matches('body, button:not([role]), a')
    // The character itself needs no handling: once the editor has the focus during keydown, the
    // browser types it there. A key that was already handled, or an open modal, leaves the focus
    // where it is.
    if (isText && !defaultPrevented && isFree && !isModalOpen()) focusEditor()
  }
  window.addEventListener('keydown', catchTyping)
  const letRepeatedKeysPass = stopRepeatedKeys()
  const stopLeading = leadToField(main, focusEditor)
  return {
    change() {
      const { activeElement, body } = document
      // Removing the focused element leaves the body as the active one, while a hidden element can
      // still be named as active for a moment. Both cases are caught; a field that is still
      // visible keeps the focus.
      if (!activeElement || activeElement === body || !activeElement.checkVisibility()) focusEditor()
    },
    // The key listener hangs on the window and would outlive this element, so it has to be taken
    // off together with the two helpers.
    detach() {
      letRepeatedKeysPass()
      stopLeading()
      window.removeEventListener('keydown', catchTyping)
    },
  }
})
