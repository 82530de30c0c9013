import type { TargetedKeyboardEvent } from 'preact'
import { type Here, memo, Port } from '#platform/page/index.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { conversationDisplayTitle } from '../../app/model/conversations.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { FollowThreadEnd } from '../../session/follow-thread.ts'
import { AutoResizeTextarea } from '../../ui/headless/autosize.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { PlainMessage } from './plain-message.tsx'
import './plain-chat.css'

type Parts = Pick<Here<AppShape>, 'model' | 'send'>

/** The chat in its plainest form: conversations, the transcript, one field, send and stop. */
export const PlainChat = ({ model, send }: Parts) => (
  <div class="plain-chat">
    <Conversations
      conversations={model.conversations}
      shownId={model.conversationId}
      onSelect={(id) => send(AppMsg.SelectedConversation({ id }))}
      onNew={() => send(AppMsg.StartedNewConversation())}
    />
    <main>
      <Port of={FollowThreadEnd}>
        <div class="plain-thread" data-testid="app-thread">
          <div>{model.messages.length > 0 ? <Transcript messages={model.messages} /> : <Welcome />}</div>
        </div>
      </Port>
      {model.authState === 'signed_out' ? <SignedOut send={send} /> : <Field model={model} send={send} />}
    </main>
  </div>
)

const Conversations = memo(
  ({
    conversations,
    shownId,
    onSelect,
    onNew,
  }: {
    conversations: Parts['model']['conversations']
    shownId: string
    onSelect: (id: string) => void
    onNew: () => void
  }) => (
    <nav aria-label="Threads">
      <Button variant="soft" block testId="app-new-chat" onClick={onNew}>
        New chat
      </Button>
      {conversations.map((summary) => (
        <button
          key={summary.id}
          type="button"
          aria-current={summary.id === shownId ? 'page' : undefined}
          data-testid={`app-sidebar-conv-${summary.id}`}
          onClick={() => onSelect(summary.id)}
        >
          {conversationDisplayTitle(summary)}
        </button>
      ))}
    </nav>
  ),
)

const Transcript = memo(({ messages }: { messages: Parts['model']['messages'] }) => (
  <>
    {messages.map((message) => (
      <PlainMessage key={message.id} message={message} />
    ))}
  </>
))

const Welcome = () => (
  <div class="plain-welcome">
    <h1>Vantrel</h1>
    <p>Coding agents, at work on your own projects.</p>
  </div>
)

const SignedOut = ({ send }: Pick<Parts, 'send'>) => (
  <div class="plain-field">
    <p>You are signed out.</p>
    <Button testId="login-use-locally" onClick={() => send(AppMsg.LoginClickedUseLocally())}>
      Work on this machine
    </Button>
  </div>
)

const Field = ({ model, send }: Parts) => {
  const { attachmentError, draft, streaming, submitting } = model
  return (
    <form
      class="plain-field"
      onSubmit={(event) => {
        event.preventDefault()
        send(AppMsg.Submit())
      }}
    >
      {attachmentError && (
        <p role="alert" data-testid="app-attachment-error">
          {attachmentError}
        </p>
      )}
      <Port of={AutoResizeTextarea}>
        <textarea
          aria-label="Message"
          placeholder="Ask for something"
          data-testid="app-input"
          rows={1}
          value={draft}
          onInput={({ currentTarget }) => send(AppMsg.DraftChanged({ value: currentTarget.value }))}
          onKeyDown={submitOnEnter}
        />
      </Port>
      {streaming && (
        <Button variant="outline" testId="app-stop" onClick={() => send(AppMsg.Interrupt())}>
          Stop
        </Button>
      )}
      <Button type="submit" testId="app-submit" disabled={!draft.trim() || submitting}>
        Send
      </Button>
    </form>
  )
}

/** While a text is being composed, for example of syllables, Enter belongs to the input method. */
function submitOnEnter(event: TargetedKeyboardEvent<HTMLTextAreaElement>) {
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
  event.preventDefault()
  event.currentTarget.form?.requestSubmit()
}
