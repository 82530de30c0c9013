/*
 * Shows activity items as a rail of steps, and folds a long past turn into one line with a button.
 * The items are grouped into steps anew for each render and each toggle; the model holds just what
 * the person has opened or closed, by id. Clicks are sent as messages, which update turns into a
 * new model or, for subagents, into an event. The view then works out from model and props which
 * rows are open.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { CommandText } from '../../ui/code/command-text.tsx'
import { ExecutionRail, type RailNote, type RailStep } from '../../ui/controls/rows/execution-rail.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { describeActivityItem } from './describe-item.ts'
import { LiveOutput } from './live-output.tsx'
import {
  type ActivityStep,
  activityGroupLabel,
  activityStepState,
  activityStepSummary,
  activityStepTitle,
  groupActivitySteps,
  isStepCode,
} from './steps.ts'
import { ActivitySubagentRow } from './subagent-row.tsx'
import { ActivityThoughtRow } from './thought-row.tsx'
import { ActivityToolRow } from './tool-row.tsx'
import './activity.css'

interface ActivityGroupShape {
  props: {
    items: readonly ActivityItem[]
    streaming: boolean
    /**
     * Left out, it counts as -1 in the view, and the label is made without a time.
     */
    durationMs?: number
    /** Steps show their details until they are closed. */
    defaultOpen?: boolean
    openableSubagents?: boolean
    /** The conversation has gone on: the steps make way for one line, unless the person has opened some. */
    past?: boolean
  }
  model: {
    /** By step. One with several items bears the id of the first. */
    toggled: Readonly<Record<string, boolean>>
    /** By item: what was opened or closed as a step of its own. It stays so when others join it. */
    toggledAlone: Readonly<Record<string, boolean>>
    /** Null until the person chooses. */
    unfolded: boolean | null
  }
  messages: {
    ToggledStep: { id: string; expanded: boolean }
    ToggledSteps: { unfolded: boolean }
    SubagentSelected: { id: string }
    SubagentStopped: { id: string }
  }
  events: { SelectedSubagent: { id: string }; StopSubagent: { id: string } }
}
const Msg = tagged<ActivityGroupShape['messages']>()
const Event = tagged<ActivityGroupShape['events']>()

/** So few steps of a past turn take no room worth saving. */
const STEPS_KEPT = 3

