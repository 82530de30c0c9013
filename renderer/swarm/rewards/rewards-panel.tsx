/*
 * Holds the rewards of the signed-in account and decides which work runs. Once an account is there
 * it begins a refresh; a press on the card begins other work through the same Began message. Began
 * picks a command, and its Outcome comes back as Settled and is laid over the model. Until a
 * status is known, Unknown stands in for the card with a ring, a login button or an error.
 */
import { component, every, type Here, once, set, tagged } from '#platform/page/index.ts'
import type { SwarmXpStatus } from '#shared/contracts/swarm-xp.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import {
  type Outcome,
  type RewardsWork,
  SwarmXpClaimCredits,
  SwarmXpFetchStatus,
  SwarmXpLinkKey,
  SwarmXpVerifyCheck,
} from '../rewards-commands.ts'
import { RewardsCard } from './rewards-card.tsx'
import './rewards.css'

interface RewardsShape {
  props: {
    /** Whose rewards they are; null while nobody is signed in. */
    readonly account: string | null
  }
  model: {
    /** Null until the cloud has told. */
    readonly status: SwarmXpStatus | null
    /**
     * Set by a refresh or by linking; claims and checks leave it as it is.
     */
    readonly ownKey: string | null
    /**
     * Null when nothing runs. Settled has to clear it, or every button on the card would stay
     * disabled.
     */
    readonly work: RewardsWork | null
    readonly notice: string | null
    readonly error: string | null
  }
  messages: {
    Began: { readonly work: RewardsWork }
    Settled: { readonly outcome: Outcome }
    NoticeEnded: {}
    PressedLogIn: {}
  }
  events: { WantedSignIn: {} }
}
const Msg = tagged<RewardsShape['messages']>()
const Event = tagged<RewardsShape['events']>()

/**
 * How long a notice stays, in milliseconds.
 */
const NOTICE_MS = 5000
/**
 * Used at the start, when a kept model is restored and when new work begins, so an old notice,
 * error or running work never carries over.
 */
const atRest = { work: null, notice: null, error: null }

/** What an account gets for the models that it shares, and how this computer proves that it has them. */
export const SwarmXpRewardsPanel = component<RewardsShape>('SeedingRewards', {
  init: () => ({ ...atRest, status: null, ownKey: null }),
  keep: { as: ({ account }) => account ?? '', restore: (model) => set(model, atRest) },
  // Ending the notice sets it to null, which takes the timer away, so it acts once although it is
  // made with every. The notice text is part of its name, so another text gets a timer of its own.
  subscriptions: ({ notice }, { account }) => [
    account !== null && once('swarm/RewardsShown', Msg.Began({ work: 'refresh' })),
    notice !== null && every(`swarm/RewardsNotice:${notice}`, NOTICE_MS, () => Msg.NoticeEnded()),
  ],
  update: {
    // The old notice and error go at once, before the command has answered.
    Began: (model, { work }) => [
      set(model, { ...atRest, work }),
      commandFor(work, model).as((outcome) => Msg.Settled({ outcome })),
    ],
    // The outcome is spread last and brings only the fields it knows. After a failure that is just
    // the error, so the status and the key stay on screen.
    Settled: (model, { outcome }) => set(model, { work: null, ...outcome }),
    NoticeEnded: (model) => set(model, { notice: null }),
    PressedLogIn: (model) => [model, Event.WantedSignIn()],
  },
  // A known status keeps the card in view during a refresh and after a failed one; the error then
  // shows inside the card.
  view: (here) => (
    <section class="vx-rewards" aria-label="Seeding rewards" data-testid="swarm-xp-rewards-section">
      {here.model.status ? (
        <RewardsCard {...here.model} status={here.model.status} onBegan={(work) => here.send(Msg.Began({ work }))} />
      ) : (
        <Unknown {...here} />
      )}
    </section>
  ),
})

/**
 * Without a status any work becomes a refresh, as linking needs the account id from it. A check
 * comes from a Verify button, which is enabled only when ownKey is set and linked.
 */
function commandFor(work: RewardsWork, { ownKey, status }: RewardsShape['model']) {
  if (work === 'refresh' || !status) return SwarmXpFetchStatus()
  if (work === 'link') return SwarmXpLinkKey({ accountId: status.accountId })
  if (work === 'claim') return SwarmXpClaimCredits()
  return SwarmXpVerifyCheck({ seederPubkey: ownKey ?? '', btmh: work.check })
}

/** Stands where there are no rewards to show, and says why. */
const Unknown = ({ model: { error }, props: { account }, send }: Here<RewardsShape>) => {
  // Trying again clears the error through Began, so the ring comes back. Being signed out goes
  // before any error.
  if (account !== null && !error) return <LoadingRing size={14} label="Loading" />
  return (
    <div class="vx-rewards-unknown">
      <h2>Seeding rewards</h2>
      {account === null ? (
        <>
          <p>Log in to earn credits with the models that you share.</p>
          <Button size="sm" testId="swarm-xp-login-btn" onClick={() => send(Msg.PressedLogIn())}>
            Log in
          </Button>
        </>
      ) : (
        <>
          <p role="alert" data-testid="swarm-xp-error">
            {error}
          </p>
          <Button
            color="secondary"
            variant="outline"
            size="sm"
            testId="swarm-xp-refresh-btn"
            onClick={() => send(Msg.Began({ work: 'refresh' }))}
          >
            Try again
          </Button>
        </>
      )}
    </div>
  )
}
