/*
 * Carries out the work behind seeding rewards by asking the cloud and the host in turn. Each
 * command runs its steps in order inside Effect.gen, where the first failing step ends the rest,
 * and settled turns that failure into an Outcome. An answer that arrives but says no goes through
 * refused, so both kinds of failure end as one error sentence. Calls to the cloud go through
 * askCloud, which gives each failure a fallback sentence for the step at hand.
 */
import { Effect, type Schema } from 'effect'
import { command } from '#platform/page/index.ts'
import { SwarmXpChallenge, SwarmXpStatus } from '#shared/contracts/swarm-xp.ts'
import { trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { formatUsdMicros } from '../base/format.ts'
import { askFor } from '../cloud/client/ask-for.ts'
import { failureText } from '../cloud/failure-text.ts'
import type { HttpJsonError } from '../cloud/http-json.ts'
import { SwarmXpClaimAnswer, SwarmXpLinkAnswer, SwarmXpProofAnswer } from '../cloud/records/swarm-xp-answers.ts'
import { askHost } from '../host-bridge/ask-host.ts'

/** What has become known by something that was done: the account's state and a notice, or why it failed. */
export interface Outcome {
  /**
   * Comes with every success here and never beside an error, so a failure leaves the last known
   * status in place.
   */
  readonly status?: SwarmXpStatus
  /** By which the account knows this computer, once they are linked. */
  readonly ownKey?: string | null
  /**
   * Refreshing gives none; linking, checking and claiming announce their result with it.
   */
  readonly notice?: string
  readonly error?: string
}

/** What can be done, one thing at a time. A model is checked by its id. */
export type RewardsWork = 'refresh' | 'link' | 'claim' | { readonly check: string }

export const SwarmXpFetchStatus = command<{}, Outcome>(
  'vantrel/SwarmXpFetchStatus',
  () =>
    settled(
      Effect.gen(function* () {
        // The cloud is asked first. If either step fails, the whole refresh fails and a status
        // already received is dropped.
        const status = yield* askCloud(SwarmXpStatus, 'Could not load seeding rewards.', 'GET', 'status')
        // Without a key the outcome holds an explicit null, which replaces an older key in the
        // model; a missing field would leave the old one standing.
        const { pubkeyHex = null } = yield* askHost('localModelGetSwarmXpIdentity')
        return { status, ownKey: pubkeyHex }
      }),
    ),
  { mode: 'switch' },
)

export const SwarmXpLinkKey = command<{ accountId: string }, Outcome>(
  'vantrel/SwarmXpLinkKey',
  (account) =>
    settled(
      Effect.gen(function* () {
        const signed = yield* askHost('localModelSignSwarmXpLink', account)
        // An answer with ok false is not a failed Effect, so it has to be caught by hand before
        // the cloud is asked.
        if (!signed.ok) return refused(signed, 'Could not sign seeder key.')
        const failure = 'Could not link seeder key.'
        const answer = yield* askCloud(SwarmXpLinkAnswer, failure, 'POST', 'link', { linkEvent: signed.linkEvent })
        // An ok without a status counts as failed too, since there would be nothing new to show.
        if (!answer.ok || !answer.status) return refused(answer, failure)
        return { status: answer.status, ownKey: signed.pubkeyHex, notice: 'Seeder key linked to this machine.' }
      }),
    ),
  { mode: 'queue' },
)

/** Proves that this computer has a file. The first time, the host reads all of it, which takes minutes for a large one. */
export const SwarmXpVerifyCheck = command<{ seederPubkey: string; btmh: string }, Outcome>(
  'vantrel/SwarmXpVerifyCheck',
  (wanted) =>
    settled(
      Effect.gen(function* () {
        // The two sentences tell the person whether the check never began or went wrong when the
        // proof was handed in.
        const notStarted = 'Could not start seeding check.'
        const challenge = yield* askCloud(SwarmXpChallenge, notStarted, 'POST', 'challenge', wanted)
        const proved = yield* askHost('localModelAnswerSwarmXpChallenge', challenge)
        if (!proved.ok) return refused(proved, 'Could not read local model file.')
        // The host's elapsedMs goes out as reportedBurstMs. The notice later shows the burstMs
        // from the cloud's answer, not this one.
        const { elapsedMs: reportedBurstMs, proofs, responseEvent } = proved.answer
        const answer = { challengeId: challenge.challengeId, proofs, responseEvent, reportedBurstMs }
        const failure = 'Seeding check failed.'
        const judged = yield* askCloud(SwarmXpProofAnswer, failure, 'POST', 'challenge/submit', answer)
        const { status } = judged
        // Decided by status, not by ok: a check that did not pass but brings a status still
        // updates the page and gives a notice, while one without a status becomes an error.
        return status ? { status, notice: checkNotice(judged, wanted.btmh) } : refused(judged, failure)
      }),
    ),
  { mode: 'queue' },
)

/**
 * A failed check wins over everything else. A pass without an award gives the time, such as "Check
 * passed in 840 ms.", and only an award speaks of XP.
 */
function checkNotice({ awardedEvent, burstMs = 0, ok, status }: SwarmXpProofAnswer, btmh: string): string {
  if (!ok) return 'Check failed on local model.'
  if (!awardedEvent) return `Check passed in ${burstMs} ms.`
  // Looked up by btmh because the check was asked for with that and no quest id. If the new status
  // lacks the quest, the sentence leaves out the amount.
  const quest = status?.quests.find((known) => known.btmh === btmh)
  return quest ? `Check passed and earned ${quest.awardXp} XP.` : 'Check passed and earned XP.'
}

export const SwarmXpClaimCredits = command<{}, Outcome>(
  'vantrel/SwarmXpClaimCredits',
  () =>
    settled(
      Effect.gen(function* () {
        const failure = 'Could not claim Pro credits.'
        const answer = yield* askCloud(SwarmXpClaimAnswer, failure, 'POST', 'claim', {})
        // A missing amount counts as 0, which is still a success, with the notice that nothing is
        // unclaimed. Only a missing status is an error.
        const { grantedMicros = 0, status } = answer
        if (!status) return refused(answer, failure)
        const granted = `Granted ${formatUsdMicros(grantedMicros)} in Pro credits for 30 days.`
        return { status, notice: grantedMicros > 0 ? granted : 'No unclaimed Pro credits yet.' }
      }),
    ),
  { mode: 'queue' },
)

/**
 * Moves the failure into the value, so a command ends with an Outcome either way: the failure "x"
 * becomes { error: "x" }.
 */
const settled = (work: Effect.Effect<Outcome, string>): Effect.Effect<Outcome> =>
  Effect.match(work, { onSuccess: (outcome) => outcome, onFailure: (error) => ({ error }) })

/**
 * The answer's own error text comes first; the fallback sentence stands in when there is none.
 */
const refused = ({ error }: { readonly error?: string }, failure: string): Outcome => ({
  error: trimmedTextOf(error) ?? failure,
})

/** Fails with a sentence for the person. */
const askCloud = <Shape extends Schema.ConstraintDecoder<unknown>>(
  shape: Shape,
  failure: string,
  method: 'GET' | 'POST',
  path: string,
  body?: object,
): Effect.Effect<Shape['Type'], string> =>
  Effect.mapError(askFor(shape, method, `/api/xp/swarm/${path}`, body), (error) => reasonOf(error, failure))

function reasonOf(error: HttpJsonError, failure: string): string {
  // A 200 can still end up here, because the body must also fit the shape after it has arrived.
  if (error.status !== 200) return failureText(error, 'plain', failure)
  // An answer that the page can't read. How it differs is for developers.
  logNonFatalError('swarm-rewards', error, failure)
  return failure
}
