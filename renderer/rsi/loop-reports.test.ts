/*
 * Checks how replies turn into loop records and cards, and how money, budget tiers and links are
 * formatted. The helpers below build assistant messages whose tool outputs or text blocks carry
 * reports as JSON. These go through replyReports for cards or findLatestRsiLoop for the folded
 * loop, so the parsers are tested through these two and not called directly.
 */
import { expect, test } from 'vitest'
import type { AppMessage } from '../app/model/transcript.ts'
import { formatRsiUsd, nextRsiBudgetCapStep, rsiBudgetMeter, safeRsiHref } from './formats.ts'
import { findLatestRsiLoop, replyReports } from './reply-reports.ts'

/**
 * Each tuple becomes one finished command, with its records printed one per line. Two or more
 * records are no longer a single JSON text, so they also exercise the line-by-line reading of an
 * output.
 */
const reply = (
  text: string,
  ...outputs: readonly (readonly [command: string, ...records: object[]])[]
): AppMessage => ({
  id: 'r',
  role: 'assistant',
  text,
  rawText: text,
  errorText: '',
  startedAtMs: 0,
  durationMs: null,
  streaming: false,
  fadeActive: false,
  activity: outputs.map(([command, ...records], index) => ({
    id: String(index),
    kind: 'command',
    command,
    output: records.map((record) => JSON.stringify(record)).join('\n'),
  })),
})
const block = (kind: string, record: object) => `\`\`\`vx-rsi-${kind}\n${JSON.stringify(record)}\n\`\`\``

const promotion = {
  schema: 'vantrel.rsi.promotion-receipt.v1',
  loop_id: 'rsi_a',
  promotion_id: 'p1',
  admitted: true,
  spent_usd_micros: 300_000,
  previous_score_bps: 4000,
  new_champion_score_bps: 4250,
  confirm_delta_bps: 250,
  promoted_artifact_ref: 'https://git.example/pull/12',
}

test('the reports of a conversation add up to its loop, each experiment once', () => {
  const onboarded = {
    loop: { loop_id: 'rsi_a', title: 'A' },
    baseline_score_bps: 4000,
    budget: { monthly_cap_usd_micros: 25e6 },
  }
  // The promotion p1 comes back in a later status answer, as happens when a status is asked for
  // twice, and must count once. The rejected p2 is a run of its own.
  const messages = [
    reply('', ['rsi.rsi_onboard', onboarded], ['rsi_rsi_start', { loop_id: 'rsi_a' }]),
    reply('', ['rsi.rsi_status', promotion]),
    reply('', [
      'rsi.rsi_status',
      promotion,
      { ...promotion, promotion_id: 'p2', admitted: false, new_champion_score_bps: 1 },
    ]),
  ]
  const loop = findLatestRsiLoop(messages)
  // Both runs cost 300,000, hence 600,000 spent and two runs. Only p1 was admitted, so the
  // champion stays at 4250, shown as 42.5%, and the score of 1 in p2 is ignored.
  expect(loop).toMatchObject({
    loopId: 'rsi_a',
    title: 'A',
    status: 'active',
    monthlyCapUsdMicros: 25_000_000,
    baselineFormatted: '40%',
    championFormatted: '42.5%',
    deltaFormatted: '+2.5%',
    promotionsCount: 1,
    totalRunsCount: 2,
    spentUsdMicros: 600_000,
    promotedOutputs: [{ kind: 'pr', label: 'PR #12', href: 'https://git.example/pull/12' }],
  })
  // A growing reply that tells nothing new leaves it the same record.
  expect(findLatestRsiLoop([...messages, reply('And')])).toBe(loop)
  // This cutoff names no loop, so it applies to the one already known, and its threshold becomes
  // the monthly cap.
  const full = { _card: 'rsi_cutoff', reason_kind: 'monthly_cap', threshold_usd_micros: 200e6 }
  expect(findLatestRsiLoop([...messages, reply('', ['rsi.rsi_status', full])])?.monthlyCapUsdMicros).toBe(200e6)
  // Another loop id starts a new record: the 600,000 spent by the first loop must not carry over.
  const other = reply('', ['rsi.rsi_status', { loop_id: 'rsi_b', status: 'paused_user' }])
  expect(findLatestRsiLoop([...messages, other])).toMatchObject({
    loopId: 'rsi_b',
    status: 'paused_user',
    spentUsdMicros: 0,
  })
})

