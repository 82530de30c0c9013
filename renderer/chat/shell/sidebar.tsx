/*
 * Draws the sidebar from its props alone: a header with two buttons, places, thread lists, a
 * notice and a footer. `Sidebar` hands its props on to `ThreadLists`, which shows a skeleton, an
 * empty label, or pinned, foldered and loose threads. These three kinds end in the same
 * `ThreadList` rows. Nothing here keeps state: what is open, selected or loading comes from the
 * caller, and clicks go back through callbacks.
 */
import type { ComponentChildren, VNode } from 'preact'
import { Port } from '#platform/page/index.ts'
import type { ChatState } from '#shared/contracts/chat-state.ts'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { warnUiKit, warnWordBudget } from '../../ui/copy-budget.ts'
import { presentAttr } from '../../ui/headless/parts.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { Button } from '../../ui/primitives/button.tsx'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { WalkThreads } from './walk-threads.ts'
import './sidebar.css'

/**
 * The same shape serves pinned, foldered and loose threads, so a change to it reaches all three
 * lists.
 */
export interface ThreadItem {
  readonly id: string
  readonly title: string
  /** A second line. */
  readonly subtitle?: string
  /** What tells it from others of that title shows under the pointer. */
  readonly tooltip?: string
  /** None while nothing goes on in it. */
  readonly state?: ChatState
  /** It is what the centre shows. */
  readonly current: boolean
  /**
   * Marks the row as a whole; its main part gets the same id with `-hit` behind it, so `chat-1`
   * also gives `chat-1-hit`.
   */
  readonly testId: string
  /** What else can be done with it. */
  readonly menu?: VNode
  /** Stands under its row. */
  readonly below?: ComponentChildren
  readonly onSelect: () => void
}

/**
 * The caller decides whether a folder is open. `onToggle` only reports the click, and nothing
 * changes until new props arrive.
 */
export interface ThreadFolder {
  readonly id: string
  readonly name: string
  readonly expanded: boolean
  /**
   * Becomes `data-active` on the folder's section and has no say in whether the folder is
   * expanded.
   */
  readonly active: boolean
  readonly threads: readonly ThreadItem[]
  readonly testId: string
  readonly newChatTestId: string
  readonly onToggle: () => void
  readonly onNewChat: () => void
}

/** A screen that stands in place of the conversation. */
export interface PlaceItem {
  /**
   * Used as the key of the row, so it must differ from those of the other places.
   */
  readonly id: string
  readonly title: string
  readonly icon: IconName
  readonly current: boolean
  readonly testId: string
  readonly onSelect: () => void
}

export interface SidebarProps {
  readonly label: string
  readonly testId: string
  readonly newTestId: string
  readonly onNew: () => void
  /**
   * `open` does two things: it marks the search button as pressed, and it makes the empty label
   * visible instead of leaving it to screen readers.
   */
  readonly search: { readonly open: boolean; readonly testId: string; readonly onToggle: () => void }
  /**
   * Absent and empty mean the same: no list of places is drawn. Rows past `MOST_PLACES` are
   * dropped.
   */
  readonly places?: readonly PlaceItem[]
  /** Stands above the lists. */
  readonly top?: ComponentChildren
  /**
   * While true, a skeleton replaces the thread lists, the empty label and the "More" button.
   * Places and `top` stay.
   */
  readonly loading: boolean
  /**
   * Shown only if there are no pinned threads, no folders, no loose threads and no `more`. It has
   * a budget of two words.
   */
  readonly emptyLabel: string
  readonly pinnedThreads: readonly ThreadItem[]
  readonly folders: readonly ThreadFolder[]
  readonly threads: readonly ThreadItem[]
  /** Lists more threads; absent when there are none. */
  readonly more?: { readonly testId: string; readonly onSelect: () => void }
  /**
   * Stands between the lists and the footer, outside the element that `onPointer` watches.
   */
  readonly notice?: ComponentChildren
  readonly footerTestId: string
  readonly footer: ComponentChildren
  /** The pointer has come to the lists, or left them. */
  readonly onPointer?: (isThere: boolean) => void
}

