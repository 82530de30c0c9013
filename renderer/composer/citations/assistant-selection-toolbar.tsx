/*
 * Follows the document's selection and, while it lies within one reply, shows a button above it
 * that sends the passage to the composer. The port reads the selection at most once per frame and
 * emits it or null; each emission becomes the model's only field, from which the view is drawn. A
 * click empties that field and runs a command that clears the page's selection, then publishes the
 * passage to the citation channel.
 */
import { Effect } from 'effect'
import { command, component, Port, port, set, tagged } from '#platform/page/index.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { type AssistantSelection, maxCitationChars, readAssistantSelection } from './assistant-selection.ts'
import { type Citation, publishCitation } from './citation-channel.ts'
import './citations.css'

interface ToolbarShape {
  props: {}
  model: { selection: AssistantSelection | null }
  messages: { SelectionChanged: { selection: AssistantSelection | null }; ClickedCite: {} }
  events: {}
}
const Msg = tagged<ToolbarShape['messages']>()

/**
 * Offers to cite what is selected in a reply. It stands in the element that holds the replies; their texts have the
 * message's id as `data-assistant-citation-source`.
 */
export const AssistantSelectionToolbar = component<ToolbarShape>('AssistantSelectionToolbar', {
  init: () => ({ selection: null }),
  update: {
    SelectionChanged: (model, { selection }) => set(model, { selection }),
    // The command gets the selection from the model as it was before the click, so nulling the new
    // model loses nothing. With no selection the same model comes back and no command runs.
    ClickedCite: (model) => (model.selection ? [set(model, { selection: null }), Cite(model.selection)] : model),
  },
  view: ({ model: { selection }, send }) => (
    <Port of={WatchAssistantSelection} on={(selection) => send(Msg.SelectionChanged({ selection }))}>
      <div data-testid="assistant-selection-toolbar-anchor">
        {selection && (
          <div
            class="vx-citation-toolbar"
            role="toolbar"
            aria-label="Assistant text selection actions"
            data-testid="assistant-selection-toolbar"
            style={{ top: `${selection.top}px`, left: `${selection.left}px` }}
          >
            <CiteButton isTooLong={selection.text.length > maxCitationChars} onClick={() => send(Msg.ClickedCite())} />
          </div>
        )}
      </div>
    </Port>
  ),
})

/**
 * The limit applies to the trimmed text: 2000 characters can still be cited, 2001 disable the
 * button and change its label.
 */
const CiteButton = ({ isTooLong, onClick }: { isTooLong: boolean; onClick: () => void }) => (
  <Button
    color="secondary"
    size="xs"
    testId="assistant-cite-btn"
    disabled={isTooLong}
    attrs={{
      'aria-label': isTooLong ? 'Shorten selection to cite' : undefined,
      // A press would take the selection away.
      onMouseDown: (event) => event.preventDefault(),
    }}
    onClick={onClick}
  >
    <Icon name="quote" size={14} />
    {isTooLong ? 'Shorten selection' : 'Cite in composer'}
  </Button>
)

const Cite = command('vantrel/CiteSelection', ({ messageId, text }: Citation) =>
  Effect.sync(() => {
    // Clearing fires `selectionchange`, so the port's next read gives null as well. Publishing is
    // synchronous and keeps nothing: with no listener the passage is dropped.
    getSelection()?.removeAllRanges()
    publishCitation({ messageId, text })
  }),
)

const WatchAssistantSelection = port<AssistantSelection | null>(
  'vantrel/WatchAssistantSelection',
  ({ parentElement }, _, emit) => {
    let frame = 0
    const read = () => emit(parentElement && readAssistantSelection(parentElement))
    // Dragging fires many events between two paints. Each cancels the frame that is waiting, so
    // the layout is measured once for all of them.
    const schedule = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(read)
    }
    document.addEventListener('selectionchange', schedule)
    // What opens above the selection moves it.
    const moved = new ResizeObserver(schedule)
    // The observer also reports an element that has a size soon after observing begins, so a
    // selection made before the toolbar appeared is read too.
    if (parentElement) moved.observe(parentElement)
    return {
      detach() {
        // A frame left waiting would still emit after the port is detached.
        cancelAnimationFrame(frame)
        moved.disconnect()
        document.removeEventListener('selectionchange', schedule)
      },
    }
  },
)
