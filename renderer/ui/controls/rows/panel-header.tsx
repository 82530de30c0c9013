/*
 * Draws the top strip of a panel: a status ring or an icon, the title as a heading, whatever the
 * caller passes as children, and last a button that closes it. It holds no state, so closing is
 * wholly up to `onClose`; without that callback the button is left out.
 */
import type { ComponentChildren } from 'preact'
import { warnWordBudget } from '../../copy-budget.ts'
import { Icon } from '../../icons/icon.tsx'
import type { IconName } from '../../icons/icon-paths.ts'
import { buttonAttrs } from '../../primitives/button.tsx'
import { StatusRing, type StatusRingProps } from '../../primitives/status-ring.tsx'

export interface PanelHeaderProps {
  readonly title: string
  /** For a panel that is named by its title. */
  readonly titleId?: string
  readonly level?: 2 | 3 | 4
  readonly icon?: IconName
  /**
   * Wins over `icon` when both are given. The ring counts as decorative unless these props say
   * otherwise, since they are spread after that default.
   */
  readonly ring?: StatusRingProps
  readonly closeLabel?: string
  readonly className?: string
  readonly testId?: string
  readonly onClose?: () => void
  /** Stands between the title and that button. */
  readonly children?: ComponentChildren
}

/** The top of a panel, with the button that closes it. */
export const PanelHeader = ({ title, level = 2, icon, ring, onClose, className, ...props }: PanelHeaderProps) => {
  warnWordBudget('PanelHeader', 'title', title, 1)
  // The capital letter makes JSX take this for a variable and not for a tag of that name; `as
  // const` keeps its type to `h2`, `h3` or `h4`.
  const Heading = `h${level}` as const
  return (
    <header class={className ? `vx-panel-header ${className}` : 'vx-panel-header'} data-testid={props.testId}>
      {ring ? <StatusRing decorative {...ring} /> : icon && <Icon name={icon} className="vx-panel-header-glyph" />}
      <Heading id={props.titleId} class="vx-panel-header-title">
        {title}
      </Heading>
      {props.children}
      {onClose && (
        <button
          type="button"
          {...buttonAttrs({
            color: 'secondary',
            variant: 'ghost',
            size: 'sm',
            uniform: true,
            className: 'vx-panel-header-close',
          })}
          aria-label={props.closeLabel ?? 'Close'}
          onClick={() => onClose()}
        >
          <span class="vx-btn-inner">
            <Icon name="x" />
          </span>
        </button>
      )}
    </header>
  )
}
