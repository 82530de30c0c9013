import type { ComponentChildren } from 'preact'
import { warnWordBudget } from '../../copy-budget.ts'
import type { AttributesOf } from '../../headless/parts.ts'
import { Icon } from '../../icons/icon.tsx'
import type { IconName } from '../../icons/icon-paths.ts'
import { StatusRing, type StatusRingProps } from '../../primitives/status-ring.tsx'
import { HintTriad } from './hint-triad.tsx'
import { InlinePair, type InlinePairProps } from './inline-pair.tsx'

export interface RowProps {
  /** A few fixed words. Titles, paths and other texts of a person go into `title`. */
  readonly label?: string
  /** A text of any length; what doesn't fit shows under the pointer. */
  readonly title?: string
  /** Shows under the pointer in place of the title. */
  readonly tooltip?: string
  readonly pair?: InlinePairProps
  readonly icon?: IconName
  readonly ring?: StatusRingProps
  /** A second line. */
  readonly subtitle?: string
  readonly subtitleTone?: 'muted' | 'alert'
  readonly subtitleTestId?: string
  /** Whether the region that the row opens is open; set, it also says that there is one. */
  readonly expanded?: boolean
  /** The id of that region. */
  readonly controls?: string
  /** Shows under the pointer and with the keyboard. */
  readonly hint?: RowHint
  /** The id of what explains the row, when it has no hint of its own. */
  readonly describedBy?: string
  readonly href?: string
  readonly selected?: boolean
  readonly disabled?: boolean
  /** Stands at the end: a switch, a button, a number. */
  readonly control?: ComponentChildren
  readonly size?: 'nav' | 'settings'
  readonly mainTestId?: string
  readonly className?: string
  /** An element around the row is the item of the list, with what else belongs to it; or there is no list. */
  readonly isInItem?: boolean
  readonly testId?: string
  readonly attrs?: AttributesOf<'div'>
  readonly onSelect?: () => void
}

export interface RowHint {
  readonly id: string
  readonly icon?: IconName
  readonly name?: string
  readonly sentence: string
}

/** One line of a list. */
export const Row = (props: RowProps) => {
  const { label, pair, icon, expanded, hint, selected, disabled, control, size = 'nav', className, attrs } = props
  warnWordBudget('Row', 'label', label, 4)
  return (
    <div
      {...attrs}
      class={className ? `vx-row ${className}` : 'vx-row'}
      role={props.isInItem ? undefined : 'listitem'}
      aria-disabled={disabled ? 'true' : undefined}
      data-size={size}
      data-selected={selected ? 'true' : undefined}
      data-expanded={expanded ? 'true' : undefined}
      data-disabled={disabled ? 'true' : undefined}
      data-testid={props.testId}
    >
      <RowMain {...props}>
        <RowText {...props} />
        {expanded !== undefined && <Icon name="chevron-right" size={14} className="vx-row-chevron" />}
      </RowMain>
      {control && <span class="vx-row-control">{control}</span>}
      {hint && (
        <HintTriad
          className="vx-row-hint"
          id={hint.id}
          icon={hint.icon ?? icon ?? 'info'}
          name={hint.name ?? label ?? pair?.primary ?? ''}
          sentence={hint.sentence}
          open={false}
        />
      )}
    </div>
  )
}

/** What is pressed: a button when the row does something, else a link when it leads somewhere. */
const RowMain = ({ onSelect, children, ...props }: RowProps & { children: ComponentChildren }) => {
  const { expanded, selected, disabled, hint } = props
  const attrs = {
    class: 'vx-row-main',
    'aria-describedby': props.describedBy ?? hint?.id,
    'data-testid': props.mainTestId,
  }
  if (onSelect) {
    return (
      <button
        {...attrs}
        type="button"
        disabled={disabled}
        aria-current={selected ? 'true' : undefined}
        aria-expanded={expanded}
        aria-controls={expanded ? props.controls : undefined}
        onClick={() => onSelect()}
      >
        {children}
      </button>
    )
  }
  if (props.href && !disabled) {
    return (
      <a {...attrs} href={props.href} aria-current={selected ? 'page' : undefined}>
        {children}
      </a>
    )
  }
  return <div {...attrs}>{children}</div>
}

const RowText = ({ label, title, pair, icon, ring, subtitle, ...props }: RowProps) => {
  const text = pair ? (
    <InlinePair {...pair} />
  ) : (
    <span class="vx-row-label" title={props.tooltip ?? title}>
      {title ?? label}
    </span>
  )
  return (
    <>
      {ring ? <StatusRing decorative {...ring} /> : icon && <Icon name={icon} className="vx-row-icon" />}
      {subtitle ? (
        <span class="vx-row-stack">
          {text}
          <span
            class={props.subtitleTone === 'alert' ? 'vx-row-subtitle vx-row-subtitle--alert' : 'vx-row-subtitle'}
            data-testid={props.subtitleTestId}
          >
            {subtitle}
          </span>
        </span>
      ) : (
        text
      )}
    </>
  )
}

export interface RowListProps {
  /** What the list is, for screen readers. */
  readonly label: string
  /** Lines between the rows. */
  readonly dividers?: boolean
  readonly className?: string
  readonly testId?: string
  readonly children?: ComponentChildren
}

export const RowList = ({ label, dividers = true, className, testId, children }: RowListProps) => (
  // biome-ignore lint/a11y/useSemanticElements: a `ul` could hold nothing but its items
  <div
    class={className ? `vx-row-list ${className}` : 'vx-row-list'}
    role="list"
    aria-label={label}
    data-dividers={dividers ? 'true' : 'false'}
    data-testid={testId}
  >
    {children}
  </div>
)
