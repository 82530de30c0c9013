/*
 * Draws the suggestions for the word being typed and keeps them next to the caret. Items,
 * highlight and picks belong to the caller, so the component only renders what it is given and
 * reports the place that was clicked. The `PlaceAtCaret` port works on the resulting element: it
 * asks the editor's handle where the trigger stands, follows scrolling, and brings the highlighted
 * option into view after changes.
 */
import { Port, port } from '#platform/page/index.ts'
import { topLayerPresence } from '../../ui/headless/overlay/top-layer.tsx'
import { buildPositionerArgs, positionerStyle } from '../../ui/headless/position/placement.ts'
import { trackAnchoredPosition } from '../../ui/headless/position/track.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { getEditorHandle } from '../editor/handle.ts'
import type { ComposerTrigger, SuggestionItem } from './types.ts'
import './mention-popover.css'

export interface MentionPopoverProps {
  readonly trigger: ComposerTrigger
  readonly items: readonly SuggestionItem[]
  /** The highlighted item. */
  readonly index: number
  /** Tab always picks. */
  readonly enterPicks: boolean
  /** The test id of the editor whose caret it stands at. */
  readonly editor: string
  /**
   * Gets the place in `items`, counted as `index` is.
   */
  readonly onPick: (index: number) => void
}

/** What the word at the caret may be completed to. */
export const MentionPopover = ({ trigger, items, index, enterPicks, editor, onPick }: MentionPopoverProps) => {
  // The first text names the listbox for assistive technology, the second heads the popover.
  const [name, title] = titles[trigger.kind]
  // Only tasks count as runs; subcommands in the same list don't. With none, the plain title is
  // shown.
  const runs = items.filter(({ kind }) => kind === 'tbench-task').length
  // The word is told by kind and `from`, not by the query, so a longer query alone doesn't move
  // the popover. The item is '' when the index points outside the list.
  return (
    <Port of={PlaceAtCaret} args={{ editor, word: `${trigger.kind}:${trigger.from}`, item: items[index]?.id ?? '' }}>
      {topLayerPresence(
        <div
          class="vx-composer-popover"
          style={positionerStyle('fixed')}
          data-testid="composer-mention-popover"
          data-trigger-kind={trigger.kind}
        >
          <header>
            <span>{trigger.kind === 'tbench-arg' && runs > 0 ? `Terminal-Bench runs (${runs})` : title}</span>
            <span>↑↓ move · {enterPicks ? 'Enter' : 'Tab'} pick</span>
          </header>
          <div role="listbox" aria-label={name}>
            {items.map((item, place) => (
              <button
                key={item.id}
                type="button"
                role="option"
                tabIndex={-1}
                aria-selected={place === index ? 'true' : 'false'}
                data-highlighted={place === index ? 'true' : 'false'}
                data-testid="composer-mention-option"
                data-mention-kind={item.kind}
                onClick={() => onPick(place)}
              >
                <Icon name={suggestionIcon[item.kind]} size={14} />
                <span class="vx-mention-row-label">{item.label}</span>
                <small>{item.detail}</small>
              </button>
            ))}
          </div>
        </div>,
        { shown: true },
      )}
    </Port>
  )
}

/**
 * Being a Record over each kind, this fails to type-check when a new trigger kind has no titles;
 * the icons below work alike.
 */
const titles: Readonly<Record<ComposerTrigger['kind'], readonly [name: string, title: string]>> = {
  'slash-command': ['Slash commands', 'Commands'],
  'pull-request': ['Pull requests', 'Pull requests (#PR)'],
  mention: ['Mentions', 'Files, threads & models (@)'],
  'tbench-arg': ['Terminal-Bench runs', 'Terminal-Bench commands'],
}

const suggestionIcon: Readonly<Record<SuggestionItem['kind'], IconName>> = {
  file: 'file-text',
  pr: 'git-pull-request',
  thread: 'message-square',
  session: 'terminal',
  model: 'sparkles',
  slash: 'command',
  delegate: 'bot',
  'tbench-task': 'terminal',
  'tbench-subcommand': 'command',
}

interface PlaceAtCaretArgs {
  readonly editor: string
  /** Another word is another place. */
  readonly word: string
  /**
   * The port never reads it; it makes the arguments differ when another item is highlighted.
   */
  readonly item: string
}

/** From the first line to above the composer's edge. */
const EDGE_PX = 20

const PlaceAtCaret = port('vx-composer/MentionPopoverPosition', (popover, first: PlaceAtCaretArgs) => {
  // The anchor is measured anew at each call. Without an editor handle or a rectangle, it is an
  // empty box at the window's top left corner rather than an error.
  const position = ({ editor }: PlaceAtCaretArgs) => {
    const { x = 0, y = 0, width = 0, height = 0 } = getEditorHandle(editor)?.getTriggerAnchorRect() ?? {}
    return buildPositionerArgs(
      {
        side: 'top',
        align: 'start',
        sideOffset: EDGE_PX,
        collisionPadding: 8,
        positionMethod: 'fixed',
        anchor: { x, y, width, height },
      },
      { side: 'top', triggerId: '', arrowId: '' },
    )
  }
  // 'nearest' scrolls only when the option is not fully in view, so moving among visible rows
  // leaves the list still.
  const showHighlighted = () => popover.querySelector('[data-highlighted="true"]')?.scrollIntoView({ block: 'nearest' })
  // Replaced on each change, so that the scroll listener measures for the latest editor.
  let args = first
  const tracked = trackAnchoredPosition(popover, position(args), () => {})
  // One signal removes both listeners on detach.
  const gone = new AbortController()
  // A press must not take the focus from the text.
  popover.addEventListener('mousedown', (event) => event.preventDefault(), { signal: gone.signal })
  // Scrolling inside the popover doesn't move the caret and is ignored; `showHighlighted` can
  // itself cause it.
  const follow = ({ target }: Event) => popover.contains(target as Node) || tracked.change(position(args))
  // Scroll events of inner elements don't bubble, so only the capture phase lets the document hear
  // of them.
  document.addEventListener('scroll', follow, { capture: true, passive: true, signal: gone.signal })
  showHighlighted()
  return {
    // The words must be compared before `args` is replaced. Measuring is skipped for the same
    // word, but the highlight is shown either way.
    change(next) {
      if (next.word !== args.word) tracked.change(position(next))
      args = next
      showHighlighted()
    },
    detach() {
      gone.abort()
      tracked.stop()
    },
  }
})
