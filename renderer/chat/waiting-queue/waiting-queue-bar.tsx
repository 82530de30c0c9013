/*
 * Shows the messages that wait for a session and lets the person add, move and remove them. User
 * actions and answers arrive as messages in `update`, which returns the next model, with a command
 * where the cloud is to be asked. The first load starts by itself; each change names the revision
 * last received, and its answer brings either the new queue or a conflict, after which the queue
 * is loaded again. `busy` admits one change at a time, while `loading` belongs to loads. Nothing
 * is drawn while both lanes are empty and there is no notice.
 */
import { component, once, set, tagged } from '#platform/page/index.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Badge } from '../../ui/primitives/badge.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import {
  EnqueueWaitingItem,
  LoadWaitingQueue,
  MoveWaitingItem,
  RemoveWaitingItem,
  type Session,
  type WaitingAnswer,
} from '../commands/waiting-commands.ts'
import { WaitingLane } from './waiting-lane.tsx'
import { emptyQueue, type Lane, type WaitingSnapshot } from './waiting-snapshot.ts'
import './waiting-queue.css'

interface WaitingQueueBarShape {
  props: Session & { streaming: boolean }
  model: {
    readonly queue: WaitingSnapshot
    /**
     * Set with the first load and never taken back, so that load isn't started a second time.
     */
    readonly isAsked: boolean
    readonly expanded: boolean
    readonly loading: boolean
    /** A change is under way; a second one would name an old revision. */
    readonly busy: boolean
    readonly draftLane: Lane
    readonly draftText: string
    readonly notice: { readonly text: string; readonly tone: 'info' | 'warning' | 'danger' } | null
  }
  messages: {
    Opened: {}
    ClickedRefresh: {}
    /**
     * `isAskedFor` is true for a click on refresh and for the reload after a conflict, and false
     * for the automatic first load.
     */
    Loaded: { answer: WaitingAnswer; isAskedFor: boolean }
    ToggledExpanded: {}
    SelectedDraftLane: { lane: Lane }
    ChangedDraftText: { value: string }
    SubmittedDraft: {}
    MovedItem: { itemId: string; lane: Lane; index: number }
    RemovedItem: { itemId: string }
    /** `sent` is the draft that has become a message. */
    Changed: { answer: WaitingAnswer; sent?: { draft: string; notice: string } }
  }
  events: {}
}
type Model = WaitingQueueBarShape['model']
const Msg = tagged<WaitingQueueBarShape['messages']>()

const CONFLICT = 'Queue revision conflict (409) — refreshed to latest revision.'
/**
 * The order here is the order on the page, both of the lanes and of the buttons that choose one
 * for the draft. `name` and `kind` also make up the notice after sending.
 */
const lanes = [
  { lane: 'up_now', name: 'Up now', kind: 'steer', draft: 'Queue live steer instruction...' },
  { lane: 'up_next', name: 'Up next', kind: 'follow-up', draft: 'Queue follow-up message...' },
] as const

