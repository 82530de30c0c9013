/*
 * Lists the follow-ups that wait, with buttons to send, edit or remove each. Its own state is only
 * whether the list is expanded; the turns and the one being edited come from the parent. A click
 * becomes a message, the update turns it into an event for the parent, and the list changes once
 * the parent passes other items. The summary of a turn serves both as the text of its row and in
 * the label of its send button.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import type { QueuedTurn } from '#shared/contracts/composer-payload.ts'
import { countOf } from '../../base/format.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'

interface QueuedRunsBarShape {
  props: {
    items: readonly QueuedTurn[]
    /** The one that is edited in the composer. */
    editingId?: string
    /** A turn runs. */
    running?: boolean
  }
  model: { expanded: boolean }
  /**
   * These stay within the bar: the view sends them and update answers them.
   */
  messages: {
    ToggledExpanded: {}
    ClickedSendNow: { id: string }
    ClickedEdit: { id: string }
    ClickedCancelEdit: {}
    ClickedRemove: { id: string }
  }
  /**
   * These leave the bar. The parent listens with props such as onRequestedEdit and gets the id,
   * not the turn, so it has to look the turn up itself.
   */
  events: {
    RequestedSendNow: { id: string }
    RequestedEdit: { id: string }
    RequestedCancelEdit: {}
    RequestedRemove: { id: string }
  }
}
const Msg = tagged<QueuedRunsBarShape['messages']>()
const Event = tagged<QueuedRunsBarShape['events']>()

/**
 * Up to this many there is no button to expand, as nothing is hidden.
 */
const SHOWN_WHILE_COLLAPSED = 3

/** The prompts that wait for the running turn to end. */
export const QueuedRunsBar = component<QueuedRunsBarShape>('QueuedRunsBar', {
  init: () => ({ expanded: false }),
  update: {
    ToggledExpanded: (model) => set(model, { expanded: !model.expanded }),
    // The model goes back unchanged beside the event. The row stays until the parent drops the
    // turn, so a request that is not carried out loses nothing here.
    ClickedSendNow: (model, { id }) => [model, Event.RequestedSendNow({ id })],
    ClickedEdit: (model, { id }) => [model, Event.RequestedEdit({ id })],
    ClickedCancelEdit: (model) => [model, Event.RequestedCancelEdit()],
    ClickedRemove: (model, { id }) => [model, Event.RequestedRemove({ id })],
  },
  view: ({ model: { expanded }, props: { items, editingId, running = false }, send }) => {
    // The slice starts at the front, so index + 1 is the place in the whole queue, collapsed or
    // not. With five turns three are shown, and the button reads "Show all 5 (+2)".
    const shown = expanded ? items : items.slice(0, SHOWN_WHILE_COLLAPSED)
    return (
      <section class="vx-queue" aria-label="Queued follow-up messages" data-testid="queued-runs-bar">
        <ol>
          {shown.map((item, index) => {
            // The edited turn offers only Cancel, so it can't be sent or removed from its row
            // while its text is in the composer. Without an editingId no row matches.
            const isEdited = item.id === editingId
            return (
              <li
                key={item.id}
                data-testid="queued-run-item"
                data-queued-id={item.id}
                data-editing={isEdited ? 'true' : undefined}
              >
                <Summary item={item} place={index + 1} />
                {isEdited ? (
                  <>
                    <span data-testid="queued-editing-status">Editing in the composer</span>
                    <Button
                      {...quiet}
                      testId="queued-cancel-edit-btn"
                      attrs={{ 'aria-label': 'Cancel editing queued message' }}
                      onClick={() => send(Msg.ClickedCancelEdit())}
                    >
                      Cancel
                    </Button>
                  </>
                ) : (
                  <>
                    <Button
                      {...quiet}
                      variant="soft"
                      testId="queued-send-now-btn"
                      attrs={{
                        'aria-label': `${running ? 'Send now as steer' : 'Send now'}: ${queuedTurnSummary(item)}`,
                        title: running ? 'Interrupt / steer now' : 'Send now',
                      }}
                      onClick={() => send(Msg.ClickedSendNow({ id: item.id }))}
                    >
                      <Icon name="corner-down-left" />
                      Send now
                    </Button>
                    <Button
                      {...quiet}
                      testId="queued-edit-btn"
                      attrs={{
                        'aria-label': `Edit queued message ${index + 1}`,
                        title: 'Edit in composer (Alt+Up for latest)',
                      }}
                      onClick={() => send(Msg.ClickedEdit({ id: item.id }))}
                    >
                      <Icon name="square-pen" />
                      Edit
                    </Button>
                    <Button
                      {...quiet}
                      uniform
                      testId="queued-remove-btn"
                      attrs={{ 'aria-label': `Remove queued message ${index + 1}`, title: 'Remove from queue' }}
                      onClick={() => send(Msg.ClickedRemove({ id: item.id }))}
                    >
                      <Icon name="x" />
                    </Button>
                  </>
                )}
              </li>
            )
          })}
        </ol>
        {items.length > SHOWN_WHILE_COLLAPSED && (
          <Button {...quiet} testId="queued-toggle-expand-btn" onClick={() => send(Msg.ToggledExpanded())}>
            {expanded ? 'Show fewer' : `Show all ${items.length} (+${items.length - shown.length})`}
          </Button>
        )}
      </section>
    )
  },
})

/**
 * Spread first on each button, so that what follows can replace it, as variant "soft" does for
 * sending.
 */
const quiet = { color: 'secondary', variant: 'ghost', size: '2xs' } as const

/**
 * The place counts from 1, like the numbers in the labels of the edit and remove buttons.
 */
const Summary = ({ item, place }: { item: QueuedTurn; place: number }) => {
  // Adds up the kinds: two images and one context chip give "+3 attached". At zero the note is
  // left out.
  const attached = countsOf(item).reduce((sum, [count]) => sum + count, 0)
  return (
    <span class="vx-queue-summary">
      <b>#{place}</b> <span>{queuedTurnSummary(item)}</span>
      {attached > 0 && <small>+{attached} attached</small>}
    </span>
  )
}

/** One line that says what a follow-up is. */
export function queuedTurnSummary(item: QueuedTurn): string {
  // Text of nothing but spaces counts as none. Otherwise the words win and the attachments are not
  // mentioned; the row shows their number separately.
  const text = item.text.trim()
  if (text) return text
  // Kinds with a count of zero are dropped. Two images, no file and one chip become "(2 images, 1
  // context chip)".
  const parts = countsOf(item)
    .filter(([count]) => count > 0)
    .map(([count, what]) => countOf(count, what))
  // Never an empty string, so the row and the label of its button have something to say.
  return parts.length > 0 ? `(${parts.join(', ')})` : '(empty follow-up)'
}

/**
 * A missing list counts as empty. The order here is the order in the summary, and "as const" keeps
 * each entry a pair of number and word for the callers that take it apart.
 */
const countsOf = ({ attachments = [], fileAttachments = [], contextChips = [] }: QueuedTurn) =>
  [
    [attachments.length, 'image'],
    [fileAttachments.length, 'file'],
    [contextChips.length, 'context chip'],
  ] as const
