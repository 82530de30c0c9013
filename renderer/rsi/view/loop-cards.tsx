/*
 * Draws a reply's calibration and receipt cards and turns clicks on them into requests to the
 * cloud. A click becomes a message, update clears the old failure and issues a command, and the
 * command's outcome returns as a message that holds a failure or null. What a loop is like now,
 * and which action is under way, isn't kept by this component but arrives through the followed
 * overrides, shared with the panel. Where an override has no loop, what the conversation told
 * stands in.
 */
import { Effect } from 'effect'
import { command, component, set, tagged } from '#platform/page/index.ts'
import { prefillComposer } from '../../session/composer-bridge.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { nextRsiBudgetCapStep } from '../formats.ts'
import { ActOnRsiLoop, type RsiLoopAction } from '../loop-actions.ts'
import { FollowLoopOverrides, type RsiCardAction, type RsiLoopOverrides, rsiLoopOverrides } from '../loop-overrides.ts'
import { type RsiLoop, rsiMoney } from '../records.ts'
import type { ReplyReports } from '../reply-reports.ts'
import { RsiCalibrationCard } from './calibration-card.tsx'
import { CutoffCard, PromotionCard } from './receipt-card.tsx'

interface LoopCardsShape {
  props: Pick<ReplyReports, 'calibrations' | 'receipts'> & {
    /** As the whole conversation tells it. */
    loop: RsiLoop | null
    /** Empty without an account. */
    conversationId: string
  }
  model: {
    readonly overrides: RsiLoopOverrides
    /** Why the last request wasn't fulfilled. */
    readonly failure: string | null
  }
  messages: {
    FollowedOverrides: { overrides: RsiLoopOverrides }
    SelectedRsiPresetCap: { loopId: string; capMicros: number }
    StartedRsiLoop: { loopId: string; selectedCapMicros: number }
    ResumedRsiLoop: { loopId: string }
    RaisedRsiCap: { loopId: string }
    ClickedAdjustInChat: { loopId: string }
    SettledRsiAction: { failure: string | null }
  }
  events: {}
}
type Model = LoopCardsShape['model']
type Props = LoopCardsShape['props']
/**
 * The new model together with the command to run, the form in which update hands back a request.
 */
type Next = readonly [Model, ReturnType<typeof askCloud>]
const Msg = tagged<LoopCardsShape['messages']>()

/** In the composer, after what the person has written there. */
const BeginPrompt = command('rsi/BeginPrompt', ({ text }: { text: string }) =>
  Effect.sync(() => void prefillComposer(text, true)),
)

