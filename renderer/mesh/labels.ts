/*
 * Turns tiers, amounts, times and messages into the short texts that the mesh pages show. The
 * functions keep no state, and the current time is passed in, so the same input gives the same
 * text.
 */
import { MeshPrivacyTier } from '../cloud/contract/mesh-records.ts'

export const meshModeLabel: Readonly<Record<MeshPrivacyTier, string>> = {
  auto: 'Auto mesh',
  private: 'Private fleet',
  'hardened-os': 'Tier 2 Hardened OS',
  'bare-metal': 'Tier 3 Bare metal',
  tee: 'Tier 4 Confidential GPU',
}

const tiers = MeshPrivacyTier.literals
/** For a select. */
export const tierItems = tiers.map((value) => ({ value, label: meshModeLabel[value] }))
/**
 * A select hands back a plain string; one that is no known tier becomes 'auto'.
 */
export const tierOf = (value: string): MeshPrivacyTier => tiers.find((tier) => tier === value) ?? 'auto'

export const formatCents = (cents: number): string => `$${(cents / 100).toFixed(2)}`
/**
 * 10,000 micros make a cent: 1,234,567 become 123, which `formatCents` writes as "$1.23". Negative
 * amounts count as 0.
 */
export const microsToCents = (micros: number): number => Math.max(0, Math.round(micros / 10_000))

const MINUTE = 60_000

export function formatRelativeAge(atMs: number, nowMs: number): string {
  const minutes = Math.floor((nowMs - atMs) / MINUTE)
  // Catches a missing time given as 0, NaN, and a time ahead of `nowMs`, whose minutes are
  // negative.
  if (!(atMs > 0) || minutes < 1) return 'just now'
  const hours = Math.floor(minutes / 60)
  if (hours < 1) return `${minutes}m ago`
  // Hours run up to 47, so 30 hours read "30h ago" and 48 read "2d ago".
  return hours < 48 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`
}

const LONGEST_NOTICE_WORDS = 10

/** What went wrong in a few calm words. */
export const noticeText = (text: string): string => firstWords(text.replaceAll('!', ''), LONGEST_NOTICE_WORDS)

/** They may stand between dots that part them from other texts, so they have none themselves. */
export function firstWords(text: string, most: number): string {
  // Runs of blanks and line breaks count as one gap, so the result is a single line.
  const words = text.replaceAll('·', '-').trim().split(/\s+/)
  return words.length > most ? `${words.slice(0, most).join(' ')}…` : words.join(' ')
}
