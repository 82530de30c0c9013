/*
 * Shows a subagent as a row whose click either selects the subagent or unfolds its answer in
 * place. The view and the updates each derive the facts from the current `item`, so the model
 * holds nothing but whether the answer is unfolded. Selecting and stopping are only reported as
 * events carrying the subagent's id; the row itself does neither.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { ActivityRow } from './activity-row.tsx'
import { type ActivityRowFacts, describeActivityItem } from './describe-item.ts'
import { RowTags } from './tool-row.tsx'

interface ActivitySubagentRowShape {
  props: {
    item: ActivityItem
    hasBelow: boolean
    /** A click shows the subagent itself instead of its answer. */
    openable: boolean
  }
  /**
   * Has no visible effect while a click selects the subagent, since the details are then left out.
   */
  model: { open: boolean }
  messages: { ClickedRow: {}; ClickedStop: {} }
  events: { Selected: { id: string }; Stopped: { id: string } }
}
const Msg = tagged<ActivitySubagentRowShape['messages']>()
const Event = tagged<ActivitySubagentRowShape['events']>()

export const ActivitySubagentRow = component<ActivitySubagentRowShape>('ActivitySubagentRow', {
  init: () => ({ open: false }),
  update: {
    ClickedRow: (model, _, { item, openable }) => {
      const { subagentId } = describeActivityItem(item)
      // Selecting needs both the permission of the caller and an id; if either is missing, the
      // click toggles the answer. The event goes out with the model unchanged.
      return openable && subagentId ? [model, Event.Selected({ id: subagentId })] : set(model, { open: !model.open })
    },
    ClickedStop: (model, _, { item }) => {
      const { subagentId } = describeActivityItem(item)
      // Without an id there is nothing to name in the event, so the click is ignored.
      return subagentId ? [model, Event.Stopped({ id: subagentId })] : model
    },
  },
  // The stop button stands beside the row's trigger, not inside it, so stopping doesn't also send
  // `ClickedRow`. It appears only while the subagent runs and can be selected. `aria-expanded` is
  // left off when a click selects, as nothing unfolds then.
  view: ({ model, props: { item, hasBelow, openable }, send }) => {
    const facts = describeActivityItem(item)
    const { category, failed, icon, output, running, subagentId, target } = facts
    const opens = openable && subagentId !== undefined
    // A failure without output still has details, which then read `(no output)`.
    const hasDetails = !opens && (output !== '' || failed)
    // The trigger's test id is made by replacing the first hyphen only, so hyphens within the id
    // survive: `subagent-ses_a-1` becomes `subagent-trigger-ses_a-1`.
    const name = subagentId ? `subagent-${subagentId}` : `tool-${item.id}`
    return (
      <ActivityRow
        category={category}
        icon={icon}
        hasBelow={hasBelow}
        running={running}
        failed={failed}
        tone={failed ? 'danger' : running ? 'primary' : 'muted'}
        testId={`act-${name}`}
      >
        <div data-slot="act-tool-body">
          <div data-slot="act-subagent-line">
            <button
              type="button"
              data-slot="act-row-trigger"
              data-subagent-row="true"
              aria-expanded={opens ? undefined : model.open}
              data-testid={`act-${name.replace('-', '-trigger-')}`}
              onClick={() => send(Msg.ClickedRow())}
            >
              <span data-slot="act-verb">{facts.verb}</span>
              <span data-slot="act-target" title={facts.fullTarget}>
                {target}
              </span>
              <SubagentMeta facts={facts} opens={opens} />
            </button>
            {opens && running && (
              <button
                type="button"
                data-slot="act-subagent-stop"
                aria-label={`Stop ${target}`}
                title="Stop subagent"
                data-testid={`act-subagent-stop-${subagentId}`}
                onClick={() => send(Msg.ClickedStop())}
              >
                <Icon name="square" size={12} />
                Stop
              </button>
            )}
          </div>
          {hasDetails && model.open && (
            <div data-slot="act-detail" data-testid={`act-tool-detail-${item.id}`}>
              <div data-slot="act-detail-box" data-failed={failed ? 'true' : undefined}>
                <pre data-slot="act-detail-pre">{output || '(no output)'}</pre>
              </div>
            </div>
          )}
        </div>
      </ActivityRow>
    )
  },
})

/**
 * The title passed to `RowTags` comes after the spread facts and so takes precedence over a field
 * of that name. It prefers the subagent's action and falls back to the status tag only when the
 * action is null or undefined.
 */
const SubagentMeta = ({ facts, opens }: { facts: ActivityRowFacts; opens: boolean }) => {
  const { path, subagentAction, subagentToolCount: tools, subagentWorktree, statusTag } = facts
  return (
    <span data-slot="act-meta">
      {subagentWorktree && (
        <span data-slot="act-subagent-wt" title={path}>
          {subagentWorktree}
        </span>
      )}
      {tools && <span data-slot="act-subagent-tools">{tools === 1 ? '1 tool' : `${tools} tools`}</span>}
      <RowTags {...facts} title={subagentAction ?? statusTag} />
      {opens && (
        <span data-slot="act-subagent-open-icon">
          <Icon name="chevron-right" size={14} />
        </span>
      )}
    </span>
  )
}
