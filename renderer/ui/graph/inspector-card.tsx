/*
 * Draws a card with a status ring, a name and, where given, bullets, a summary and one button.
 * Before that it measures the texts and warns on the console about those that are too long.
 * Surplus bullets are cut, while other texts are shown in full. Each render repeats the checks,
 * but a message that was printed once isn't printed again.
 */
import { countWords, warnUiKit, warnWordBudget } from '../copy-budget.ts'
import { Icon } from '../icons/icon.tsx'
import { Button } from '../primitives/button.tsx'
import { StatusRing, type StatusRingProps } from '../primitives/status-ring.tsx'

export interface InspectorCardProps {
  readonly name: string
  readonly ring?: StatusRingProps
  /**
   * Each text is the key of its item, so no two should be the same.
   */
  readonly bullets?: ReadonlyArray<string>
  readonly summary?: string
  readonly action?: {
    readonly label: string
    /**
     * Adds a check mark and a data attribute; it doesn't disable the button.
     */
    readonly done?: boolean
    readonly disabled?: boolean
    readonly testId?: string
    readonly onPress?: () => void
  }
  readonly className?: string
  readonly testId?: string
}

const MOST_BULLETS = 4
/**
 * Less than the parts may have together: 3 for the name, 4 times 5 for bullets, 12 for the summary
 * and 3 for the action make 38. A card can keep to each of those budgets and still be over this
 * one.
 */
const MOST_WORDS = 35

/** What there is to know of a thing at a glance, and the one thing to do with it. */
export const InspectorCard = (props: InspectorCardProps) => {
  const { name, ring, summary, action, className, testId } = props
  const bullets = props.bullets?.slice(0, MOST_BULLETS) ?? []
  warnAboutLength(props, bullets)
  return (
    <aside
      class={className ? `vx-inspector-card ${className}` : 'vx-inspector-card'}
      aria-label={name}
      data-testid={testId}
    >
      <header>
        <StatusRing {...ring} />
        <h2>{name}</h2>
      </header>
      {bullets.length > 0 && (
        <ul>
          {bullets.map((bullet) => (
            <li key={bullet}>{bullet}</li>
          ))}
        </ul>
      )}
      {summary && <p>{summary}</p>}
      {action && (
        <Button
          className="vx-inspector-card-action"
          color="secondary"
          variant="outline"
          size="sm"
          block
          disabled={action.disabled}
          testId={action.testId}
          attrs={{ 'data-done': action.done ? 'true' : undefined }}
          onClick={action.onPress}
        >
          {action.done && <Icon name="check" size={14} />}
          {action.label}
        </Button>
      )}
    </aside>
  )
}

function warnAboutLength({ name, bullets: all = [], summary, action }: InspectorCardProps, bullets: readonly string[]) {
  const warn = (text: string) => warnUiKit('InspectorCard', text)
  warnWordBudget('InspectorCard', 'name', name, 3)
  for (const bullet of bullets) warnWordBudget('InspectorCard', 'bullet', bullet, 5)
  warnWordBudget('InspectorCard', 'summary', summary, 12)
  warnWordBudget('InspectorCard', 'action', action?.label, 3)
  if (all.length > MOST_BULLETS) {
    warn(`has ${all.length} bullets, the limit is ${MOST_BULLETS}. The rest are not shown.`)
  }
  // Counts just the bullets that are shown. A missing summary or action joins as an empty text and
  // adds no words.
  const words = countWords([name, ...bullets, summary, action?.label].join(' '))
  if (words > MOST_WORDS) warn(`has ${words} words, the budget is ${MOST_WORDS}.`)
}
