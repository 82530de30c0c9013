/*
 * Draws the earning page from `here.model.earn`, or a waiting view while that is unset. `EarnTab`
 * checks the status once and hands it down as `earn`, so the head, the workload rows and the
 * payout rail need no check of their own. Nothing is changed here: buttons and switches send
 * messages, and `model.working` lists the requests under way, which show as loading or disabled
 * controls. The work names looked up in it must therefore match those that the handlers in earn.ts
 * begin and end.
 */
import { countOf } from '../../base/format.ts'
import { ExecutionRail } from '../../ui/controls/rows/execution-rail.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { formatCents, formatRelativeAge, microsToCents } from '../labels.ts'
import { Msg } from '../page-shape.ts'
import type { MeshEarnStatus } from '../records.ts'
import { Awaited, Figures, type Shown } from '../view/pieces.tsx'

/** What the account's computers earn, with what, and what came of it. */
export const EarnTab = (here: Shown) => {
  const { earn } = here.model
  if (!earn) return <Awaited {...here} name="earn" />
  // In the Swarm figure a host count of 0 falls through `||` to the overview's online nodes, and
  // to 0 when there is no overview yet. With 0 hosts and 7 online nodes it reads "7 online", with
  // 2 hosts "2 online".
  return (
    <div class="vx-mesh-column" data-testid="mesh-tab-earn">
      <Head {...here} earn={earn} />
      <Figures
        testId="mesh-earn-kpi-strip"
        figures={[
          {
            name: 'This month',
            value: formatCents(microsToCents(earn.monthlyEarnedMicros)),
            detail: earn.onlineHostsCount > 0 ? 'Paired host' : 'Cloud mesh',
          },
          { name: 'Level', value: `${earn.overallLevel}`, detail: `${earn.totalXp.toLocaleString('en-US')} XP` },
          {
            name: 'Swarm',
            value: countOf(earn.linkedSeederCount, 'model'),
            detail: `${earn.onlineHostsCount || (here.model.overview?.onlineNodes ?? 0)} online`,
          },
        ]}
      />
      <Workloads {...here} earn={earn} />
      <Activity {...here} earn={earn} />
    </div>
  )
}

/**
 * `earn` is required here although the model may lack it, so these parts can be drawn only after
 * the check in `EarnTab`.
 */
type EarnProps = Shown & { earn: MeshEarnStatus }

/**
 * Keyed by the mode type itself, so a mode added there without a label here fails to compile.
 */
const modeLabels: Readonly<Record<MeshEarnStatus['preferences']['mode'], string>> = {
  only_me: 'Only me',
  both_me_first: 'Owner-first',
  dedicated: 'Dedicated',
  overnight_bare: 'Overnight',
}

/**
 * One button both starts and pauses, by sending the opposite of `earning`. That change names no
 * classes, so its work is called 'earning', the name this button looks up for its loading state.
 * The claim button exists only while there is something to claim.
 */
const Head = ({ earn, model: { working }, send }: EarnProps) => {
  const { claimableCents, classes, earning, preferences } = earn
  // Counts what is switched on, even while earning is paused. 1 reads "1 class", 0 and 2 read "0
  // classes" and "2 classes".
  const enabled = classes.filter((known) => known.enabled).length
  return (
    <div class="vx-mesh-head">
      <StatusRing
        size={14}
        {...(earning ? { state: 'working', label: 'Earning' } : { state: 'idle', label: 'Paused' })}
      />
      <h2>{earning ? 'Earning' : 'Paused'}</h2>
      <p>{`${modeLabels[preferences.mode]}, ${enabled} ${enabled === 1 ? 'class' : 'classes'}`}</p>
      {claimableCents > 0 && (
        <Button
          color="secondary"
          variant="outline"
          size="sm"
          loading={working.includes('claim')}
          testId="mesh-earn-claim"
          onClick={() => send(Msg.ClickedClaimRewards())}
        >
          Claim {formatCents(claimableCents)}
        </Button>
      )}
      <Button
        size="sm"
        loading={working.includes('earning')}
        testId="mesh-earn-toggle"
        onClick={() => send(Msg.ChangedPreferences({ enabled: !earning }))}
      >
        {earning ? 'Pause' : 'Start earning'}
      </Button>
    </div>
  )
}

/**
 * Held once because two ids share it. An id that the hints below don't know gets no subtitle, but
 * its row still appears with the label from the status.
 */
const seeding = 'Seeds verified open weights to nearby peers.'
/** The cloud knows the first kind by either name. */
const classHints: Readonly<Record<string, string>> = {
  drifter: seeding,
  driftmark: seeding,
  stoba: 'Serves private inference when your machine is idle.',
  wizard: 'Runs scheduled fine-tuning and behavioral surgery.',
  rogue: 'Verifies outputs and flags degraded peers.',
  builder: 'Runs sandboxed build and test checks.',
}

/**
 * The switch shows the class's own setting, while the ring also needs `earning`: a class that is
 * on during a pause has a checked switch and an idle ring. A switch sends just its own id, so the
 * work is called, say, `class:stoba` and the other switches stay usable meanwhile. An empty metric
 * is filtered out, which leaves "Lv 3" without a trailing dot.
 */
const Workloads = ({ earn: { classes, earning }, model: { working }, send }: EarnProps) => (
  <SettingsSection
    title="Workloads"
    rows={
      classes.length > 0 ? (
        classes.map(({ id, enabled, label, level, metric }) => (
          <Row
            key={id}
            size="settings"
            ring={{ state: enabled && earning ? 'semantic' : 'idle' }}
            title={label}
            subtitle={classHints[id]}
            control={
              <>
                <span class="vx-mesh-metric">{[`Lv ${level}`, metric].filter(Boolean).join(' · ')}</span>
                <SwitchControl
                  checked={enabled}
                  disabled={working.includes(`class:${id}`)}
                  ariaLabel={label}
                  description={classHints[id]}
                  testId={`mesh-earn-class-${id}`}
                  onCheckedChange={(checked) => send(Msg.ChangedPreferences({ classes: { [id]: checked } }))}
                />
              </>
            }
          />
        ))
      ) : (
        <Row size="settings" ring={{}} title="No workloads" testId="mesh-earn-workloads-empty" />
      )
    }
  />
)

/**
 * `rows` and `after` exclude each other: an empty list fills the first with a placeholder, any
 * other list fills the second with the rail. Only an item with a receipt gets `expanded` and
 * `details`. The model holds a single `openActivityId`, so opening one receipt closes another.
 * Ages are measured against `now` from the model, not against the clock.
 */
const Activity = ({ earn: { activity }, model: { now, openActivityId }, send }: EarnProps) => (
  <SettingsSection
    title="Activity"
    rows={
      activity.length === 0 && (
        <Row size="settings" ring={{}} title="No activity yet" testId="mesh-earn-activity-empty" />
      )
    }
    after={
      activity.length > 0 && (
        <ExecutionRail
          label="Recent payouts"
          testId="mesh-earn-activity-rail"
          items={activity.map(({ id, atMs, receipt, state, summary, title }) => ({
            id,
            title,
            state,
            summary: [summary, formatRelativeAge(atMs, now)].filter(Boolean).join(' · '),
            ...(receipt && {
              expanded: id === openActivityId,
              details: <code class="vx-mesh-receipt">{receipt}</code>,
            }),
          }))}
          onToggle={(id) => send(Msg.ToggledActivityItem({ id }))}
        />
      )
    }
  />
)
