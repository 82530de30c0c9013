import { recordOf } from '#shared/json/fields.ts'

const named = { loop_id: 'rsi_tests', title: 'Faster tests' }
const calibration = {
  ...named,
  baseline_score_bps: 4250,
  unit_label: 'pass rate',
  cv_bps: 320,
  dev_case_count: 24,
  confirm_case_count: 12,
  vault_case_count: 12,
}

/** A reply with the card by which its loop is started. */
export const loopReply = `The benchmark is ready.\n\n\`\`\`vx-rsi-calibration\n${JSON.stringify(calibration)}\n\`\`\``

/** The cloud with that loop: does what it is asked, and tells how the loop stands then. Once started, it spends all it may. */
export function openLoopCloud() {
  let loop = { ...named, status: 'ready', monthly_cap_usd_micros: 40_000_000, spent_usd_micros: 3_200_000 }
  return (path: string, body: unknown): object | undefined => {
    const { action = '', input } = recordOf(body) ?? {}
    if (path !== '/api/v1/invoke' || !String(action).startsWith('vantrel.rsi.')) return
    const { auto_resume, monthly_cap_usd_micros: cap } = recordOf(input) ?? {}
    if (typeof cap === 'number') loop = { ...loop, monthly_cap_usd_micros: cap }
    if (/\.(?:start|resume)$/.test(String(action)) || auto_resume) loop = { ...loop, status: 'active' }
    if (String(action).endsWith('.pause')) {
      loop = { ...loop, status: 'paused_user', spent_usd_micros: loop.monthly_cap_usd_micros }
    }
    return { result: loop }
  }
}
