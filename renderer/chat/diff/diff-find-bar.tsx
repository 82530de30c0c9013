/*
 * Draws the search row of the diff panel and turns what is typed or pressed in it into messages.
 * It holds no state: query, position and count come in as props, and whatever changes goes out
 * through send, to come back as new props. Enter and Escape in the field send the same messages as
 * the buttons beside it.
 */
import type { RefObject } from 'preact'
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { Msg, type Send } from './shape.ts'

export interface DiffFindBarProps {
  readonly query: string
  /** Which match is looked at, from 1; 0 without any. */
  readonly position: number
  /**
   * Shown after the position once the query is more than spaces, so a search that finds nothing
   * reads 0 / 0. At 0 both step buttons are disabled.
   */
  readonly count: number
  readonly inputRef: RefObject<HTMLInputElement>
  readonly send: Send
}

export const DiffFindBar = ({ query, position, count, inputRef, send }: DiffFindBarProps) => (
  <div class="vx-diff-find-bar" data-testid="diff-find-bar">
    <Icon name="search" size={14} />
    <input
      ref={inputRef}
      class="vx-diff-find-input"
      placeholder="Find"
      aria-label="Find across diffs"
      data-testid="diff-find-input"
      value={query}
      onInput={(event) => send(Msg.UpdatedFindQuery({ value: event.currentTarget.value }))}
      onKeyDown={(event) => {
        // While an input method is composing, Enter and Escape belong to it: they confirm or drop
        // the composition and must neither step nor close.
        if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
        event.preventDefault()
        send(event.key === 'Escape' ? Msg.ClosedFind() : Msg.SteppedFind({ delta: event.shiftKey ? -1 : 1 }))
      }}
    />
    <span class="vx-diff-find-count" role="status" data-testid="diff-find-count">
      {query.trim() && `${position} / ${count}`}
    </span>
    <FindButton
      icon="chevron-up"
      label="Previous match"
      testId="diff-find-prev"
      disabled={count === 0}
      onClick={() => send(Msg.SteppedFind({ delta: -1 }))}
    />
    <FindButton
      icon="chevron-down"
      label="Next match"
      testId="diff-find-next"
      disabled={count === 0}
      onClick={() => send(Msg.SteppedFind({ delta: 1 }))}
    />
    <FindButton icon="x" label="Close find" testId="diff-find-close" onClick={() => send(Msg.ClosedFind())} />
  </div>
)

interface FindButtonProps {
  readonly icon: IconName
  readonly label: string
  readonly testId: string
  readonly disabled?: boolean
  readonly onClick: () => void
}

/**
 * The label is given as aria-label because the button shows nothing but an icon.
 */
const FindButton = ({ icon, label, testId, disabled, onClick }: FindButtonProps) => (
  <Button
    color="secondary"
    variant="ghost"
    size="2xs"
    uniform
    disabled={disabled}
    testId={testId}
    attrs={{ 'aria-label': label }}
    onClick={onClick}
  >
    <Icon name={icon} />
  </Button>
)
