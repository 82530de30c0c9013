import type { PaymentReceipt } from '#shared/contracts/wallet.ts'
import { firstWords } from '../labels.ts'

const SATS_PER_BITCOIN = 100_000_000

/** `25,000` */
export const satsText = (sats: number): string =>
  Math.trunc(Number.isFinite(sats) && sats > 0 ? sats : 0).toLocaleString('en-US')

/** `0.00025000 BTC` */
export const bitcoinText = (sats: number): string => {
  const whole = Math.trunc(Math.max(0, sats))
  return `${Math.floor(whole / SATS_PER_BITCOIN)}.${`${whole % SATS_PER_BITCOIN}`.padStart(8, '0')} BTC`
}

/** What a person has typed as an amount: `1,000` or `20 sats`. Undefined for all else, as for a part of a satoshi. */
export function parseSats(typed: string): number | undefined {
  const [, digits = ''] = /^([\d,]+)(?:\s*sats?)?$/i.exec(typed.trim()) ?? []
  const sats = Number(digits.replace(/,(?=\d{3}(?!\d))/g, ''))
  return sats > 0 && Number.isSafeInteger(sats) ? sats : undefined
}

/** Both ends of a long address. */
export function shortened(text: string, head: number, tail: number): string {
  const whole = text.trim()
  return whole.length <= head + tail + 1 ? whole : `${whole.slice(0, head)}…${whole.slice(-tail)}`
}

export function railName(rail: string): string {
  const name = rail.toLowerCase()
  if (name === 'lightning') return 'Lightning'
  return name === 'bitcoin' ? 'Bitcoin' : 'Spark'
}

/** Phones tell milliseconds. */
const FIRST_MILLISECONDS = 10 ** 10

/** `2026-12-30 17:05`, in UTC. */
export function receiptTime(timestamp: number): string {
  if (!(timestamp > 0)) return '—'
  const time = new Date(timestamp < FIRST_MILLISECONDS ? timestamp * 1000 : timestamp)
  return Number.isNaN(time.getTime()) ? '—' : time.toISOString().slice(0, 16).replace('T', ' ')
}

const outcomes = [
  { names: ['sent', 'completed', 'ok'], word: 'sent', state: 'done' },
  { names: ['received', 'settled'], word: 'received', state: 'done' },
  { names: ['pending'], word: 'pending', state: 'waiting' },
] as const

/** What became of a payment, and how that is shown. */
export function describeReceipt({ outcome, rail, reason = '' }: PaymentReceipt) {
  const name = outcome.toLowerCase()
  const failed = { word: name.includes('refused') ? 'blocked' : 'failed', state: 'failed' } as const
  const { state, word } = outcomes.find(({ names }) => names.some((known) => known === name)) ?? failed
  const isPayout = /stoba|payout|split/i.test(reason)
  return { state, title: isPayout ? 'Stoba payout' : `${railName(rail)} ${word}` }
}

const refusals: Readonly<Record<string, string>> = {
  not_ready: 'The wallet isn’t ready.',
  bad_amount: 'That is no amount.',
  over_fee_cap: 'Over the fee limit.',
  over_daily_limit: 'Over the daily limit.',
  expired: 'The invoice has expired.',
}

/** The wallet's rules name a verdict at the end of what they say. Other errors stay as they are. */
export const refusalText = (error: string): string => refusals[/\((\w+)\)$/.exec(error)?.[1] ?? ''] ?? error

const custodies = [
  { part: 'keychain', name: 'Keychain' },
  { part: 'keystore', name: 'Keystore' },
  { part: 'safe-storage', name: 'Safe storage' },
  { part: 'safe_storage', name: 'Safe storage' },
  { part: 'env', name: 'Dev seed' },
  { part: 'none', name: 'No seed' },
] as const

/** Who looks after the seed. */
export function custodyName(kind: string): string {
  const known = custodies.find(({ part }) => kind.toLowerCase().includes(part))
  return known?.name ?? (firstWords(kind, 2) || 'Custody')
}
