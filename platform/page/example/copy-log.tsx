import { Effect } from 'effect'
import { command, component, tagged } from '#platform/page/index.ts'

interface CopyLogShape {
  props: { text: string }
  model: { failed: boolean }
  messages: { ClickedCopy: {}; Copied: {}; CopyFailed: {} }
  events: { Copied: {} }
}
const Msg = tagged<CopyLogShape['messages']>()
const Event = tagged<CopyLogShape['events']>()

const CopyText = command('ui/CopyText', ({ text }: { text: string }) =>
  Effect.match(
    Effect.tryPromise(() => navigator.clipboard.writeText(text)),
    {
      onSuccess: () => Msg.Copied(),
      onFailure: () => Msg.CopyFailed(),
    },
  ),
)

export const CopyLog = component<CopyLogShape>('CopyLog', {
  init: () => ({ failed: false }),
  update: {
    ClickedCopy: (model, _, { text }) => [model, CopyText({ text })],
    Copied: () => [{ failed: false }, Event.Copied()],
    CopyFailed: () => ({ failed: true }),
  },
  view: ({ model, send }) => (
    <button type="button" onClick={() => send(Msg.ClickedCopy())}>
      {model.failed ? 'Copying failed' : 'Copy log'}
    </button>
  ),
})