/** Everything that a person has talked about with agents. */
export const Sidebar = (props: SidebarProps) => (
  <aside class="vx-sidebar" data-slot="sidebar" aria-label={props.label} data-testid={props.testId}>
    <div class="vx-sidebar-header" data-slot="sidebar-header">
      <Button color="secondary" variant="ghost" testId={props.newTestId} onClick={props.onNew}>
        <Icon name="plus" />
        New chat
      </Button>
      <Button
        color="secondary"
        variant="ghost"
        size="sm"
        uniform
        selected={props.search.open}
        testId={props.search.testId}
        attrs={{
          'aria-label': 'Search chats',
          'aria-pressed': props.search.open ? 'true' : 'false',
          title: 'Search chats',
        }}
        onClick={props.search.onToggle}
      >
        <Icon name="search" />
      </Button>
    </div>
    <Port of={WalkThreads}>
      <div
        class="vx-sidebar-content"
        data-slot="sidebar-content"
        onPointerEnter={() => props.onPointer?.(true)}
        onPointerLeave={() => props.onPointer?.(false)}
      >
        {props.places && props.places.length > 0 && <Places places={props.places} />}
        {props.top}
        <ThreadLists {...props} />
      </div>
    </Port>
    {props.notice}
    <div class="vx-sidebar-footer" data-slot="sidebar-footer" data-testid={props.footerTestId}>
      {props.footer}
    </div>
  </aside>
)

/**
 * A hard limit: what exceeds it is not drawn, besides being warned about.
 */
const MOST_PLACES = 4

const Places = ({ places }: { places: readonly PlaceItem[] }) => {
  // The warning gives the full count while the list is cut: of six places it reports six and draws
  // the first four. The order of `places` therefore decides which ones survive.
  if (places.length > MOST_PLACES) {
    warnUiKit('Sidebar', `nav has ${places.length} rows, the limit is ${MOST_PLACES}. The rest are not shown.`)
  }
  const shown = places.slice(0, MOST_PLACES)
  // Titles of places have a budget of one word; those that were cut off are not checked.
  for (const { title } of shown) warnWordBudget('Sidebar', 'nav', title, 1)
  return (
    <RowList label="Places" dividers={false}>
      {shown.map(({ id, title, icon, current, testId, onSelect }) => (
        <Row
          key={id}
          className="vx-sidebar-row"
          mainTestId={testId}
          selected={current}
          title={title}
          icon={icon}
          onSelect={onSelect}
        />
      ))}
    </RowList>
  )
}

/**
 * `props` keeps what is not a list, such as `loading`, `search` and the `testId` from which the
 * ids of the skeleton and the empty label are made.
 */
const ThreadLists = ({ pinnedThreads, folders, threads, more, ...props }: SidebarProps) => {
  warnWordBudget('Sidebar', 'emptyLabel', props.emptyLabel, 2)
  // Comes before the count below, so that lists which have not arrived yet are not announced as
  // empty.
  if (props.loading) return <SidebarSkeleton testId={`${props.testId}-loading`} />
  // A folder counts even if it holds no threads: one empty folder is enough to keep the empty
  // label away. The headings further down follow the same idea: "Pinned" and "Recent" appear only
  // when there is another group to tell them from.
  const isEmpty = pinnedThreads.length + folders.length + threads.length === 0
  return (
    <>
      {isEmpty && !more && (
        <p
          // An empty list speaks for itself, but one searched in vain does not.
          class={props.search.open ? 'vx-sidebar-empty' : 'vx-sr-only'}
          role="status"
          data-testid={`${props.testId}-empty`}
        >
          {props.emptyLabel}
        </p>
      )}
      {pinnedThreads.length > 0 && (
        <section>
          {folders.length + threads.length > 0 && <h2 class="vx-sidebar-label">Pinned</h2>}
          <ThreadList label="Pinned chats" threads={pinnedThreads} />
        </section>
      )}
      {folders.map((folder) => (
        <Folder key={folder.id} {...folder} />
      ))}
      {threads.length > 0 && (
        <section>
          {pinnedThreads.length + folders.length > 0 && <h2 class="vx-sidebar-label">Recent</h2>}
          <ThreadList label="Threads" threads={threads} />
        </section>
      )}
      {more && (
        <button type="button" class="vx-sidebar-more" data-testid={more.testId} onClick={() => more.onSelect()}>
          <Icon name="chevron-down" size={14} />
          More
        </button>
      )}
    </>
  )
}

