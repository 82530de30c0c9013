import { warnUiKit, warnWordBudget } from '../copy-budget.ts'
import { Tabs } from '../headless/tabs/tabs.tsx'

export interface SwitchWord {
  readonly value: string
  readonly word: string
  /** What it means, under the pointer. */
  readonly title?: string
  readonly disabled?: boolean
}

export interface WordSwitcherProps {
  readonly words: ReadonlyArray<SwitchWord>
  readonly value: string
  /** What it switches, for screen readers. */
  readonly label: string
  /** Arrow keys only move the focus: a word leads far away, and is to be meant. */
  readonly needsPress?: boolean
  readonly className?: string
  readonly testId?: string
  readonly onSelect: (value: string) => void
}

const MOST_WORDS = 3

/** Two or three words, one of which holds. */
export const WordSwitcher = (props: WordSwitcherProps) => {
  const { words, value, label, needsPress = false, className, testId, onSelect } = props
  if (words.length < 2 || words.length > MOST_WORDS) {
    warnUiKit('WordSwitcher', `takes 2 or 3 words, got ${words.length}. Use Tabs or a ViewDock for more.`)
  }
  const shown = words.slice(0, MOST_WORDS)
  for (const { word } of shown) warnWordBudget('WordSwitcher', 'word', word, 1)
  return (
    <Tabs value={value} tabs={shown} activateOnFocus={!needsPress} onSelected={(selected) => onSelect(selected.value)}>
      {({ list, tab }) =>
        list(
          <div
            class={className ? `vx-word-switcher ${className}` : 'vx-word-switcher'}
            role="tablist"
            aria-label={label}
          >
            {shown.map(({ value, word, title }) =>
              tab(
                <button
                  type="button"
                  class="vx-word-switcher-word"
                  title={title}
                  data-testid={testId && `${testId}-${value}`}
                >
                  {word}
                </button>,
                value,
              ),
            )}
          </div>,
        )
      }
    </Tabs>
  )
}
