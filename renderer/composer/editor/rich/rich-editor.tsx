import { type Attached, component, Port, port, set, type Tagged, tagged } from '#platform/page/index.ts'
import type { EditorPortEvent, EditorProps } from '../handle.ts'
import { ComposerTextarea } from '../plain/composer-textarea.tsx'

export type RichEditorPortArgs = Omit<EditorProps, 'onEvent'>

interface RichEditorShape {
  props: EditorProps
  model: { isOpen: boolean }
  messages: RichEditorMessages
  events: {}
}
interface RichEditorMessages {
  /** The text, the caret and the focus are now in the rich editor. */
  Opened: {}
}
const Msg = tagged<RichEditorMessages>()

/** The prompt with lists, code and chips in it. Until this editor has loaded, one writes in the plain one. */
export const RichEditor = component<RichEditorShape>('RichEditor', {
  init: () => ({ isOpen: false }),
  update: { Opened: (model) => set(model, { isOpen: true }) },
  view: ({ model, props, send }) => {
    const { onEvent, ...args } = props
    return (
      <>
        {!model.isOpen && <ComposerTextarea {...props} />}
        <Port of={RichEditorPort} args={args} on={(event) => (event._tag === 'Opened' ? send(event) : onEvent(event))}>
          <div class="vx-rich-editor-host" />
        </Port>
      </>
    )
  },
})

/** The page may have much to do after the start. */
const LONGEST_WAIT_MS = 1000

/** Takes over from the plain field once the editor's code is there, which isn't needed to show the page. */
const RichEditorPort = port<EditorPortEvent | Tagged<RichEditorMessages>, RichEditorPortArgs>(
  'vx-composer/RichEditor',
  (host, first, emit) => {
    const field = host.previousElementSibling as HTMLTextAreaElement
    const gone = new AbortController()
    let args = first
    let editor: Attached<RichEditorPortArgs> | undefined
    let composition: Promise<unknown> | undefined
    const awaitEnd = () => {
      composition = new Promise((resolve) => field.addEventListener('compositionend', resolve, { once: true }))
    }
    field.addEventListener('compositionstart', awaitEnd, { signal: gone.signal })

    const open = async () => {
      const { openRichEditor } = await load()
      // An input method would lose what it is writing.
      await composition
      if (gone.signal.aborted) return
      editor = openRichEditor(host, field, args, emit)
      emit(Msg.Opened())
    }
    open()
    return {
      change(next, before) {
        args = next
        editor?.change?.(next, before)
      },
      detach() {
        gone.abort()
        editor?.detach?.()
      },
    }
  },
)

let loading: Promise<typeof import('./open-rich-editor.ts')> | undefined

/** Once the page rests. The next composer has it before that is painted. */
const load = () => {
  loading ??= new Promise((resolve) => requestIdleCallback(resolve, { timeout: LONGEST_WAIT_MS })).then(
    () => import('./open-rich-editor.ts'),
  )
  return loading
}
