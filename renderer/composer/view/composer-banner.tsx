import type { ComponentChildren } from 'preact'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'

export interface ComposerBannerProps {
  readonly title: string
  readonly detail?: string
  readonly role?: 'status' | 'alert'
  readonly ring?: StatusRingProps
  /** A button that does something about it. */
  readonly action?: ComponentChildren
  /** A menu of what else can be done. */
  readonly more?: ComponentChildren
  readonly testId?: string
}

/** One line above the composer about something that matters to the next prompt. The tooltip has all of the detail. */
export const ComposerBanner = ({
  title,
  role = 'status',
  ring,
  action,
  more,
  testId,
  ...props
}: ComposerBannerProps) => {
  const detail = props.detail?.trim()
  return (
    <div class="vx-composer-banner" role={role} data-testid={testId}>
      <StatusRing {...ring} decorative />
      <span class="vx-composer-banner-title" title={detail ? `${title} — ${detail}` : title}>
        {title}
        {detail && <span class="vx-composer-banner-detail"> · {detail.split('\n')[0]}</span>}
      </span>
      {action && <span>{action}</span>}
      {more && <span>{more}</span>}
    </div>
  )
}
