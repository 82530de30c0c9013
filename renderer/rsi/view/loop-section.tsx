/*
 * Keeps the panel's loop up to date and carries out what a person asks of it. The conversation's
 * loop comes as a prop, and a newer version from the shared overrides covers it when there is one.
 * With an account, the cloud is asked for the status when the panel opens and again when the told
 * loop changes. Clicks clear the old failure and issue a command; its outcome either shows a
 * failure or tells the parent that the loop has changed.
 */
import { component, once, set, tagged } from '#platform/page/index.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { nextRsiBudgetCapStep } from '../formats.ts'
import { ActOnRsiLoop, LoadRsiLoopStatus } from '../loop-actions.ts'
import {
  FollowLoopOverrides,
  type RsiLoopOverride,
  type RsiLoopOverrides,
  rsiLoopOverrides,
} from '../loop-overrides.ts'
import type { RsiLoop } from '../records.ts'
import { RsiLoopCard } from './loop-rail.tsx'

interface LoopSectionShape {
  props: {
    /** As the conversation tells it. */
    loop: RsiLoop
    /** Empty without an account. */
    conversationId: string
  }
  model: {
    readonly overrides: RsiLoopOverrides
    readonly outputsExpanded: boolean
    /** Why the last request wasn't fulfilled. */
    readonly failure: string | null
  }
  messages: {
    FollowedOverrides: { overrides: RsiLoopOverrides }
    HeardOfLoop: {}
    ToggledOutputs: {}
    ToggledRsiPause: { action: 'pause' | 'resume' }
    RaisedRsiCap: {}
    SettledRsiAction: { failure: string | null }
  }
  events: {
    /** The cloud has done what the person asked for. */
    RsiLoopMutated: { override: RsiLoopOverride }
  }
}
type Model = LoopSectionShape['model']
type Props = LoopSectionShape['props']
const Msg = tagged<LoopSectionShape['messages']>()
const Event = tagged<LoopSectionShape['events']>()

/** The conversation's self-improvement loop, in the panel beside it. */
export const LoopSection = component<LoopSectionShape>('LoopSection', {
  init: () => ({ overrides: rsiLoopOverrides(), outputsExpanded: true, failure: null }),
  // The loop's whole content is part of the key: a redraw with the same loop asks nothing, while a
  // changed field makes a new key and a new request. An empty conversationId puts false in the
  // list, so no status is asked for.
  subscriptions: (_, { conversationId, loop }) => [
    FollowLoopOverrides().as((overrides) => Msg.FollowedOverrides({ overrides })),
    // Whatever the conversation says is from when it was said.
    conversationId !== '' && once(`rsi/HeardOfLoop/${JSON.stringify(loop)}`, Msg.HeardOfLoop()),
  ],
  update: {
    FollowedOverrides: (model, { overrides }) => set(model, { overrides }),
    // The model stays as it is. A newer loop can reach the view only through the followed
    // overrides.
    HeardOfLoop: (model, _, { loop }) => [model, LoadRsiLoopStatus({ loopId: loop.loopId, loop })],
    ToggledOutputs: (model) => set(model, { outputsExpanded: !model.outputsExpanded }),
    ToggledRsiPause: (model, { action }, { conversationId, loop }) => [
      set(model, { failure: null }),
      ActOnRsiLoop({ kind: action, loopId: loop.loopId, loop, conversationId }).as(settled),
    ],
    RaisedRsiCap: (model, _, { conversationId, loop }) => {
      // The cap shown, not the one told. After a raise from $40 to $50 the conversation may still
      // say $40, and counting from that would ask for $50 a second time.
      const { monthlyCapUsdMicros } = shownLoop(model, { loop, conversationId })
      const capMicros = nextRsiBudgetCapStep(monthlyCapUsdMicros)
      return [
        set(model, { failure: null }),
        ActOnRsiLoop({ kind: 'raise_cap', loopId: loop.loopId, loop, capMicros, conversationId }).as(settled),
      ]
    },
    // The event needs both a success and an override to hand over. It reads the override from the
    // model, which is as new as the last FollowedOverrides.
    SettledRsiAction: (model, { failure }, { loop }) => {
      const override = model.overrides[loop.loopId]
      return [set(model, { failure }), failure === null && override && Event.RsiLoopMutated({ override })]
    },
  },
  view({ model, props, send }) {
    // Shared by loop id, so an action begun on a card also shows as busy on the matching button
    // here.
    const busyAction = model.overrides[props.loop.loopId]?.busyAction
    return (
      <>
        <RsiLoopCard
          loop={shownLoop(model, props)}
          outputsExpanded={model.outputsExpanded}
          togglingPause={busyAction === 'pause' || busyAction === 'resume'}
          raisingCap={busyAction === 'raise_cap'}
          onToggleOutputs={() => send(Msg.ToggledOutputs())}
          onTogglePause={(action) => send(Msg.ToggledRsiPause({ action }))}
          onRaiseCap={() => send(Msg.RaisedRsiCap())}
        />
        {model.failure && <Alert color="danger" description={model.failure} testId="rsi-rail-failure" />}
      </>
    )
  },
})

/**
 * The override replaces the told loop as a whole; the two aren't merged field by field here.
 */
const shownLoop = ({ overrides }: Model, { loop }: Props) => overrides[loop.loopId]?.loop ?? loop

const settled = (failure: string | null) => Msg.SettledRsiAction({ failure })
