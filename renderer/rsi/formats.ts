import { type RsiLoopStatus, rsiMoney } from './records.ts'

const finite = (value: number) => (Number.isFinite(value) ? value : 0)
const notNegative = (value: number) => Math.max(0, finite(value))

export interface RsiUsdOptions {
  readonly approx?: boolean
  /** `$10` in place of `$10.00`. */
  readonly compactWholeDollars?: boolean
}

/** Millionths of a US dollar as `$1,234.57`. */
export function formatRsiUsd(micros: number, { approx, compactWholeDollars }: RsiUsdOptions = {}): string {
  const cents = Math.round(notNegative(Math.round(finite(micros))) / 10_000)
  const digits = compactWholeDollars && cents % 100 === 0 ? 0 : 2
  const amount = (cents / 100).toLocaleString('en-US', { minimumFractionDigits: digits, maximumFractionDigits: digits })
  return `${approx ? '~' : ''}$${amount}`
}

/** From hundredths: `42.5`, `42`. */
const hundredths = (value: number) => (value / 100).toFixed(1).replace(/\.0$/, '')

/** Hundredths of a percent, or of a millisecond, with their unit: `42.5%`, `123.4 ms`, `42.5% pass rate`. */
export function formatRsiScoreBps(score: number, unitLabel = ''): string {
  const unit = unitLabel.trim()
  const value = hundredths(finite(score))
  if (unit === 'ms' || unit === 'p95_ms') return `${value} ms`
  return !unit || unit.includes('%') || unit.toLowerCase() === 'bps' ? `${value}%` : `${value}% ${unit}`
}

export function formatRsiDeltaBps(delta: number): string {
  const change = finite(delta)
  if (change === 0) return '0%'
  return `${change < 0 ? '−' : '+'}${hundredths(Math.abs(change))}%`
}

export function formatRsiPValue(p = Number.NaN): string {
  if (!Number.isFinite(p) || p < 0) return '0.01'
  return p < 0.001 ? '<0.001' : String(Number(p.toFixed(3)))
}

/** The next higher monthly cap that a person would choose. */
export function nextRsiBudgetCapStep(cap: number): number {
  const now = notNegative(Math.round(finite(cap)))
  return rsiMoney.capPresets.find((preset) => preset > now) ?? now + rsiMoney.stepAbovePresets
}

export interface RsiBudgetMeter {
  readonly tier: 'normal' | 'warn_70' | 'conserve_85' | 'capped_100'
  /** May be above 1. */
  readonly usageRatio: number
  /** 0 to 100. */
  readonly clampedPct: number
  readonly strokeVar: string
  readonly tierNote: string | null
}

/** How much of a month's money is spent, and what the loop does about it. */
export function rsiBudgetMeter(spent: number, monthlyCap: number, status: RsiLoopStatus): RsiBudgetMeter {
  const [used, cap] = [notNegative(spent), notNegative(monthlyCap)]
  const usageRatio = cap > 0 ? used / cap : 0
  const clampedPct = Math.min(100, usageRatio * 100)
  const warning = 'var(--vx-sem-warn)'
  if (status === 'paused_cutoff' || (cap > 0 && used >= cap)) {
    const tierNote = '100% cap reached'
    return { tier: 'capped_100', usageRatio, clampedPct: 100, strokeVar: 'var(--vx-sem-alert)', tierNote }
  }
  if (status === 'conserving_85' || usageRatio >= 0.85) {
    return { tier: 'conserve_85', usageRatio, clampedPct, strokeVar: warning, tierNote: '85% cadence conserving' }
  }
  if (usageRatio >= 0.7) {
    return { tier: 'warn_70', usageRatio, clampedPct, strokeVar: warning, tierNote: '70% cap warning' }
  }
  return { tier: 'normal', usageRatio, clampedPct, strokeVar: 'var(--vx-ink-primary)', tierNote: null }
}

/** An address that a card may link to: a path of this site, or one of the web. */
export function safeRsiHref(value: unknown): string | undefined {
  const address = typeof value === 'string' ? value.trim() : ''
  const isPath = /^\/(?![/\\])[^\t\r\n]*$/.test(address)
  return isPath || (/^https?:\/\/\S+$/i.test(address) && URL.canParse(address)) ? address : undefined
}

/** The number in `#12` or `…/pull/12`. */
export function rsiPrNumberFromRef(ref = ''): number | undefined {
  const number = Number(/(?:#|\/pull\/)(\d+)\b/i.exec(ref)?.[1])
  return Number.isSafeInteger(number) && number > 0 ? number : undefined
}
