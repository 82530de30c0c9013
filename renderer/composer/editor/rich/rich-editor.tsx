import { component, Port, port, set, type Tagged, tagged } from '#platform/page/index.ts'
import type { EditorPortEvent, EditorProps } from '../handle.ts'
import { ComposerTextarea } from '../plain/composer-textarea.tsx'

export type RichEditorArgs = Omit<EditorProps, 'onEvent'>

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

/** Most of the editor's code isn't needed to show the page. */
let loading: Promise<typeof import('./open-rich-editor.ts')> | undefined

const RichEditorPort = port<EditorPortEvent | Tagged<RichEditorMessages>, RichEditorArgs>(
  'vx-composer/RichEditor',
  (host, first, emit) => {
    const field = host.previousElementSibling as HTMLTextAreaElement
    const gone = new AbortController()
    let args = first
    let editor: ReturnType<typeof import('./open-rich-editor.ts').openRichEditor> | undefined

    const open = async () => {
      loading ??= import('./open-rich-editor.ts')
      const { openRichEditor } = await loading
      await endOfComposition
      if (gone.signal.aborted) return
      editor = openRichEditor(host, field, args, emit)
      emit(Msg.Opened())
    }
  },
)
