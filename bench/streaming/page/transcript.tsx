/*
 * Shows a chat transcript whose last message grows while it streams. The messages from the props
 * become the model, each Delta puts a longer copy in place of the last one, and the view draws the
 * rows from it as Markdown blocks. A port keeps the scroll position at the end, and the composer
 * shows the newest prompt as its placeholder.
 */
import {
  completeMarkdown,
  component,
  derive,
  drawMarkdown,
  markdownViews,
  memo,
  Port,
  parseMarkdown,
  perItem,
  port,
  set,
  tagged,
} from '#platform/page/index.ts'

export interface Message {
  readonly id: number
  readonly role: 'user' | 'assistant'
  readonly text: string
}

export interface TranscriptShape {
  props: { messages: ReadonlyArray<Message> }
  model: { messages: ReadonlyArray<Message>; copied: number | null }
  messages: { Delta: { text: string }; ClickedCopy: { id: number } }
  events: {}
}
export const Msg = tagged<TranscriptShape['messages']>()

/**
 * Scrolls once at the start and again on a change. The last message isn't read here, but each
 * Delta makes it a new object, which marks the change.
 */
const FollowEnd = port('bench/FollowEnd', (element, _: { last: Message | undefined }) => {
  const toEnd = () => {
    element.scrollTop = element.scrollHeight
  }
  toEnd()
  return { change: toEnd }
})

const promptOf = perItem((message: Message) => message.text)
const promptHistory = derive((messages: ReadonlyArray<Message>) =>
  messages.filter(({ role }) => role === 'user').map(promptOf),
)

const views = markdownViews()
const Block = memo(({ text }: { text: string }) => {
  const document = parseMarkdown(completeMarkdown(text))
  return document ? drawMarkdown(document, views) : <p>{text}</p>
})

/**
 * An index will do as the key, since text is only added at the end: 'One\n\nTwo' with ' more'
 * added leaves block 0 as it was.
 */
const MessageRow = memo(({ message, copied, onCopy }: { message: Message; copied: boolean; onCopy: () => void }) => (
  <article class="message">
    {message.text.split('\n\n').map((text, index) => (
      <Block key={index} text={text} />
    ))}
    {message.role === 'assistant' && (
      <button type="button" onClick={onCopy}>
        {copied ? 'Copied' : 'Copy'}
      </button>
    )}
  </article>
))

const Composer = memo(({ history }: { history: ReadonlyArray<string> }) => (
  <textarea placeholder={history.at(-1)} aria-label="Prompt" />
))

export const Transcript = component<TranscriptShape>('Transcript', {
  init: ({ messages }) => ({ messages, copied: null }),
  update: {
    Delta: (model, { text }) => {
      const last = model.messages.at(-1)
      // Without a message there is nothing to add to, and the delta is dropped.
      if (!last) return model
      // The other messages remain the same objects; 'Hel' and 'lo' become 'Hello' in a new one.
      return set(model, { messages: model.messages.with(-1, { ...last, text: last.text + text }) })
    },
    ClickedCopy: (model, { id }) => set(model, { copied: id }),
  },
  view: ({ model, send }) => (
    <>
      <Port of={FollowEnd} args={{ last: model.messages.at(-1) }}>
        <main class="transcript">
          {model.messages.map((message) => (
            <MessageRow
              key={message.id}
              message={message}
              copied={message.id === model.copied}
              onCopy={() => send(Msg.ClickedCopy({ id: message.id }))}
            />
          ))}
        </main>
      </Port>
      <Composer history={promptHistory(model.messages)} />
    </>
  ),
})
