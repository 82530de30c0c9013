/*
 * Draws a short value as a pill, with a ring, an icon and a label that are each left out when not
 * given, and maps a pass or fail to the ring's tone.
 */
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { type RingTone, StatusRing } from '../../ui/primitives/status-ring.tsx'
import './rsi.css'

export interface RsiPillProps {
  readonly value: string
  readonly label?: string
  readonly icon?: IconName
  readonly tone?: RingTone
  readonly testId?: string
}

/** A measured value with its name, and whether it is good. */
export const RsiPill = ({ value, label, icon, tone, testId }: RsiPillProps) => (
  <span class="vx-rsi-pill" data-testid={testId}>
    {tone && <StatusRing state="semantic" tone={tone} decorative />}
    {icon && <Icon name={icon} size={14} />}
    {label && <span class="vx-rsi-pill-label">{label}</span>}
    <span>{value}</span>
  </span>
)

/**
 * A failed check is an alert, never a mere warning.
 */
export const passTone = (passed: boolean): RingTone => (passed ? 'ok' : 'alert')