/** What an agent did during a turn, step by step. */
export const ActivityGroup = component<ActivityGroupShape>('ActivityGroup', {
  // With nothing toggled and no choice made, the first view follows the props alone.
  init: () => ({ toggled: {}, toggledAlone: {}, unfolded: null }),
  update: {
    ToggledSteps: (model, { unfolded }) => set(model, { unfolded }),
    ToggledStep: (model, { id, expanded }, { items }) => {
      const step = groupActivitySteps(items).find((step) => step.id === id)
      // A step of one item is kept under toggledAlone, and so is an id that no step bears now.
      if (!step?.batch) return set(model, { toggledAlone: { ...model.toggledAlone, [id]: expanded } })
      // Closing a batch closes its items too, because the view holds a batch open while one of
      // them is true in toggledAlone. If a was opened alone and b joined it, closing the batch
      // writes false for both; a's old true would otherwise open it again. Opening leaves the
      // items as they were.
      const closed = expanded ? {} : Object.fromEntries(step.items.map((item) => [item.id, false]))
      return set(model, {
        toggled: { ...model.toggled, [id]: expanded },
        toggledAlone: { ...model.toggledAlone, ...closed },
      })
    },
    // The model stays as it is; the second entry is the event to send out.
    SubagentSelected: (model, { id }) => [model, Event.SelectedSubagent({ id })],
    SubagentStopped: (model, { id }) => [model, Event.StopSubagent({ id })],
  },
  view: ({ model, props, send }) => {
    const { items, streaming, durationMs = -1, defaultOpen = false, openableSubagents = false, past = false } = props
    if (items.length === 0) return <div hidden />
    // A running subagent keeps the group live after streaming has ended, which holds back both the
    // duration and the folding.
    const isLive = streaming || items.some(isRunningSubagent)
    // A finished turn of 1600 ms is labelled with 2 seconds; a live one gets null.
    const label = activityGroupLabel(items, !isLive && durationMs >= 0 ? Math.round(durationMs / 1000) : null)
    const steps = groupActivitySteps(items)
    const isFoldable = past && !isLive && steps.length > STEPS_KEPT
    // The person's choice goes first. Until there is one, a single opened step or item keeps the
    // whole turn in view.
    const isUnfolded = !isFoldable || (model.unfolded ?? hasOpened(model))
    const isOpenAlone = ({ id }: ActivityItem) => model.toggledAlone[id] === true

    // A batch is dealt with before the switch, so below that the first item stands for the whole
    // step.
    const details = (step: ActivityStep) => {
      const [item] = step.items
      if (step.batch) return <ToolRows {...step} isOpen={isOpenAlone} />
      switch (describeActivityItem(item).category) {
        case 'thought':
          return <Words {...item} />
        case 'subagent':
          return (
            <ActivitySubagentRow
              key={`act-sub-${item.subagentId ?? item.id}`}
              item={item}
              hasBelow={false}
              openable={openableSubagents}
              onSelected={({ id }) => send(Msg.SubagentSelected({ id }))}
              onStopped={({ id }) => send(Msg.SubagentStopped({ id }))}
            />
          )
        // The one tool row starts open, so that opening its step shows the details at once. In a
        // batch, each row follows toggledAlone instead.
        default:
          return <ToolRows {...step} isOpen={() => true} />
      }
    }

    const railStep = (step: ActivityStep): RailStep | RailNote => {
      const [item] = step.items
      const { category, output, refusal, running } = describeActivityItem(item)
      if (category === 'said') return { kind: 'note', id: step.id, content: <Words {...item} /> }
      // For a batch, its own toggle goes before that of its first item, and the default comes
      // last. If a was opened alone and b then joins it, toggled has nothing for a, toggledAlone
      // says true, and the batch shows open. A lone subagent is open until it is closed.
      const expanded = step.batch
        ? (model.toggled[step.id] ?? model.toggledAlone[step.id] ?? defaultOpen) || step.items.some(isOpenAlone)
        : (model.toggledAlone[step.id] ?? (defaultOpen || category === 'subagent'))
      // The row of an open one names its task.
      const title = expanded && category === 'subagent' ? 'Subagent' : activityStepTitle(step)
      const summary = activityStepSummary(step)
      // A summary that only repeats the title, in whatever case, is dropped.
      const isTold = !summary || summary.toLowerCase() === title.toLowerCase()
      // A running command shows its output in the body while the row is closed; once it is open,
      // the details take over.
      return {
        id: step.id,
        title,
        summary: isTold ? '' : category === 'exec' ? <CommandText text={summary} /> : summary,
        isCode: isStepCode(step),
        remark: refusal,
        state: activityStepState(step),
        agent: category === 'subagent',
        expanded,
        body: category === 'exec' && running && output && !expanded && <LiveOutput text={output} />,
        details: details(step),
      }
    }

    // The rail isn't rendered while folded, but the model outlasts that, so toggled steps come
    // back as they were left.
    return (
      <div data-slot="act-group" data-live={isLive ? 'true' : undefined} data-testid="ai-activity-group">
        {isFoldable && (
          <button
            type="button"
            data-slot="act-summary"
            aria-expanded={isUnfolded}
            data-testid="act-summary"
            onClick={() => send(Msg.ToggledSteps({ unfolded: !isUnfolded }))}
          >
            <span>{label}</span>
            <Icon name="chevron-right" size={14} />
          </button>
        )}
        {isUnfolded && (
          <ExecutionRail
            label={label}
            items={steps.map(railStep)}
            testId="act-rail"
            onToggle={(id, expanded) => send(Msg.ToggledStep({ id, expanded }))}
          />
        )}
      </div>
    )
  },
})

/**
 * Only true counts: a step closed by hand is stored as false and doesn't keep a past turn
 * unfolded.
 */
const hasOpened = ({ toggled, toggledAlone }: ActivityGroupShape['model']) =>
  [toggled, toggledAlone].some((steps) => Object.values(steps).includes(true))

/**
 * Takes running from the description, which also heeds the status text of a subagent, not just the
 * item's own flag.
 */
const isRunningSubagent = (item: ActivityItem) => {
  const { category, running } = describeActivityItem(item)
  return category === 'subagent' && running
}

/** What the agent has thought or said, or what was said to it. */
const Words = ({ id, kind, text = '', agent, running = false }: ActivityItem) => (
  <ActivityThoughtRow
    key={`act-th-${id}`}
    id={id}
    text={text}
    said={kind === 'said'}
    isPerson={agent === 'user'}
    running={running}
    hasBelow={false}
  />
)

/** The same for one and for several, so that a row which others join stays as the person has it. */
const ToolRows = ({ id, items, batch, isOpen }: ActivityStep & { isOpen: (item: ActivityItem) => boolean }) => (
  <div {...(batch ? { 'data-slot': 'act-batch-children', 'data-testid': `act-batch-children-${id}` } : alone)}>
    {items.map((item, index) => (
      <ActivityToolRow
        key={`act-tl-${item.id}`}
        item={item}
        hasBelow={index < items.length - 1}
        defaultOpen={isOpen(item)}
      />
    ))}
  </div>
)
const alone = { 'data-slot': 'act-alone' }
