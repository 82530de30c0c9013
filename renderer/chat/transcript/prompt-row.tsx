/*
 * Draws a message of the user as one article: its attachments first, then the texts that came
 * along with the prompt, then the typed words. The message text is split anew by readPrompt at
 * each draw, so the model holds nothing but whether the fold is open. A click on the button sends
 * Toggled, which flips that flag and changes how the typed words are drawn.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { chatReference } from '#shared/text/prompt-context.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { type AttachedText, readPrompt } from '../../session/prompt-parts.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { MessageAttachmentGallery } from './attachment-gallery.tsx'

/** A longer prompt, most often a pasted log, is folded. */
const MOST_LINES = 16
/**
 * Catches what the line count misses: a single line of 1601 characters is folded, while 16 lines
 * of 50 are not.
 */
const MOST_CHARS = 1600

interface PromptRowShape {
  props: { message: AppMessage }
  model: { expanded: boolean }
  messages: { Toggled: {} }
  events: {}
}
const Msg = tagged<PromptRowShape['messages']>()

/** What the person has asked. */
export const PromptRow = component<PromptRowShape>('PromptRow', {
  init: () => ({ expanded: false }),
  update: { Toggled: (model) => set(model, { expanded: !model.expanded }) },
  view: ({ model: { expanded }, props: { message }, send }) => {
    const { id, attachments = [], text } = message
    const { typed, attached } = readPrompt(text, attachments.length)
    // Either limit is enough, and both may be reached without folding: 16 lines stay whole, 17 do
    // not. Attached texts don't count here.
    const isLong = typed.length > MOST_CHARS || typed.split('\n').length > MOST_LINES
    return (
      <article class="vx-message" aria-label="You" data-role="user" data-message-id={id} data-testid="app-user-msg">
        {attachments.length > 0 && <MessageAttachmentGallery attachments={attachments} />}
        {attached.length > 0 && (
          <div class="vx-attached-list">
            {attached.map((entry, index) => (
              <Attached key={index} {...entry} />
            ))}
          </div>
        )}
        {typed && (
          <div class="vx-prompt" data-folded={isLong && !expanded ? 'true' : undefined}>
            <div class="vx-prompt-text">{typed}</div>
            {isLong && (
              <button type="button" class="vx-prompt-fold" aria-expanded={expanded} onClick={() => send(Msg.Toggled())}>
                {expanded ? 'Show less' : 'Show more'}
              </button>
            )}
          </div>
        )}
      </article>
    )
  },
})

/**
 * Without text there is nothing to unfold, so such an entry is a plain line with its name, as is a
 * reference to a chat.
 */
const Attached = (entry: AttachedText) =>
  entry.text && !isChat(entry) ? (
    <details class="vx-attached">
      <summary>
        <Icon name="file-text" size={14} />
        <span>{entry.name}</span>
      </summary>
      <pre>{entry.text}</pre>
    </details>
  ) : (
    <div class="vx-attached">
      <Icon name="file-text" size={14} />
      <span>{entry.name}</span>
    </div>
  )

/** What stands below the title of one is for the agent. */
const isChat = ({ kind, name, text }: AttachedText) =>
  kind === 'reference' && `[Context: ${name}]\n${text}`.startsWith(chatReference(name))
