/*
 * Renders a list of steps, notes and gaps as an ordered list, in a linear or a typed form.
 * `ExecutionRail` picks the markup by the kind of item; a step goes to `Step`, which lays out
 * head, body, details and options, and its head becomes a button or plain text depending on what a
 * press could do. The form then decides between a status ring with title and summary, and an icon
 * with type and content. Nothing here holds state: which steps are expanded comes in with the
 * items, and presses go out through the callbacks of the rail.
 */
import type { ComponentChildren } from 'preact'
import { warnWordBudget } from '../../copy-budget.ts'
import { Icon } from '../../icons/icon.tsx'
import type { IconName } from '../../icons/icon-paths.ts'
import { StatusRing, type StatusRingProps } from '../../primitives/status-ring.tsx'
import { StaticGlyphTile } from './glyph-tile.tsx'

export type RailStepState = 'pending' | 'running' | 'done' | 'failed' | 'waiting' | 'current'

export interface RailStep {
  /**
   * May be left out, which is why the rail treats an item without a kind as a step.
   */
  readonly kind?: 'step'
  readonly id: string
  readonly title: string
  /**
   * Shown in the linear form only. A string of nothing but spaces counts as no summary.
   */
  readonly summary?: ComponentChildren
  /** The summary is a command or names files. */
  readonly isCode?: boolean
  /** Behind the summary. */
  readonly remark?: string
  /**
   * Chooses the ring and its label; `running` and `current` also mark the step as the current one
   * for screen readers.
   */
  readonly state: RailStepState
  /** The work of a subagent. */
  readonly agent?: boolean
  /** Whether the details are open; set, it also says that there are some. */
  readonly expanded?: boolean
  /**
   * Rendered only while `expanded` is true; body and options show regardless of it.
   */
  readonly details?: ComponentChildren
  /** Always shown, below the head. */
  readonly body?: ComponentChildren
  /** Beside the head. */
  readonly action?: ComponentChildren
  readonly options?: ReadonlyArray<{ readonly id: string; readonly label: string; readonly chosen: boolean }>
  /** For the typed form. */
  readonly type?: string
  /**
   * What the typed form shows after the type; without it the title takes its place.
   */
  readonly content?: string
  readonly icon?: IconName
}

/** Stands between the steps as it is, with a sign of its own in place of the ring. */
export interface RailNote {
  readonly kind: 'note'
  readonly id: string
  readonly content: ComponentChildren
}

/** Parts two runs of steps. Only screen readers read its label. */
export interface RailGap {
  readonly kind: 'gap'
  readonly id: string
  readonly label: string
}

export interface ExecutionRailProps {
  /** What the list is, for screen readers. */
  readonly label: string
  /**
   * Ids serve as keys and as parts of element ids and test ids, so they have to be unique within
   * the list, across steps, notes and gaps.
   */
  readonly items: ReadonlyArray<RailStep | RailNote | RailGap>
  /** `typed` shows an icon, a word for the kind of step and what it holds. */
  readonly form?: 'linear' | 'typed'
  readonly testId?: string
  readonly className?: string
  /**
   * Gets the state that the press asks for, not the present one. The step changes once the caller
   * passes a new `expanded`.
   */
  readonly onToggle?: (id: string, expanded: boolean) => void
  /** Typed form: opens a step that has no details. */
  readonly onOpen?: (id: string) => void
  readonly onBranch?: () => void
}