test('files and pages that an agent reads draw no cards', () => {
  // The second command contains "rsi_" but does not begin with it, and only the beginning of a
  // command decides whether its output counts.
  const read = reply('The version is 2.', ['cat README.md', promotion], ['WebFetch https://a.b/rsi_', promotion])
  expect([replyReports(read), findLatestRsiLoop([read])]).toEqual([
    { text: read.text, calibrations: [], receipts: [] },
    null,
  ])
})

test('blocks become cards and leave the text, unless they can not be read', () => {
  const calibration = block('calibration', { loop_id: 'rsi_a', cv_bps: 900, selected_monthly_cap_usd_micros: 37.5e6 })
  // The block is of the promotion kind, yet its reason begins with "cutoff_", which must win. The
  // free wording "The floor" is normalized to reserve_floor and ends up in the key.
  const cutoff = block('promotion', { loop_id: 'rsi_a', reason: 'cutoff_tripped', reason_kind: 'The floor' })
  const told = replyReports(reply(`Before\n\n${calibration}\n\nAfter\n${cutoff}`))
  // Taking out the first block leaves four line breaks in a row, which shrink to two.
  expect(told.text).toBe('Before\n\nAfter')
  expect(told.calibrations[0]?.card).toMatchObject({ cvPassed: false, selectedMonthlyCapUsdMicros: 37_500_000 })
  expect(told.receipts[0]).toMatchObject({ key: 'cutoff:rsi_a:reserve_floor', card: { kind: 'cutoff_paused' } })

  // With its closing fence, an unreadable block stays in the text. Without one, while the reply
  // still streams, it is hidden so that half-written JSON does not show.
  const broken = '```vx-rsi-promotion\n{"loop_id":'
  expect(replyReports(reply(`${broken}\n\`\`\``)).text).toContain('loop_id')
  expect(replyReports({ ...reply(`So: ${broken}`), streaming: true }).text).toBe('So:')
})

test('money is told to the cent, and a cap grows by the steps that people choose', () => {
  // 5000 millionths are half a cent and round up, 4999 round down. NaN and negative amounts show
  // as zero.
  expect([1_234_567_890, 5000, 4999, Number.NaN, -1].map((micros) => formatRsiUsd(micros))).toEqual([
    ...['$1,234.57', '$0.01', '$0.00', '$0.00', '$0.00'],
  ])
  expect([10e6, 37.5e6].map((micros) => formatRsiUsd(micros, { compactWholeDollars: true }))).toEqual(['$10', '$37.50'])
  // A cap equal to a preset moves on to the next one, a fraction just under 50 million counts as
  // 50 million, and above the last preset the step is 50 million.
  expect([0, 10e6, 49_999_999.6, 200e6].map(nextRsiBudgetCapStep)).toEqual([10e6, 25e6, 200e6, 250e6])
  // 7 of 10 reaches the 70% warning. The status outranks the ratio in the next two rows, and a cap
  // of zero with an active loop stays normal.
  const tiers = (
    [
      [7, 10, 'active'],
      [1, 10, 'conserving_85'],
      [0, 0, 'paused_cutoff'],
      [5, 0, 'active'],
    ] as const
  ).map(([spent, cap, status]) => rsiBudgetMeter(spent, cap, status).tier)
  expect(tiers).toEqual(['warn_70', 'conserve_85', 'capped_100', 'normal'])
})

test('cards link only to the web and to the site itself', () => {
  // Browsers drop tabs and read a backslash as a slash in web addresses, so the fourth and fifth
  // entries would lead to another host just like the third.
  const addresses = ['/a', 'https://a.b/c', '//a.b', '/\t/a.b', '/\\a.b', 'javascript:alert(1)', 'https://a b', 1]
  expect(addresses.filter(safeRsiHref)).toEqual(['/a', 'https://a.b/c'])
})
