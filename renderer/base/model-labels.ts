import { type ModelPickerEntry, pickerModels } from '#shared/models/picker-models.ts'

/** A model as the picker shows it. */
export interface ModelPickerOption extends ModelPickerEntry {
  /** Where they don't follow from the id. */
  readonly providerId?: string
  readonly providerName?: string
  /** How many tokens it holds, if whoever answers has told. `contextLimit` may be a guess. */
  readonly contextTokens?: number
  /** The hardware can run it. */
  readonly supported?: boolean
  readonly statusBadge?: string
  readonly statusTone?: 'neutral' | 'success' | 'info' | 'warning' | 'danger'
  readonly costBadge?: string
  readonly detailNote?: string
  readonly hardwareSummary?: string
  readonly supportsImages?: boolean
  readonly supportsTools?: boolean
  readonly supportsReasoning?: boolean
  /** Found by these too. */
  readonly searchTokens?: ReadonlyArray<string>
  readonly disabled?: boolean
  readonly disabledReason?: string
}

export const qwen4ModelLabel = (): string => pickerModels.qwen4.name

/** What was measured on this machine: "Verified · Tools · 42 tok/s". */
export function verifiedModelLine(option: ModelPickerOption): string | undefined {
  const speed = option.measuredTokPerSec ?? 0
  const found = [
    option.verifiedTools && 'Tools',
    option.verifiedVision && 'Vision',
    Number.isFinite(speed) && speed > 0 && `${Math.round(speed)} tok/s`,
  ].filter(Boolean)
  return found.length > 0 ? ['Verified', ...found].join(' · ') : undefined
}

/** Thousands are counted in steps of 1024, as such limits are made; millions are round: `256K`, `1.5M`. */
export function formatTokenLimit(tokens: number | undefined): string {
  if (!tokens || !Number.isFinite(tokens) || tokens < 0) return ''
  if (tokens >= 1_000_000) {
    const millions = tokens / 1_000_000
    const whole = Math.round(millions)
    return Math.abs(millions - whole) <= 0.06 ? `${whole}M` : `${millions.toFixed(1)}M`
  }
  return tokens >= 1000 ? `${Math.round(tokens / 1024)}K` : String(Math.round(tokens))
}

/** The name without what badges say: where the model runs and that it is the latest. */
export const stripModelLabelDecorations = (name: string): string =>
  name.replace(/\s*\((local\s*·\s*\$0(\.00)?|fireworks|latest)\)\s*/gi, '').trim()

/** Whether one of the terms holds what was typed, whatever stands between its letters and digits. */
export function matchesModelQuery(query: string, terms: ReadonlyArray<string>): boolean {
  const typed = normalizeSearchText(query)
  const holds = (term: string) => term.includes(typed) || packed(term).includes(packed(typed))
  return typed === '' || terms.map(normalizeSearchText).some(holds)
}

export const normalizeSearchText = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()

const packed = (text: string) => text.replaceAll(' ', '')

/** Sections of the picker come in this order, then by name. */
export const providerRank = (providerId: string): number => providerRanks[providerId] ?? 3

const providerRanks: Readonly<Record<string, number>> = {
  'agent-tavik': -1,
  google: 0,
  vantrel: 0,
  fireworks: 1,
  quorlix: 2,
  ergo: 2,
  'own-server': 2,
}