/** Steps of some work, joined by a line. */
export const ExecutionRail = (props: ExecutionRailProps) => {
  const { label, items, form = 'linear', testId, className, onBranch } = props
  // Also goes into the element ids of the details, so two rails on one page that share step ids
  // need different test ids.
  const prefix = testId ?? 'rail'
  return (
    <ol class={className ? `vx-rail ${className}` : 'vx-rail'} aria-label={label} data-form={form} data-testid={testId}>
      {items.map((item, index) => {
        switch (item.kind) {
          case 'gap':
            return (
              <li key={item.id} class="vx-rail-gap">
                <span class="vx-sr-only">{item.label}</span>
              </li>
            )
          case 'note':
            return (
              <li key={item.id} class="vx-rail-step vx-rail-note" data-testid={`${prefix}-step-${item.id}`}>
                {item.content}
              </li>
            )
          // Steps land here with `kind` set to 'step' or left out, so a new kind of item needs a
          // case of its own above.
          default:
            return (
              <Step
                key={item.id}
                prefix={prefix}
                form={form}
                step={item}
                rail={props}
                isBeforeGap={items[index + 1]?.kind === 'gap'}
              />
            )
        }
      })}
      {onBranch && (
        <li key="vx-rail-end" class="vx-rail-end">
          <button
            type="button"
            class="vx-rail-branch-button"
            data-testid={`${prefix}-branch`}
            onClick={() => onBranch()}
          >
            <Icon name="plus" size={14} />
            Branch
          </button>
        </li>
      )}
    </ol>
  )
}

interface StepProps {
  readonly step: RailStep
  readonly rail: ExecutionRailProps
  readonly prefix: string
  readonly form: 'linear' | 'typed'
  readonly isBeforeGap: boolean
}

const Step = (props: StepProps) => {
  const { step, prefix, isBeforeGap } = props
  const { id, state, agent, expanded, details, body, action, options = [] } = step
  // Both are needed: a step marked as expanded whose details haven't been supplied counts as
  // closed, for the markup as well as for `aria-expanded`.
  const isShown = expanded === true && details !== undefined
  const head = <StepHead {...props} isShown={isShown} />
  return (
    <li
      class="vx-rail-step"
      data-state={state}
      data-agent={agent ? 'true' : undefined}
      data-expanded={isShown ? 'true' : undefined}
      data-before-gap={isBeforeGap ? 'true' : undefined}
      aria-current={state === 'running' || state === 'current' ? 'step' : undefined}
      data-testid={`${prefix}-step-${id}`}
    >
      {action ? (
        <div class="vx-rail-row">
          {head}
          <span class="vx-rail-action">{action}</span>
        </div>
      ) : (
        head
      )}
      {body && (
        <div class="vx-rail-body" data-testid={`${prefix}-body-${id}`}>
          {body}
        </div>
      )}
      {isShown && (
        <div id={`${prefix}-details-${id}`} class="vx-rail-details" data-testid={`${prefix}-details-${id}`}>
          {details}
        </div>
      )}
      {options.length > 0 && (
        <ul class="vx-rail-branch" aria-label="Options">
          {options.map((option) => (
            <li key={option.id} class="vx-rail-option" data-chosen={option.chosen}>
              <StatusRing
                {...(option.chosen ? { state: 'active', label: 'Chosen' } : { state: 'idle', label: 'Not chosen' })}
              />
              <span class="vx-rail-option-label">{option.label}</span>
            </li>
          ))}
        </ul>
      )}
    </li>
  )
}

/**
 * Decides what a press on the head does: open the step elsewhere, toggle its details, or nothing.
 * The three exclude each other.
 */
const StepHead = ({ step, rail, prefix, form, isShown }: StepProps & { isShown: boolean }) => {
  const { id } = step
  const { onToggle, onOpen } = rail
  // `expanded` set to false counts as well, even with `details` undefined: the head can then be
  // toggled, and the caller may supply the details when it is asked to open.
  const hasDetails = step.expanded !== undefined || step.details !== undefined
  // Details come first: a typed step that has some is toggled and never passed to `onOpen`.
  const opens = form === 'typed' && !hasDetails && onOpen !== undefined
  const content =
    form === 'typed' ? (
      <TypedContent step={step} hasMore={hasDetails || opens} />
    ) : (
      <LinearContent step={step} prefix={prefix} />
    )
  // Without a handler that fits, the head is no button, so that the keyboard doesn't stop at
  // something that does nothing. A typed step with details but no `onToggle` ends up here, still
  // with its chevron.
  if (!opens && !(hasDetails && onToggle)) return <div class="vx-rail-head">{content}</div>
  return (
    <button
      type="button"
      class="vx-rail-head"
      data-testid={`${prefix}-head-${id}`}
      {...(opens
        ? { onClick: () => onOpen(id) }
        : {
            'aria-expanded': isShown,
            'aria-controls': isShown ? `${prefix}-details-${id}` : undefined,
            // Asks for the opposite of what shows now: a closed step sends true, an open one
            // false.
            onClick: () => onToggle?.(id, !isShown),
          })}
    >
      {content}
    </button>
  )
}

