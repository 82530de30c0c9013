/*
 * Draws one lane of the waiting queue: a heading with a count, a sentence when nothing waits, and
 * a row of buttons beside each message. It keeps no state of its own; the rows come from the given
 * `queue`, and a click only reports an item id, for a move also a target lane and index, to the
 * caller. Whatever differs between the two lanes in words and icons stands in a table keyed by
 * lane.
 */
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { Badge } from '../../ui/primitives/badge.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { Lane, WaitingSnapshot } from './waiting-snapshot.ts'

interface LaneLook {
  readonly icon: IconName
  readonly label: string
  readonly empty: string
  /** The lane that a message can change to, and the words for it. */
  readonly other: Lane
  readonly move: string
  /**
   * Goes into the test id of the move button and names the target: a row of `up_next` has
   * `waiting-move-now-` before its id.
   */
  readonly moveId: string
}

const looks: Readonly<Record<Lane, LaneLook>> = {
  up_now: {
    icon: 'zap',
    label: 'Up now (steer)',
    empty: 'No live steer messages queued.',
    other: 'up_next',
    move: 'Queue next',
    moveId: 'next',
  },
  up_next: {
    icon: 'clock',
    label: 'Up next (follow-up)',
    empty: 'No follow-up messages queued.',
    other: 'up_now',
    move: 'Run next',
    moveId: 'now',
  },
}

interface WaitingLaneProps {
  readonly lane: Lane
  readonly queue: WaitingSnapshot
  readonly busy: boolean
  /**
   * `lane` and the zero-based `index` are the target. Moving up passes the row's own lane and one
   * less, so the second row asks for 0; changing lanes passes the length of the other lane, which
   * is the place after its last message.
   */
  readonly onMove: (itemId: string, lane: Lane, index: number) => void
  readonly onRemove: (itemId: string) => void
}

export const WaitingLane = ({ lane, queue, busy, onMove, onRemove }: WaitingLaneProps) => {
  const { icon, label, empty, move, moveId, other } = looks[lane]
  const items = queue.lanes[lane]
  // Shared by the buttons of all rows: while one change is under way, every one of them shows as
  // loading.
  const small = { color: 'secondary', variant: 'ghost', size: 'xs', loading: busy } as const
  return (
    <div class="vx-waiting-lane" data-testid={`waiting-lane-${lane.replace('_', '-')}`}>
      <h3>
        <Icon name={icon} size={14} /> {label}{' '}
        <Badge color={lane === 'up_now' && items.length > 0 ? 'warning' : 'secondary'}>{items.length}</Badge>
      </h3>
      {items.length === 0 && <p>{empty}</p>}
      {items.map(({ item_id: id, text }, index) => (
        <div key={id} class="vx-waiting-item" data-testid={`waiting-item-${id}`}>
          <span title={text}>{text}</span>
          {index > 0 && (
            <Button
              {...small}
              uniform
              testId={`waiting-move-up-${id}`}
              attrs={{ 'aria-label': `Move up ${text}` }}
              onClick={() => onMove(id, lane, index - 1)}
            >
              <Icon name="arrow-up" size={14} />
            </Button>
          )}
          <Button
            {...small}
            testId={`waiting-move-${moveId}-${id}`}
            onClick={() => onMove(id, other, queue.lanes[other].length)}
          >
            {move}
          </Button>
          <Button
            {...small}
            uniform
            testId={`waiting-remove-${id}`}
            attrs={{ 'aria-label': `Remove ${text}` }}
            onClick={() => onRemove(id)}
          >
            <Icon name="x" size={14} />
          </Button>
        </div>
      ))}
    </div>
  )
}