/** The cards of one reply, by which a person starts self-improvement loops and decides what they may cost. */
export const LoopCards = component<LoopCardsShape>('LoopCards', {
  // Starts from the overrides as they stand, so a reply drawn late shows earlier changes at once;
  // the subscription brings the later ones.
  init: () => ({ overrides: rsiLoopOverrides(), failure: null }),
  subscriptions: () => [FollowLoopOverrides().as((overrides) => Msg.FollowedOverrides({ overrides }))],
  update: {
    FollowedOverrides: (model, { overrides }) => set(model, { overrides }),
    SelectedRsiPresetCap: (model, { loopId, capMicros }, props) => act(model, props, 'select_cap', loopId, capMicros),
    StartedRsiLoop: (model, { loopId, selectedCapMicros }, props) =>
      act(model, props, 'start', loopId, selectedCapMicros),
    ResumedRsiLoop: (model, { loopId }, props) => act(model, props, 'resume', loopId),
    RaisedRsiCap: (model, { loopId }, props) => {
      // The step is counted from the cap now shown, $40 to $50 for example. The usual cap serves
      // when neither the overrides nor the conversation know this loop.
      const cap = shownLoop(model, props, loopId)?.monthlyCapUsdMicros ?? rsiMoney.usualCap
      return act(model, props, 'raise_cap', loopId, nextRsiBudgetCapStep(cap))
    },
    // Nothing is asked of the cloud here. For rsi_a the text is "/rsi cap rsi_a $50"; the dollar
    // sign has no brace after it, so it is plain text and the amount is fixed.
    ClickedAdjustInChat: (model, { loopId }) => [model, BeginPrompt({ text: `/rsi cap ${loopId} $50` })],
    SettledRsiAction: (model, { failure }) => set(model, { failure }),
  },
  view: ({ model, props, send }) => (
    <div class="vx-rsi-cards">
      {props.calibrations.map(({ key, card }) => {
        const { loopId } = card
        // A loop nobody has touched has no override, hence the defaults.
        const { busyAction = null, loop = null, selectingCapMicros = null } = model.overrides[loopId] ?? {}
        // A cap still being chosen goes first, then that of the overriding loop, then the one on
        // the card. With 50e6 on its way and 40e6 in the loop, the card shows 50e6, and Start
        // sends that same number, so a person starts with the cap they see.
        const capMicros = selectingCapMicros ?? loop?.monthlyCapUsdMicros ?? card.selectedMonthlyCapUsdMicros
        return (
          <RsiCalibrationCard
            key={key}
            calibration={card}
            capMicros={capMicros}
            selectingCapMicros={busyAction === 'select_cap' ? selectingCapMicros : null}
            starting={busyAction === 'start'}
            running={runs(shownLoop(model, props, loopId))}
            onSelectCap={(cap) => send(Msg.SelectedRsiPresetCap({ loopId, capMicros: cap }))}
            onStart={() => send(Msg.StartedRsiLoop({ loopId, selectedCapMicros: capMicros }))}
            onAdjustInChat={() => send(Msg.ClickedAdjustInChat({ loopId }))}
          />
        )
      })}
      {props.receipts.map(({ key, card }) => {
        // Only cutoff receipts go on below, so the code after this line can count on the fields of
        // that kind.
        if (card.kind === 'promoted') return <PromotionCard key={key} receipt={card} />
        const { loopId } = card
        // Either action marks the button as busy, even when it was begun in the panel.
        const busyAction = model.overrides[loopId]?.busyAction
        return (
          <CutoffCard
            key={key}
            receipt={card}
            busy={busyAction === 'raise_cap' || busyAction === 'resume'}
            running={runs(shownLoop(model, props, loopId))}
            onRaiseCap={() => send(Msg.RaisedRsiCap({ loopId }))}
            onResume={() => send(Msg.ResumedRsiLoop({ loopId }))}
          />
        )
      })}
      {model.failure && <Alert color="danger" description={model.failure} testId="rsi-action-failure" />}
    </div>
  ),
})

/**
 * The request carries the loop as the conversation told it, not as overridden, and null when the
 * card is about a different loop. The old failure is cleared at once so that it doesn't stand
 * beside a new attempt.
 */
const act = (model: Model, props: Props, kind: RsiCardAction, loopId: string, capMicros?: number): Next => [
  set(model, { failure: null }),
  askCloud({ kind, loopId, capMicros, loop: toldLoop(props, loopId), conversationId: props.conversationId }),
]

const askCloud = (action: RsiLoopAction) => ActOnRsiLoop(action).as((failure) => Msg.SettledRsiAction({ failure }))

/**
 * The conversation tells of one loop, but a card may name another; without this check that card
 * would take over a foreign cap and status.
 */
const toldLoop = ({ loop }: Props, loopId: string) => (loop?.loopId === loopId ? loop : null)

const shownLoop = ({ overrides }: Model, props: Props, loopId: string) =>
  overrides[loopId]?.loop ?? toldLoop(props, loopId)

/**
 * Stricter than the panel's own test: a calibrating loop doesn't count, so its Resume or Raise Cap
 * button stays enabled. An unknown loop, null, gives false.
 */
const runs = (loop: RsiLoop | null) => loop?.status === 'active' || loop?.status === 'conserving_85'
