/*
 * Shows how full the context is, as text and as a bar, together with the size of the answer. The
 * raw figures are cleaned up first, and the section vanishes if neither is above zero.
 */
import { InfoSection } from './info-section.tsx'

/** How much of what the model can keep in mind is taken. */
export interface ChatInfoContext {
  /** Not finite when it isn't known. */
  readonly contextPct: number
  readonly outputTokens: number | null
  readonly modeLabel?: string | null
}

/**
 * Compared with the rounded value, so 79.5 already warns.
 */
const WARN_FROM_PCT = 80
/** Less can't be seen. */
const LEAST_SHOWN_PCT = 4

export const ContextSection = ({ context }: { context: ChatInfoContext }) => {
  const { contextPct, outputTokens, modeLabel } = context
  // Rounds and clamps to 0–100: 130 becomes 100, while 0.4, -5 and NaN become 0.
  const pct = Number.isFinite(contextPct) ? Math.min(100, Math.max(0, Math.round(contextPct))) : 0
  const tokens = outputTokens ?? 0
  if (pct <= 0 && !(tokens > 0)) return null
  return (
    <InfoSection
      title="Context"
      testId="right-sidebar-context"
      aside={modeLabel?.trim() && <span class="vx-info-aside">{modeLabel}</span>}
    >
      <div class="vx-info-context">
        {pct > 0 && <span data-testid="right-sidebar-context-pct">{pct}% context used</span>}
        {tokens > 0 && (
          <span>
            Answer: {formatTokenCount(tokens)} {tokens === 1 ? 'token' : 'tokens'}
          </span>
        )}
        <div class="vx-info-track" data-warn={pct >= WARN_FROM_PCT ? 'true' : undefined}>
          <div style={{ width: `${Math.max(LEAST_SHOWN_PCT, pct)}%` }} />
        </div>
      </div>
    </InfoSection>
  )
}

/**
 * From 1000 on it counts in thousands, with one decimal below 10,000: 1234 gives `1.2k`, 12,345
 * gives `12k`.
 */
function formatTokenCount(count: number): string {
  if (!Number.isFinite(count)) return '0'
  if (count < 1000) return String(Math.round(count))
  return `${(count / 1000).toFixed(count < 10_000 ? 1 : 0)}k`
}
