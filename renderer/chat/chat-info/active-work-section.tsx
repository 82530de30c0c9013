/*
 * Lists the work that goes on beside a conversation, each item as a row with a status ring, its
 * elapsed time and, where it can be stopped, a stop button. An expanded item shows its details
 * below the row. Nothing is remembered here: expanded and stopping come with the item, and clicks
 * go to its own callbacks.
 */
import type { ComponentChildren } from 'preact'
import { Row } from '../../ui/controls/rows/row.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { InfoSection } from './info-section.tsx'

/** Something that works beside the conversation. */
export interface ChatInfoWorkItem {
  /**
   * Key and test id of the list item join kind and id, so a job and a subagent may share an id
   * there; the test ids of the buttons and details hold the id alone.
   */
  readonly id: string
  /** A subagent or a background job. */
  readonly kind: 'subchat' | 'job'
  readonly title: string
  readonly status: 'running' | 'waiting' | 'failed' | 'completed' | 'stopped'
  readonly detail?: string
  readonly elapsed?: string | null
  readonly expanded?: boolean
  /** What it shows when it is expanded; without it, the preview of its output. */
  readonly detailSlot?: ComponentChildren
  /**
   * Shown only when the item is expanded and has no detailSlot; an empty text draws nothing.
   */
  readonly outputPreview?: string
  /** It has been asked to stop. */
  readonly stopping?: boolean
  /**
   * Without it the row gets no subtitle and is marked neither selected nor expanded, yet expanded
   * still shows the details below.
   */
  readonly onSelect?: () => void
  /** Left out when there is nothing to stop. */
  readonly onStop?: () => void
}

/**
 * With no items this is false, so not even the heading is drawn.
 */
export const ActiveWorkSection = ({ items }: { items: readonly ChatInfoWorkItem[] }) =>
  items.length > 0 && (
    <InfoSection
      title="Active Work"
      testId="chat-info-active-work"
      aside={<span class="vx-info-aside">{items.length}</span>}
    >
      <ul aria-label="Active Work">
        {items.map((item) => (
          <WorkBlock key={`work-${item.kind}-${item.id}`} {...item} />
        ))}
      </ul>
    </InfoSection>
  )

const WorkBlock = (item: ChatInfoWorkItem) => {
  const { id, kind, title, status, detail, elapsed, expanded = false, stopping = false, onSelect, onStop } = item
  return (
    <li
      class="vx-info-work"
      data-status={status}
      data-expanded={expanded ? 'true' : undefined}
      data-testid={`chat-info-work-${kind}-${id}`}
    >
      <Row
        isInItem
        ring={workItemRing(item)}
        title={title}
        subtitle={onSelect && detail}
        selected={onSelect && expanded}
        expanded={onSelect && expanded}
        control={
          <>
            <span>{elapsed}</span>
            {onStop && (
              <Button
                color="danger"
                variant="ghost"
                size="2xs"
                uniform
                loading={stopping}
                testId={`chat-info-work-stop-${id}`}
                attrs={{ 'aria-label': `Stop ${title}`, title: 'Stop' }}
                onClick={onStop}
              >
                <Icon name="square" />
              </Button>
            )}
          </>
        }
        mainTestId={onSelect && `chat-info-work-open-${id}`}
        onSelect={onSelect}
      />
      {expanded && <WorkDetails {...item} />}
    </li>
  )
}

/**
 * The slot wins over the preview when an item has both.
 */
const WorkDetails = ({ id, detailSlot, outputPreview }: ChatInfoWorkItem) => {
  if (detailSlot) {
    return (
      <div class="vx-info-drawer" data-testid={`chat-info-work-drawer-${id}`}>
        {detailSlot}
      </div>
    )
  }
  return outputPreview ? (
    <pre class="vx-info-output" data-testid={`chat-info-work-output-${id}`}>
      {outputPreview}
    </pre>
  ) : null
}

/**
 * Picks the ring by status; only a completed item also depends on its kind. A completed job gets
 * the tone ok, a completed subagent info. It is decorative, so the status has to be told in words
 * elsewhere.
 */
export const workItemRing = ({ kind, status }: Pick<ChatInfoWorkItem, 'kind' | 'status'>): StatusRingProps => ({
  size: 10,
  decorative: true,
  ...(
    {
      running: { state: 'working' },
      waiting: { state: 'semantic', tone: 'warn' },
      failed: { state: 'semantic', tone: 'alert' },
      completed: { state: 'semantic', tone: kind === 'subchat' ? 'info' : 'ok' },
      stopped: { state: 'idle' },
    } as const
  )[status],
})