/**
 * The row toggles the folder, and the button inside its `control` starts a chat there. A closed
 * folder draws nothing below its row, whereas an open one without threads says "No chats", so that
 * the two can be told apart.
 */
const Folder = ({ name, expanded, active, threads, onToggle, onNewChat, ...folder }: ThreadFolder) => (
  <section class="vx-sidebar-folder" data-active={presentAttr(active)}>
    <Row
      isInItem
      className="vx-sidebar-row"
      icon="folder"
      title={name}
      expanded={expanded}
      mainTestId={folder.testId}
      onSelect={onToggle}
      control={
        <Button
          color="secondary"
          variant="ghost"
          size="xs"
          uniform
          testId={folder.newChatTestId}
          attrs={{ 'aria-label': `New chat in ${name}`, title: `New chat in ${name}` }}
          onClick={onNewChat}
        >
          <Icon name="plus" />
        </Button>
      }
    />
    {expanded &&
      (threads.length > 0 ? (
        <ThreadList label={`${name} chats`} threads={threads} />
      ) : (
        <p class="vx-sidebar-empty">No chats</p>
      ))}
  </section>
)

/**
 * Each thread gets a `listitem` of its own around both its row and `below`, so what stands under a
 * row belongs to the same item. `isInItem` tells `Row` about that wrapper. `id` is the key and
 * must be unique within the list.
 */
const ThreadList = ({ label, threads }: { label: string; threads: readonly ThreadItem[] }) => (
  <RowList label={label} dividers={false}>
    {threads.map(({ id, title, subtitle, tooltip, state, current, testId, menu, below, onSelect }) => (
      // biome-ignore lint/a11y/useSemanticElements: as the list around it
      <div key={id} role="listitem">
        <Row
          isInItem
          className="vx-sidebar-row vx-sidebar-thread"
          title={title}
          tooltip={tooltip}
          subtitle={subtitle}
          ring={threadRing(state)}
          selected={current}
          control={menu}
          testId={testId}
          mainTestId={`${testId}-hit`}
          onSelect={onSelect}
        />
        {below}
      </div>
    ))}
  </RowList>
)

/** What there is to tell is also read out. An idle chat has only room for a ring: a column of grey ones says nothing. */
export const threadRing = (state: ChatState | undefined): StatusRingProps => (state ? rings[state] : { state: 'idle' })

/**
 * The `Record` over `ChatState` makes the type check fail when a state is added without a ring.
 * `threadRing` covers the missing state itself, so idle needs no entry here. `decorative: false`
 * goes with a label in all of them; the idle ring has neither.
 */
const rings: Readonly<Record<ChatState, StatusRingProps>> = {
  waiting: { state: 'semantic', tone: 'warn', label: 'Waiting on you', decorative: false },
  working: { state: 'working', label: 'Working', decorative: false },
  failed: { state: 'semantic', tone: 'alert', label: 'Failed', decorative: false },
  finished: { state: 'semantic', tone: 'ok', label: 'Finished', decorative: false },
}

/**
 * The widths differ to look like lines of text. They also serve as keys, so no two may be equal.
 */
const SidebarSkeleton = ({ testId }: { testId: string }) => (
  <div class="vx-sidebar-skeleton" role="status" aria-label="Loading" data-testid={testId}>
    {[72, 56, 80, 64].map((width) => (
      <i key={width} style={`width:${width}%`} />
    ))}
  </div>
)
