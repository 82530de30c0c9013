/*
 * Draws the whole chat page from the app model: the list of conversations beside the transcript,
 * with a welcome where there are no messages yet. No state is kept here; a press goes out through
 * `send` as an app message, and its effect comes back as a new model. The auth state 'signed_out'
 * puts a notice in the composer's place, while in the others the field stays and the composer
 * decides whether sending is possible.
 */
import { type Here, memo, Port } from '#platform/page/index.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { conversationDisplayTitle } from '../../app/model/conversations.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { FollowThreadEnd } from '../../session/follow-thread.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { PlainComposer } from './plain-composer.tsx'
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
      {model.authState === 'signed_out' ? (
        <SignedOut send={send} />
      ) : (
        <div class="plain-field">
          {model.attachmentError && (
            <p role="alert" data-testid="app-attachment-error">
              {model.attachmentError}
            </p>
          )}
          <PlainComposer model={model} send={send} />
        </div>
      )}
    </main>
  </div>
)

/**
 * The entry whose id equals `shownId` is marked as the current page. A shown conversation that
 * isn't in the list simply leaves no entry marked.
 */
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

/**
 * Keyed by message id, so a reply that grows keeps its element instead of being built anew.
 */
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

/**
 * Stands in for the whole field, so an attachment error isn't shown either while the person is
 * signed out.
 */
const SignedOut = ({ send }: Pick<Parts, 'send'>) => (
  <div class="plain-field">
    <p>You are signed out.</p>
    <Button testId="login-use-locally" onClick={() => send(AppMsg.LoginClickedUseLocally())}>
      Work on this machine
    </Button>
  </div>
)
