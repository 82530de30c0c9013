/*
 * Turns what happens on the earning page into the next model and the requests to send. A click
 * begins a named piece of work and returns a command, whose answer comes back as a Settled message
 * that ends the same work, sets a notice and asks for fresh data. The change travels along with
 * its answer, because both halves derive the work name from it.
 */
import { set } from '#platform/page/index.ts'
import { ClaimSwarmXp, type PreferenceChange, UpdateEarnPrefs } from '../commands.ts'
import { formatCents, microsToCents } from '../labels.ts'
import { type EarnMessages, type MeshHandlers, type MeshPageModel, Msg, type Work } from '../page-shape.ts'
import type { MeshEarnStatus } from '../records.ts'
import { begin, end, failure, info, load, loaded, success } from '../steps.ts'

export const earnHandlers: MeshHandlers<EarnMessages> = {
  SettledEarnStatus: (model, { answer }) => loaded(model, 'earn', answer, (earn) => ({ earn })),

  ChangedPreferences: (model, change) => [
    begin(model, workOf(change)),
    UpdateEarnPrefs(change).as((answer) => Msg.SettledEarnPrefs({ change, answer })),
  ],
  // A failed save leaves `earn` as it was and shows the error. The reload follows in either case.
  SettledEarnPrefs: (model, { change, answer: { value, error } }) => {
    // Only an explicit `false` counts as a pause. A class change leaves `enabled` undefined and
    // gets the general text.
    const saved = change.enabled === false ? info('Earn mode paused.') : success('Earn preferences saved.')
    const ended = end(model, workOf(change), value ? saved : failure(error))
    // Built on `ended`, so that the finished work and the notice are kept. Classes that the saved
    // preferences don't mention stay as they were, and `earning` itself waits for the reload.
    const earn = value && ended.earn ? withPreferences(ended.earn, value.preferences) : ended.earn
    return load(set(ended, { earn }), 'earn', 'overview')
  },

  ClickedClaimRewards: (model) => [
    begin(model, 'claim'),
    ClaimSwarmXp().as((answer) => Msg.SettledClaimRewards({ answer })),
  ],
  SettledClaimRewards: (model, { answer: { value, error } }) => {
    // `??` lets a claimed amount of 0 stand and moves on only when a field is absent. 2,500,000
    // claimed micros make 250 cents, so the notice says $2.50.
    const cents = value?.claimedCents ?? microsToCents(value?.claimedMicros ?? value?.grantedMicros ?? 0)
    const got = cents > 0 ? `Claimed ${formatCents(cents)} in credits.` : 'Rewards synced.'
    // An answer can bring a value that carries an error of its own, and that counts as a failure
    // too.
    const reason = error ?? value?.error
    return load(end(model, 'claim', reason ? failure(reason) : success(got)), 'earn', 'credits')
  },

  ToggledActivityItem: (model, { id }) => set(model, { openActivityId: model.openActivityId === id ? null : id }),
}

/**
 * The keys are joined with commas, so the name fits a switch's `class:` name only when the change
 * holds one class, as those from the tab do: `{ stoba: true }` gives `class:stoba`.
 */
const workOf = ({ classes }: PreferenceChange): Work => (classes ? `class:${Object.keys(classes)}` : 'earning')

/** Shows at once what the cloud has just agreed to. */
const withPreferences = (earn: MeshEarnStatus, preferences: MeshEarnStatus['preferences']): MeshEarnStatus => ({
  ...earn,
  preferences,
  classes: earn.classes.map((known) => ({ ...known, enabled: preferences.classes[known.id] ?? known.enabled })),
})

/** Whether the account's computers work for others. Undefined while nothing has told. */
export const isEarning = ({ earn, overview }: MeshPageModel): boolean | undefined =>
  earn?.earning ?? overview?.account?.earning
