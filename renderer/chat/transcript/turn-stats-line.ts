/*
 * Words the measurements of a reply in two ways: a short line under it and a longer tooltip. For
 * the line, the name, decode time and token count are settled first, then handed to the footer
 * formatter, which joins name, speed and ending with dots. The tooltip reads the stats directly
 * and lists each figure above zero. Replies answered by a fast path take their own branch in both.
 * Nothing is kept between calls, and both give undefined when no part is left to show.
 */
import type { ChatTurnStats } from '#shared/contracts/chat-session.ts'
import type { FastPathInfo } from '#shared/contracts/turn-stats.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { modelDisplayName, providerBadge } from '../../base/model-names.ts'

type Reply = Pick<AppMessage, 'stats' | 'model'>

/** Who gave a reply and how fast, in one line; undefined when nothing was measured. */
export function formatTurnStatsLine({ stats, model = '' }: Reply): string | undefined {
  if (!stats) return undefined
  const { fastPath, outputTokens, servedName, tokPerSec, ttftMs } = stats
  // The model named in the stats wins; the reply's own model fills in when they name none.
  const id = stats.model || model
  const isMeasured = outputTokens > 0 && tokPerSec > 0
  // Worked out backwards from the rate, so that dividing again in `speedParts` gives the same
  // rate: 120 tokens at 40 tok/s make 3000 ms, which reads 40.0 tok/s. Without both figures the
  // reported decode time is used.
  const decodeMs = isMeasured ? (outputTokens / tokPerSec) * 1000 : stats.decodeMs
  const line = formatTurnFooterParts({
    // A server of another make says itself who has answered.
    ...(servedName
      ? { modelLabel: servedName }
      : { providerLabel: providerBadge(id), modelLabel: modelDisplayName(id) }),
    stats: { ttftMs, decodeMs, outputTokens: outputTokens || (tokPerSec > 0 ? 1 : 0), ...(fastPath && { fastPath }) },
  })
  // A fast path takes precedence over the other note. A note never stands alone: when the line is
  // undefined, it stays so.
  const note = fastPath ? '$0.00' : stats.duzezeActive && 'DUzeze'
  return line && note ? `${line} · ${note}` : line
}

export interface TurnFooter {
  readonly providerLabel?: string
  readonly modelLabel?: string
  readonly stats?: ChatTurnStats
  /** How the turn ended. That it simply has isn't told. */
  readonly ending?: string
}

export function formatTurnFooterParts(footer: TurnFooter): string | undefined {
  const { providerLabel = '', modelLabel = '', stats, ending = '' } = footer
  const [provider, model, end] = [providerLabel.trim(), modelLabel.trim(), ending.trim()]
  // A provider already contained in the model's name isn't said twice: "Acme" before "acme-large"
  // is dropped, as the letters' case doesn't count.
  const isTold = provider === 'Vantrel Managed' || model.toLowerCase().includes(provider.toLowerCase())
  const parts = [
    !isTold && provider,
    model,
    ...(stats ? speedParts(stats) : []),
    !/^(?:finished|done)$/i.test(end) && end,
  ].filter(Boolean)
  return parts.length > 0 ? parts.join(' · ') : undefined
}

function speedParts({ decodeMs, fastPath, outputTokens, ttftMs }: ChatTurnStats) {
  if (fastPath) {
    // An elapsed time of zero gives way to the time to first token. Rounding could still end at 0,
    // so 0.3 ms is shown as 1ms.
    const latency = fastPath.elapsedMs > 0 ? fastPath.elapsedMs : ttftMs
    return [fastPathLabel(fastPath), `${Math.max(1, Math.round(latency))}ms`]
  }
  // The floor keeps a very slow reply from reading 0.0: 0.02 tok/s becomes 0.1. A decode time of
  // zero makes this no usable number, but the condition two lines below then leaves the part out.
  const speed = Math.max(0.1, tenths((outputTokens / decodeMs) * 1000))
  // Below a second in whole milliseconds, from there in seconds with one decimal: 850 gives 850ms,
  // 1540 gives 1.5s.
  const wait = ttftMs < 1000 ? `${Math.round(ttftMs)}ms` : `${tenths(ttftMs / 1000).toFixed(1)}s`
  return [decodeMs > 0 && outputTokens > 0 && `${speed.toFixed(1)} tok/s`, ttftMs > 0 && `${wait} TTFT`]
}

const tenths = (value: number) => Math.round(value * 10) / 10

function fastPathLabel({ tier, lookupProvider = 'none' }: FastPathInfo): string {
  if (tier === 'reflex_canned') return 'Instant'
  if (tier !== 'lookup_template') return 'Fast Route'
  return lookupProvider === 'none'
    ? 'Fast Lookup'
    : `Fast Lookup (${lookupProvider.replace(/_(?:readonly|status)$/, '')})`
}

/** All that is known of how a reply came about. */
export function formatTurnStatsTooltip({ stats }: Reply): string | undefined {
  if (!stats) return undefined
  // `model` has to be taken out before `servedName`, whose default reads it. What remains in
  // `measured` is looked up by the names in `figures`.
  const { avgAccept, duzezeActive, fastPath, model, servedName = model, ...measured } = stats
  const parts = fastPath
    ? [
        `Fast-path: ${fastPath.ruleId} (${fastPath.tier})`,
        `Latency: ${Math.max(1, Math.round(fastPath.elapsedMs))} ms`,
        fastPath.prewarmTriggered && 'Snapshot A prewarm queued',
      ]
    : [
        ...figures.map(([name, label, unit]) => {
          // A missing figure counts as zero, and zeros are dropped from the tooltip.
          const value = measured[name] ?? 0
          return value > 0 && `${label}: ${name === 'tokPerSec' ? value.toFixed(1) : value} ${unit}`
        }),
        duzezeActive &&
          (avgAccept === undefined ? 'DUzeze speculative decode' : `DUzeze avg accept: ${avgAccept.toFixed(2)}`),
      ]
  return [servedName && `Model: ${servedName}`, ...parts].filter(Boolean).join(' · ') || undefined
}

/**
 * Their order is the order in the tooltip. `as const` keeps the names literal, so that they can
 * index the stats.
 */
const figures = [
  ['tokPerSec', 'Decode', 'tok/s'],
  ['ttftMs', 'TTFT', 'ms'],
  ['outputTokens', 'Output', 'tok'],
  ['reasoningTokens', 'Reasoning', 'tok'],
  ['promptTokens', 'Prompt', 'tok'],
  ['cachedTokens', 'Cached', 'tok'],
] as const
