/*
 * Draws a known rewards status as a header with buttons, figures, models, grants and this
 * machine's key. It keeps no state of its own: everything comes in through props, and a click only
 * hands a RewardsWork to onBegan. The owner passes that work back in, which makes the matching
 * button show that it is loading and disables the others until work is null again.
 */
import type { ComponentChildren } from 'preact'
import type { SwarmXpGrant, SwarmXpQuest, SwarmXpStatus } from '#shared/contracts/swarm-xp.ts'
import { formatUsdMicros } from '../../base/format.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Button, type ButtonLook } from '../../ui/primitives/button.tsx'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import type { RewardsWork } from '../rewards-commands.ts'
import { grantTitle, shortQuestTitle } from './reward-titles.ts'

/**
 * The card hands these props on to its Begin buttons by spreading, so a new prop that shares a
 * name with one of BeginProps would reach each button.
 */
interface SeedingRewardsCardProps {
  readonly status: SwarmXpStatus
  /**
   * Null when the host has named no key; the card then counts as not linked.
   */
  readonly ownKey: string | null
  /** Meanwhile nothing else can be begun. */
  readonly work: RewardsWork | null
  readonly notice: string | null
  readonly error: string | null
  readonly onBegan: (work: RewardsWork) => void
}

/**
 * Grants are cut to the first five in the order the status lists them; nothing is sorted here.
 */
const MOST_GRANTS = 5
const DAY_MS = 86_400_000
/**
 * Only the first 12 characters of the key are shown, enough to tell one from another in a narrow
 * row.
 */
const KEY_START = 12

/**
 * An idle ring means "not yet", not "failed". Only a revoked grant gets the alert tone, and its
 * row sets that itself.
 */
const ringIf = (isOk: boolean): StatusRingProps => ({ state: isOk ? 'semantic' : 'idle' })

export const RewardsCard = (props: SeedingRewardsCardProps) => {
  const { error, notice, ownKey, status } = props
  const { claimableRewardMicros, epoch, grants, quests, verifiedAwardsCount } = status
  // Having a key is not enough: the account must list it as well. Until then the Verify buttons
  // are disabled and the header offers to link. The check for null also lets TypeScript treat
  // ownKey as text wherever isLinked is true, as in the key row.
  const isLinked = ownKey !== null && status.linkedSeederPubkeys.includes(ownKey)
  // What other computers of the account have earned can be claimed here, too.
  const canClaim = claimableRewardMicros > 0
  // The look of the lesser buttons. Link key takes it only when there is something to claim, so
  // that one button stands out; spreading false adds nothing and leaves the default look. It has
  // to be spread after props to win over them.
  const quiet = { color: 'secondary', variant: 'outline' } as const
  return (
    <>
      <header class="vx-rewards-head">
        <h2>Seeding rewards</h2>
        {epoch && <p>{epoch}</p>}
        {!isLinked && (
          <Begin {...props} {...(canClaim && quiet)} begins="link" testId="swarm-xp-link-btn">
            Link key
          </Begin>
        )}
        {canClaim && (
          <Begin {...props} begins="claim" testId="swarm-xp-claim-btn">
            Claim {formatUsdMicros(claimableRewardMicros)}
          </Begin>
        )}
        <Begin {...props} {...quiet} begins="refresh" testId="swarm-xp-refresh-btn">
          Refresh
        </Begin>
      </header>
      {error && <Alert color="danger" description={error} testId="swarm-xp-error" />}
      {notice && <Alert className="vx-rewards-notice" description={notice} testId="swarm-xp-notice" />}
      <Figures status={status} />
      {quests.length > 0 && (
        <SettingsSection
          title="Seeded models"
          testId="swarm-xp-models-section"
          rows={quests.map((quest, index) => (
            <Row
              key={quest.questId}
              size="settings"
              ring={ringIf(quest.awarded)}
              pair={{ primary: shortQuestTitle(quest.title), muted: questText(quest) }}
              hint={{
                id: `swarm-xp-hint-quest-${index}`,
                name: 'Model check',
                sentence: 'Verifies local model blocks to earn seeding XP.',
              }}
              testId="swarm-xp-quest-row"
              control={
                <Begin
                  {...props}
                  {...quiet}
                  size="xs"
                  begins={{ check: quest.btmh }}
                  disabled={!isLinked}
                  testId="swarm-xp-verify-btn"
                >
                  Verify
                </Begin>
              }
            />
          ))}
        />
      )}
      {grants.length > 0 && (
        <SettingsSection
          title="Recent grants"
          testId="swarm-xp-grants-section"
          rows={grants
            .slice(0, MOST_GRANTS)
            .map((grant) => (
              <Row
                key={grant.grantId}
                size="settings"
                ring={{ state: 'semantic', tone: grant.revoked ? 'alert' : 'ok' }}
                pair={{ primary: grantTitle(grant), muted: grantText(grant) }}
              />
            ))}
        />
      )}
      <SettingsSection
        title="Machine"
        testId="swarm-xp-machine-section"
        rows={
          <>
            <Row
              size="settings"
              ring={ringIf(isLinked)}
              pair={{ primary: 'Seeder key', muted: isLinked ? ownKey.slice(0, KEY_START) : 'Not linked' }}
              hint={{ id: 'swarm-xp-hint-key', sentence: 'Links this machine to your seeding progress.' }}
              testId="swarm-xp-key-row"
            />
            <Row
              size="settings"
              ring={ringIf(verifiedAwardsCount > 0)}
              pair={{
                primary: 'Verified awards',
                muted: verifiedAwardsCount > 0 ? `${verifiedAwardsCount} verified` : 'None yet',
              }}
              hint={{
                id: 'swarm-xp-hint-awards',
                name: 'Awards',
                sentence: 'Signed weekly seeding awards counted toward Pro credits.',
              }}
            />
          </>
        }
      />
    </>
  )
}