const LinearContent = ({ step, prefix }: { step: RailStep; prefix: string }) => {
  const { id, title } = step
  // Only strings can be trimmed; other content passes as it is. For example, '  ' becomes '' and
  // the title then stands alone, without the label class.
  const summary = typeof step.summary === 'string' ? step.summary.trim() : step.summary
  // The limit of two words holds for a title that stands alone; next to a summary the title isn't
  // checked.
  if (!summary) warnWordBudget('ExecutionRail', 'title', title, 2)
  return (
    <>
      <span class="vx-rail-node">
        <StepRing {...step} />
      </span>
      {summary ? (
        <>
          <span class="vx-rail-title vx-rail-title-label" data-testid={`${prefix}-title-${id}`}>
            {title}
          </span>
          <span
            class="vx-rail-summary"
            data-code={step.isCode ? '' : undefined}
            data-testid={`${prefix}-summary-${id}`}
          >
            {summary}
          </span>
        </>
      ) : (
        <span class="vx-rail-title">{title}</span>
      )}
      {step.remark && <span class="vx-rail-summary">{step.remark}</span>}
    </>
  )
}

/**
 * Has no ring, so the state is given as hidden text from `rings`. `hasMore` covers both details
 * and a step that can be opened, and only adds the chevron.
 */
const TypedContent = ({ step, hasMore }: { step: RailStep; hasMore: boolean }) => {
  warnWordBudget('ExecutionRail', 'type', step.type, 1)
  return (
    <>
      <span class="vx-rail-node">
        <StaticGlyphTile icon={step.icon} />
      </span>
      <span class="vx-sr-only">{rings[step.state].label}</span>
      <span class="vx-rail-type">{step.type}</span>
      <span class="vx-rail-content">{step.content ?? step.title}</span>
      {hasMore && <Icon name="chevron-right" size={14} className="vx-rail-chevron" />}
    </>
  )
}

/**
 * Used by both forms: the linear one draws the whole ring, the typed one reads only the label. The
 * `Record` type demands an entry for each state, so adding a state without one fails to compile.
 */
const rings: Readonly<Record<RailStepState, StatusRingProps & { readonly label: string }>> = {
  pending: { state: 'idle', label: 'Not done' },
  running: { state: 'working', label: 'Running' },
  done: { state: 'idle', settled: true, label: 'Done' },
  failed: { state: 'semantic', tone: 'alert', label: 'Failed' },
  waiting: { state: 'semantic', tone: 'warn', label: 'Waiting on you' },
  current: { state: 'active', activeForm: 'ring', label: 'Current step' },
}

/**
 * A subagent gets a ring of its own unless its state needs notice. For example, a running one is
 * labelled 'Subagent, running' in the info tone, while a failed one keeps the alert ring and the
 * plain label 'Failed'.
 */
const StepRing = ({ state, agent }: RailStep) => {
  const ring = rings[state]
  const isQuiet = state !== 'failed' && state !== 'waiting'
  return agent && isQuiet ? (
    <StatusRing state="semantic" tone="info" label={`Subagent, ${ring.label.toLowerCase()}`} />
  ) : (
    <StatusRing {...ring} />
  )
}
