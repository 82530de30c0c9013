/*
 * Draws one message of the transcript: a prompt as plain text, a reply as its steps, its markdown
 * and how it ended. An error takes precedence over the note that the turn was stopped, and the
 * working row shows while a reply streams without text.
 */
import { completeMarkdown, drawMarkdown, markdownViews, memo, parseMarkdown } from '#platform/page/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { AppMessage } from '../../app/model/transcript.ts'

export const PlainMessage = memo(({ message }: { message: AppMessage }) =>
  message.role === 'user' ? (
    <p class="plain-prompt" data-testid="app-user-msg">
      {message.text}
    </p>
  ) : (
    <article data-testid="app-assistant-msg" aria-busy={message.streaming}>
      {message.activity.map((item) => (
        <p key={item.id} class="plain-step">
          {stepText(item)}
        </p>
      ))}
      {message.text && (
        <div class="vx-markdown" data-testid="app-reply">
          {drawReply(message)}
        </div>
      )}
      {message.errorText && (
        <p role="alert" data-testid="app-error">
          {message.errorText}
        </p>
      )}
      {message.stopped && !message.errorText && (
        <p class="plain-step" data-testid="app-turn-stopped">
          Stopped
        </p>
      )}
      {message.streaming && !message.text && (
        <p class="plain-step" data-testid="working-row">
          {[message.statusPhase ?? 'Working', message.statusDetail].filter(Boolean).join(' · ')}
        </p>
      )}
    </article>
  ),
)

const views = markdownViews()

/** What can't be read as markdown is shown as it is. */
function drawReply({ text, streaming }: AppMessage) {
  // Half-written markdown is completed before parsing while the reply streams; a finished text is
  // parsed as it stands.
  const document = parseMarkdown(streaming ? completeMarkdown(text) : text)
  return document ? drawMarkdown(document, views) : <p>{text}</p>
}

/**
 * Kinds missing from the table give an empty text. A running command `ls` reads `ls …`.
 */
function stepText({ kind, command, description, path, running, text }: ActivityItem): string {
  const told = { thought: text, said: text, command, view: path, subagent: description }[kind] ?? ''
  return running ? `${told} …` : told
}