/** What waits for a session in the cloud. It shows itself once something does. */
export const WaitingQueueBar = component<WaitingQueueBarShape>('ChatWaitingQueueBar', {
  // `streaming` only picks the lane that the draft starts with: no message here follows a later
  // change, so the person's own choice isn't overturned when a turn starts or ends.
  init: ({ streaming }) => ({
    queue: emptyQueue,
    isAsked: false,
    expanded: false,
    loading: false,
    busy: false,
    draftLane: streaming ? 'up_now' : 'up_next',
    draftText: '',
    notice: null,
  }),
  // Once `Opened` has set `isAsked`, the list holds `false` in place of the subscription.
  subscriptions: ({ isAsked }) => [!isAsked && once('vantrel/WaitingQueueAutoLoad', Msg.Opened())],
  update: {
    Opened: (model, _, session) => load(set(model, { isAsked: true }), session, false),
    ClickedRefresh: (model, _, session) => load(set(model, { notice: null }), session, true),
    Loaded: (model, { answer, isAskedFor }) => {
      const settled = set(model, { loading: false })
      // Messages in the answer unfold the bar, even one that the person had folded; an empty
      // answer leaves it as it was.
      if (answer.ok) return set(settled, { queue: answer.queue, expanded: model.expanded || countOf(answer.queue) > 0 })
      // A usual failure of the automatic load leaves no notice, so the bar stays hidden for a
      // conversation without a queue. After a click the same failure is told.
      const isSilent = answer.isUsual && !isAskedFor
      return isSilent ? settled : set(settled, { notice: { text: answer.message, tone: 'danger' } })
    },
    ToggledExpanded: (model) => set(model, { expanded: !model.expanded }),
    SelectedDraftLane: (model, { lane: draftLane }) => set(model, { draftLane }),
    ChangedDraftText: (model, { value: draftText }) => set(model, { draftText }),

    SubmittedDraft(model, _, session) {
      const { draftLane: lane, draftText: draft } = model
      const text = draft.trim()
      // Enter in the input gets here even while the submit button is disabled, so blank text and a
      // running change are turned away here as well.
      if (!text || model.busy) return model
      const { name, kind } = lanes.find((known) => known.lane === lane)!
      const asked = EnqueueWaitingItem({ ...changeOf(model, session), lane, text })
      // Keeps the draft untrimmed for the later comparison with the input: ` Varnish ` is sent as
      // `Varnish`, but the input still holds the spaces.
      const sent = { draft, notice: `Queued into ${name} (${kind}).` }
      return [begin(model), asked.as((answer) => Msg.Changed({ answer, sent }))]
    },
    // A move during another change is dropped, not kept for later. `item` brings the id, target
    // lane and index; `changeOf` adds the session and revision.
    MovedItem: (model, item, session) =>
      model.busy ? model : [begin(model), MoveWaitingItem({ ...changeOf(model, session), ...item }).as(changed)],
    RemovedItem: (model, item, session) =>
      model.busy ? model : [begin(model), RemoveWaitingItem({ ...changeOf(model, session), ...item }).as(changed)],
    // Ends every change, whether enqueued, moved or removed. Success replaces the whole queue with
    // the one in the answer, including its revision, which the next change must name. Only an
    // enqueue has `sent`, so a move or removal leaves the draft alone.
    Changed(model, { answer, sent }, session) {
      const settled = set(model, { busy: false })
      if (answer.ok) {
        const current = set(settled, { queue: answer.queue })
        if (!sent) return current
        // The next message may have been begun meanwhile.
        const draftText = model.draftText === sent.draft ? '' : model.draftText
        return set(current, { draftText, notice: { text: sent.notice, tone: 'info' } })
      }
      if (!answer.isConflict) return set(settled, { notice: { text: answer.message, tone: 'danger' } })
      // The refused change isn't repeated; the person sees the fresh queue and decides anew. The
      // notice outlasts a successful reload, because `Loaded` sets one only on failure.
      return load(set(settled, { notice: { text: CONFLICT, tone: 'warning' } }), session, true)
    },
  },
  view({ model, send }) {
    const { busy, draftLane, draftText, loading, notice, queue } = model
    // A notice alone is enough to show the bar, so a failure that has to be told is seen even with
    // an empty queue.
    if (countOf(queue) === 0 && !notice) return null
    return (
      <section
        class="vx-waiting"
        aria-label="Waiting messages"
        data-waiting-revision={queue.revision}
        data-testid="chat-waiting-queue-bar"
      >
        <header>
          <Button
            color="secondary"
            variant="ghost"
            size="sm"
            testId="waiting-queue-toggle"
            attrs={{ 'aria-expanded': model.expanded }}
            onClick={() => send(Msg.ToggledExpanded())}
          >
            <Icon name="layers" size={14} /> Queue
            <Badge color={queue.lanes.up_now.length > 0 ? 'warning' : 'secondary'}>
              Up now {queue.lanes.up_now.length}
            </Badge>
            <Badge>Up next {queue.lanes.up_next.length}</Badge>
          </Button>
          <span data-testid="waiting-queue-revision">rev {queue.revision}</span>
          <Button
            color="secondary"
            variant="ghost"
            size="sm"
            uniform
            disabled={loading || busy}
            testId="waiting-queue-refresh"
            attrs={{ 'aria-label': 'Refresh waiting queue' }}
            onClick={() => send(Msg.ClickedRefresh())}
          >
            <Icon name="refresh" size={14} />
          </Button>
        </header>
        {notice && <Alert color={notice.tone} description={notice.text} testId="waiting-queue-notice" />}
        {model.expanded && (
          <>
            {lanes.map(({ lane }) => (
              <WaitingLane
                key={lane}
                lane={lane}
                queue={queue}
                busy={busy}
                onMove={(itemId, target, index) => send(Msg.MovedItem({ itemId, lane: target, index }))}
                onRemove={(itemId) => send(Msg.RemovedItem({ itemId }))}
              />
            ))}
            <div class="vx-waiting-draft">
              {lanes.map(({ lane, name }) => (
                <Button
                  key={lane}
                  color="secondary"
                  variant={lane === draftLane ? 'soft' : 'ghost'}
                  size="sm"
                  selected={lane === draftLane}
                  testId={`waiting-draft-lane-${lane.replace('_', '-')}`}
                  onClick={() => send(Msg.SelectedDraftLane({ lane }))}
                >
                  {name}
                </Button>
              ))}
              <Input
                size="sm"
                value={draftText}
                placeholder={lanes.find(({ lane }) => lane === draftLane)?.draft}
                ariaLabel="Queue message text"
                testId="waiting-enqueue-input"
                onInput={(value) => send(Msg.ChangedDraftText({ value }))}
                onKeyDown={({ composing, key, shift }) => {
                  // Shift+Enter is left to the input, and so is an Enter that confirms a word in
                  // an input method, which would otherwise send a half-written message.
                  if (key !== 'Enter' || shift || composing) return false
                  send(Msg.SubmittedDraft())
                  return true
                }}
              />
              <Button
                size="sm"
                loading={busy}
                disabled={busy || !draftText.trim()}
                testId="waiting-enqueue-submit"
                onClick={() => send(Msg.SubmittedDraft())}
              >
                Queue
              </Button>
            </div>
          </>
        )}
      </section>
    )
  },
})

const countOf = ({ lanes }: WaitingSnapshot) => lanes.up_now.length + lanes.up_next.length
/**
 * Picks the three fields out of the props, so that `streaming` doesn't get into the arguments of a
 * command.
 */
const sessionOf = ({ scope, scopeId, sessionId }: Session): Session => ({ scope, scopeId, sessionId })
/**
 * Takes the revision from the model as it is when the change is made.
 */
const changeOf = ({ queue }: Model, session: Session) => ({ ...sessionOf(session), revision: queue.revision })
/**
 * Also clears the last notice, which would otherwise seem to speak of the new change.
 */
const begin = (model: Model) => set(model, { busy: true, notice: null })
const changed = (answer: WaitingAnswer) => Msg.Changed({ answer })

/** Somebody who has asked for it hears of every failure. */
function load(model: Model, session: Session, isAskedFor: boolean) {
  // The old queue stays on show until the answer comes, and a notice set before the call stays
  // too.
  const asked = LoadWaitingQueue(sessionOf(session)).as((answer) => Msg.Loaded({ answer, isAskedFor }))
  return [set(model, { loading: true }), asked] as const
}
