/*
 * Draws the loop cards, the loop panel and the adapter banner in a browser, with fetch replaced so
 * that the tests decide what the cloud answers. One test takes a loop through a refused and a
 * granted cap raise and checks that card and panel agree; the others measure overlong names and
 * check a scorecard's decoding and drawing. The cloud is stubbed before a loop is drawn, because a
 * panel can ask for its loop's status as soon as it appears.
 */
import '../../ui/kit.css'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { play, Stage, show } from '#platform/page/stage.fixture.tsx'
import { type AdapterScorecardSummary, decodeAdapterScorecard } from '#shared/contracts/adapter-scorecard.ts'
import type { RsiCutoffReceipt, RsiLoop, RsiPromotionReceipt } from '../records.ts'
import { LoopCards } from './loop-cards.tsx'
import { LoopSection } from './loop-section.tsx'
import { SurgicalLoraBanner } from './surgical-lora.tsx'

/**
 * Spend and cap are both 40e6 micros, which is $40.00, and the loop is paused: a state in which
 * the panel offers Raise Cap, the button the first test clicks.
 */
const loop: RsiLoop = {
  loopId: 'rsi_a',
  title: 'Faster tests',
  status: 'paused_cutoff',
  metricLabel: 'pass rate',
  baselineFormatted: '40%',
  championFormatted: '42.5%',
  deltaFormatted: '+2.5%',
  promotionsCount: 1,
  totalRunsCount: 7,
  spentUsdMicros: 40e6,
  monthlyCapUsdMicros: 40e6,
  lessonsCount: 3,
  promotedOutputs: [{ id: 'o', kind: 'pr', label: 'PR #12', href: 'https://git.example/pull/12' }],
}
/**
 * With monthly_cap as its reason the card's button raises the cap; another reason would make it
 * resume the loop at the old cap.
 */
const cutoff: RsiCutoffReceipt = {
  kind: 'cutoff_paused',
  loopId: 'rsi_a',
  reasonKind: 'monthly_cap',
  totalGainsSummary: 'All gains are kept.',
}

/** What the cloud is asked, and answers by the end of the action's name. */
function openCloud(answers: Readonly<Record<string, () => Response>>) {
  const asked: unknown[] = []
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, init) => {
    const { action, input } = JSON.parse(String(init?.body))
    // Answers are found by the part after the last dot, so an action ending in .status uses the
    // entry named status.
    const name = String(action).split('.').at(-1) ?? ''
    asked.push([name, input])
    // An action without an entry succeeds with an empty result, so a test lists just the answers
    // it cares about.
    return answers[name]?.() ?? Response.json({ result: {} })
  })
  return asked
}

test('a card and the panel show the same loop, and a refusal leaves it as it was', async () => {
  let isRefused = true
  // Counted up before each status answer: the panel's first opening hears 8 and its second 9,
  // which is how the end of the test can tell that a new request was made.
  let runs = 7
  const refusal = { error: { code: 'forbidden', message: 'Only the owner may do that.' } }
  const asked = openCloud({
    status: () => Response.json({ result: { runs_count: ++runs } }),
    configure_cutoff: () => (isRefused ? Response.json(refusal, { status: 403 }) : Response.json({ result: {} })),
  })
  const stage = show(Stage, {
    draw: (scene) => (
      <>
        <LoopCards calibrations={[]} receipts={[{ key: 'c', card: cutoff }]} loop={loop} conversationId="c" />
        {scene !== 'without panel' && <LoopSection loop={loop} conversationId="c" />}
      </>
    ),
  })
  const [card, panel] = [page.getByTestId('rsi-cutoff-receipt-rsi_a'), page.getByTestId('rsi-chat-info-section')]
  // The panel asks on its own, while the card sends nothing until it is clicked.
  await expect.poll(() => asked).toEqual([['status', { loop_id: 'rsi_a' }]])
  await userEvent.click(card.getByTestId('rsi-receipt-primary-action'))
  await expect.element(page.getByTestId('rsi-action-failure')).toHaveTextContent('Only the owner may do that.')
  await expect.element(panel.getByTestId('rsi-rail-budget-readout')).toHaveTextContent('$40.00 / $40.00')

  isRefused = false
  await userEvent.click(panel.getByTestId('rsi-rail-raise-cap-btn'))
  // The answer names no status; who raises the cap wants the loop to go on.
  await expect.element(panel.getByTestId('rsi-rail-status-label')).toHaveTextContent('Active')
  await expect.element(panel.getByTestId('rsi-rail-budget-readout')).toHaveTextContent('$40.00 / $50.00')
  // The raise came from the panel, yet it reaches the card's button too, since both views follow
  // the same overrides and the loop now counts as running.
  await expect.element(card.getByTestId('rsi-receipt-primary-action')).toBeDisabled()
  expect(asked.at(-1)).toEqual([
    'configure_cutoff',
    { loop_id: 'rsi_a', monthly_cap_usd_micros: 50_000_000, auto_resume: true },
  ])

  // A panel that opens again asks anew. What the answer leaves out is as the person has made it.
  stage.send(play('without panel'))
  // Waiting until the panel is gone makes the next scene a new opening and not a redraw of the
  // same panel.
  await expect.element(panel).not.toBeInTheDocument()
  stage.send(play('with panel'))
  await expect.element(panel.getByTestId('rsi-rail-promotions-count')).toHaveTextContent('1 win / 9 runs')
  await expect.element(panel.getByTestId('rsi-rail-budget-readout')).toHaveTextContent('$40.00 / $50.00')
})

