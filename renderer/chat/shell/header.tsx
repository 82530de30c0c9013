/*
 * Draws the bar at the top of a workspace in two layers. ShellHeader knows only titles, toggles,
 * menu items and callbacks; AppHeader fills it from the program's state and turns clicks into
 * messages. The status ring and the notice both read the chat states: the ring speaks for the
 * shown chat, the notice for the others. Their conditions complement each other, so a waiting chat
 * is told of in one of the two places, not in both.
 */
import type { ComponentChildren } from 'preact'
import { memo } from '#platform/page/index.ts'
import type { ChatStates } from '#shared/contracts/chat-state.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { conversationDisplayTitle, isOpeningFirst } from '../../app/model/conversations.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { type MenuItemSpec, overflowMenu } from '../../ui/controls/dropdown-menu.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { shortcutLabel } from '../../ui/shortcut-label.ts'
import type { MenuEntry } from './menu-entry.ts'
import { threadRing } from './sidebar.tsx'
import './header.css'

interface PanelToggle {
  readonly open: boolean
  /** What it shows and hides: "chat info". */
  readonly label: string
  readonly icon: IconName
  readonly title: string
  readonly testId: string
  readonly onToggle: () => void
}

export interface ShellHeaderProps {
  readonly testId: string
  readonly title: string
  readonly titleTestId: string
  /** What goes on in what the title names. */
  readonly ring?: StatusRingProps
  /**
   * Label and icon are set by ShellHeader itself, so the sidebar's button is the same in each
   * workspace that uses the bar.
   */
  readonly sidebar: Omit<PanelToggle, 'label' | 'icon'>
  /**
   * Without it there is no second toggle. It is also left out in focus mode, together with the
   * menu.
   */
  readonly panel?: PanelToggle
  readonly menu: { readonly testId: string; readonly items: readonly MenuItemSpec[] }
  /** Stands in front of what can be done. */
  readonly notice?: ComponentChildren
  /** In focus mode nothing else is offered but the way out. */
  readonly focus: { readonly on: boolean; readonly testId: string; readonly onExit: () => void }
  /**
   * Gets only the value of the picked item. What it stands for is up to the caller.
   */
  readonly onPick: (value: string) => void
}

/** The bar at the top of a workspace. */
export const ShellHeader = ({ title, ring, sidebar, panel, menu, notice, focus, ...props }: ShellHeaderProps) => (
  <header
    class="vx-app-header"
    data-slot="app-header"
    data-sidebar-open={sidebar.open ? 'true' : 'false'}
    data-focus={focus.on ? 'true' : undefined}
    data-testid={props.testId}
  >
    <div class="vx-header-start">
      <ToggleButton {...sidebar} label="sidebar" icon="panel-left" />
      {ring && <StatusRing {...ring} />}
      <h1 class="vx-header-title" title={title} data-testid={props.titleTestId}>
        {title}
      </h1>
    </div>
    <div class="vx-header-end">
      {notice}
      {focus.on ? (
        <Button color="secondary" variant="ghost" size="sm" testId={focus.testId} onClick={focus.onExit}>
          <Icon name="minimize-2" />
          Exit focus
        </Button>
      ) : (
        <>
          {panel && <ToggleButton {...panel} />}
          {overflowMenu({
            key: menu.testId,
            label: 'More',
            size: 'sm',
            align: 'end',
            testId: menu.testId,
            items: menu.items,
            onPick: props.onPick,
          })}
        </>
      )}
    </div>
  </header>
)

/**
 * The button shows just an icon, so its name comes from aria-label. That says what a press will
 * do, while aria-pressed says how things are: an open panel with the label 'chat info' reads "Hide
 * chat info" and is pressed.
 */
const ToggleButton = ({ open, label, icon, title, testId, onToggle }: PanelToggle) => (
  <Button
    color="secondary"
    variant="ghost"
    size="sm"
    uniform
    testId={testId}
    attrs={{ 'aria-label': `${open ? 'Hide' : 'Show'} ${label}`, 'aria-pressed': open ? 'true' : 'false', title }}
    onClick={onToggle}
  >
    <Icon name={icon} />
  </Button>
)