/**
 * Takes work and onBegan from the card's props, so the rule that one thing runs at a time is kept
 * in one place for all the buttons.
 */
interface BeginProps extends Pick<SeedingRewardsCardProps, 'work' | 'onBegan'>, ButtonLook {
  /**
   * Both what a click asks for and what the button compares with the running work.
   */
  readonly begins: RewardsWork
  /**
   * A reason of the button's own, such as an unlinked key; it adds to the block while work is
   * running.
   */
  readonly disabled?: boolean
  readonly testId: string
  readonly children: ComponentChildren
}

const Begin = ({ begins, children, color, disabled, onBegan, size = 'sm', testId, variant, work }: BeginProps) => {
  // Checks are compared by id, because each render makes a new { check } object and === would
  // never match. With work null, typeof still says "object", so work?.check gives undefined and
  // the button is not loading. A check against "refresh" falls to === and is false, too.
  const isSame = typeof begins === 'object' && typeof work === 'object' ? begins.check === work?.check : begins === work
  return (
    <Button
      color={color}
      size={size}
      testId={testId}
      variant={variant}
      loading={isSame}
      disabled={disabled || work !== null}
      onClick={() => onBegan(begins)}
    >
      {children}
    </Button>
  )
}

const Figures = ({ status }: Pick<SeedingRewardsCardProps, 'status'>) => {
  // Reads only numbers that the status already holds; nothing is added up here.
  const { claimableRewardMicros: claimable, creditBalanceUsdMicros: balance, nextLevelThresholdXp, totalXp } = status
  // With something to claim, the line below the balance names that amount instead of the plain
  // label.
  const isClaimable = claimable > 0
  return (
    <dl class="vx-rewards-figures">
      <div data-testid="swarm-xp-level-row">
        <dt>Level {status.level}</dt>
        <dd>{nextLevelThresholdXp > totalXp ? `${totalXp} / ${nextLevelThresholdXp} XP` : `${totalXp} XP`}</dd>
        <dd class="vx-rewards-progress" aria-hidden="true" style={`--done: ${percentOf(status.progressRatio)}%`} />
      </div>
      <div data-testid="swarm-xp-credits-row">
        <dt>{formatUsdMicros(balance)}</dt>
        <dd>{isClaimable ? `${formatUsdMicros(claimable)} ready` : 'Pro credits'}</dd>
      </div>
      <div>
        <dt>
          {formatUsdMicros(status.monthlyEarnedMicros)} <small>/ {formatUsdMicros(status.monthlyCapMicros)}</small>
        </dt>
        <dd>Earned this month</dd>
      </div>
    </dl>
  )
}

/**
 * Keeps the bar between 0 and 100 whatever the ratio: 0.456 gives 46, 1.3 gives 100 and -0.2 gives
 * 0.
 */
const percentOf = (ratio: number) => Math.round(100 * Math.min(1, Math.max(0, ratio)))

/**
 * An awarded quest drops its count: "2/3 checks · +50 XP" becomes "Awarded · +50 XP".
 */
const questText = ({ awarded, awardXp, minPasses, passCount }: SwarmXpQuest) =>
  `${awarded ? 'Awarded' : `${passCount}/${minPasses} checks`} · +${awardXp} XP`

/**
 * The days are the whole span from grant to expiry, not what is left of it: 2,592,000,000 ms
 * divided by DAY_MS is 30 days. A revoked grant shows neither amount nor days.
 */
const grantText = ({ amountMicros, expiresAtMs, grantedAtMs, revoked }: SwarmXpGrant) =>
  revoked ? 'Revoked' : `+${formatUsdMicros(amountMicros)} · ${Math.round((expiresAtMs - grantedAtMs) / DAY_MS)} days`