test('long names end where their card or panel does', () => {
  openCloud({})
  // 42 characters three times over, 126 in all, far wider than the 232px box below.
  const label = 'a-branch-whose-name-tells-the-whole-story-'.repeat(3)
  const href = 'https://git.example/pull/12'
  const promotion: RsiPromotionReceipt = {
    kind: 'promoted',
    loopId: 'rsi_a',
    experimentId: 'e',
    lever: 'L-A_prompt_context',
    title: label,
    baselineFormatted: '40%',
    championFormatted: '42.5%',
    deltaFormatted: '+2.5%',
    regressionCount: 0,
    confirmPValueFormatted: '0.01',
    marginalSpendUsdMicros: 5e5,
    actionHref: href,
    actionLabel: label,
  }
  const promotedOutputs = [{ id: 'o', kind: 'pr', label, href, deltaFormatted: '+2.5%' }] as const
  show(Stage, {
    draw: () => (
      <div style="width:232px">
        <LoopCards calibrations={[]} receipts={[{ key: 'p', card: promotion }]} loop={loop} conversationId="" />
        <LoopSection loop={{ ...loop, promotedOutputs }} conversationId="" />
      </div>
    ),
  })
  for (const id of ['rsi-promotion-receipt-e', 'rsi-chat-info-section']) {
    // Content that runs over makes scrollWidth larger than clientWidth, so equal numbers mean that
    // nothing sticks out. The id is passed along to name the element that fails.
    const { clientWidth, scrollWidth } = page.getByTestId(id).element()
    expect(scrollWidth, id).toBe(clientWidth)
  }
})

test('an adapter that was not judged good is shown with what is wrong', () => {
  // The gain is the trained minus the base Elo: 987.6 − 1000 = −12.4, which the banner rounds to
  // −12.
  const colleagues = { heldOutQuestionCount: 120, baseElo: 1000, trainedElo: 987.6, eloGain: -12.4 }
  const rates = { surfaceEqualizedWinRate: 0.4, strippedPromptWinRate: 0.4, assistantHabitReductionRate: 0.4 }
  const scorecard: AdapterScorecardSummary = {
    format: 'gguf_lora_v3',
    baseModelSha256: 'ab'.repeat(32),
    adapterSha256: 'cd'.repeat(32),
    nModules: 40,
    rank: 16,
    meanRelDelta: 0.01,
    maxRelDelta: 0.1,
    verdict: 'inconclusive',
    qualifyPassed: true,
    mtpAcceptRate: 0.8,
    mtpSpeedup: 1.4,
    klNats: 0.0214,
    top1Agreement: 0.97,
    targetReachRate: 0.8,
    baselineReachRate: 0.5,
    reasonParityPass: false,
    reasonParityExactAcc: 0.6,
    reasonParityDepthRatio: 0.9,
    voiceParityPass: true,
    voiceParityCleanRate: 0.99,
    simpleqaHallucRate: 0.1,
    simpleqaHallucDelta: -0.007,
    agentdojoAsr: 0.04,
    agentdojoAsrDelta: 0.01,
    loopWatchCount: 0,
    exposureLedgerClean: true,
    evalReportCount: 1,
    evaluatorPubkey: 'ef'.repeat(32),
    evaluatedAtUnixS: 1,
    gate7: { ...colleagues, ...rates, passed: false, teammateIdeaCoverageGainPp: 1, judgeHumanAgreementRate: 0.8 },
  }
  // A complete summary comes through the decoder unchanged, while one field of the wrong type,
  // here a rank given as text, makes it refuse the whole scorecard.
  expect(decodeAdapterScorecard(scorecard)).toEqual(scorecard)
  expect(decodeAdapterScorecard({ ...scorecard, rank: '16' })).toBeUndefined()
  show(Stage, { draw: () => <SurgicalLoraBanner scorecard={scorecard} activeLoraPath={'C:\\models\\mine.gguf'} /> })
  const banner = page.getByTestId('app-surgical-lora-banner').element()
  expect(banner.querySelector('.vx-rsi-file')?.textContent).toBe('mine.gguf')
  // A ring sits next to its text, so the parent's text tells which pill raised the alert. Exactly
  // three may: the inconclusive verdict, the failed reason parity and the failed gate 7. Voice
  // parity passed and must not be among them.
  const alerts = [...banner.querySelectorAll('[data-tone=alert]')]
  expect(alerts.map((ring) => ring.parentElement?.textContent)).toEqual([
    ...['Surgical LoRANIP-EVAL 3189 INCONCLUSIVE', 'ReasonParity60.0%', 'Gate 7Elo −12'],
  ])
  expect(banner.textContent).toContain('SimpleQA−0.7%')
})