/** What the header needs to know of the program. */
export interface AppHeaderProps {
  readonly title: string
  readonly busy: boolean
  readonly conversationId: string
  /**
   * Keyed by conversation id. The order of the keys matters: the notice leads to the first one
   * that waits.
   */
  readonly states: ChatStates
  /** A call by voice is on. */
  readonly inCall: boolean
  readonly sidebarOpen: boolean
  readonly focusMode: boolean
  readonly chatInfoOpen: boolean
  /** The conversation is what is shown. */
  readonly chatShown: boolean
  readonly menu: readonly MenuEntry[]
  readonly onMessage: (message: AppMsg) => void
}

/**
 * The memo can spare a drawing only while the props stay the same, so callers should pass the same
 * states, menu and onMessage as long as nothing in them has changed.
 */
export const AppHeader = memo(({ onMessage, ...shown }: AppHeaderProps) => (
  <ShellHeader
    testId="app-header"
    title={shown.title}
    titleTestId="app-header-title"
    ring={ringOf(shown)}
    sidebar={{
      open: shown.sidebarOpen,
      title: `Sidebar (${shortcutLabel('B')})`,
      testId: 'app-sidebar-toggle',
      onToggle: () => onMessage(AppMsg.ToggledSidebar()),
    }}
    panel={
      shown.chatShown
        ? {
            open: shown.chatInfoOpen,
            label: 'chat info',
            icon: 'info',
            title: `Chat info (${shortcutLabel('I')})`,
            testId: 'app-chat-info-toggle',
            onToggle: () => onMessage(AppMsg.ToggledChatInfoSidebar()),
          }
        : undefined
    }
    menu={{ testId: 'app-header-menu', items: shown.menu }}
    notice={<WaitingElsewhere {...shown} onSelect={(id) => onMessage(AppMsg.SelectedConversation({ id }))} />}
    focus={{
      on: shown.focusMode,
      testId: 'app-exit-focus-btn',
      onExit: () => onMessage(AppMsg.ToggledFocusMode()),
    }}
    onPick={(value) => {
      // Searches the entries of this very drawing. A value that is not among them sends nothing.
      const picked = shown.menu.find((entry) => entry.value === value)
      if (picked) onMessage(picked.message)
    }}
  />
))

type WaitingElsewhereProps = Pick<AppHeaderProps, 'states' | 'conversationId' | 'chatShown'> & {
  readonly onSelect: (id: string) => void
}

/** Says so also while the list is closed, and leads to the chat that has waited longest. */
const WaitingElsewhere = ({ states, conversationId, chatShown, onSelect }: WaitingElsewhereProps) => {
  // With a and b both waiting and a shown, only b is left: "A chat waits for you". From another
  // place, where the conversation is out of sight, both count: "2 chats wait for you".
  const waiting = Object.keys(states).filter((id) => states[id] === 'waiting' && !(chatShown && id === conversationId))
  // Objects list their keys in the order of insertion, so this is the one that was entered first.
  // Ids that look like whole numbers would be listed before the others, in ascending order. If
  // nobody waits, it is undefined and no button is drawn.
  const [first] = waiting
  // The status element stays in the page even when it is empty, since screen readers announce
  // changes within a live region that is already there.
  return (
    // It is also heard.
    <div class="contents" role="status">
      {first && (
        <Button color="secondary" variant="ghost" size="sm" testId="app-waiting-chats" onClick={() => onSelect(first)}>
          <StatusRing {...threadRing('waiting')} decorative />
          {waiting.length === 1 ? 'A chat waits for you' : `${waiting.length} chats wait for you`}
        </Button>
      )}
    </div>
  )
}

/**
 * The first that holds wins: waiting, then a voice call, then working. So a call hides that an
 * answer is being written, but not that the shown chat needs the person. If none holds, there is
 * no ring.
 */
function ringOf({ busy, chatShown, conversationId, inCall, states }: Omit<AppHeaderProps, 'onMessage'>) {
  // From another place, the notice leads to it.
  if (chatShown && states[conversationId] === 'waiting') return threadRing('waiting')
  if (inCall) return { state: 'active', label: 'Voice live', testId: 'app-voice-mini-pill' } as const
  return busy ? ({ state: 'working', label: 'Working' } as const) : undefined
}

/**
 * While the first conversation is still opening the title stays empty, so that 'New chat' doesn't
 * flash up before the real one. An id that isn't in the list gets 'New chat', as happens before a
 * chat has been listed.
 */
export function shownChatTitle(model: AppModel): string {
  if (isOpeningFirst(model)) return ''
  const { conversationId, conversations } = model
  const shown = conversations.find(({ id }) => id === conversationId)
  return shown ? conversationDisplayTitle(shown) : 'New chat'
}
