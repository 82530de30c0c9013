/*
 * Builds the sidebar from the program's model: threads sorted into pinned, folders and recent, the
 * search, the places, the update notice and the account menu. `AppSidebar` picks the needed
 * fields, `Threads` holds the order still under the pointer, and `ThreadList` sorts, merges the
 * search results and turns presses into messages. `threadItem` describes one row, and `foundItem`
 * adapts it for a chat found by its text. Apart from the times noted for the pointer, no state is
 * kept here; search, renaming and folders live in the model.
 */
import { component, once, set, tagged } from '#platform/page/index.ts'
import type { ChatStates } from '#shared/contracts/chat-state.ts'
import { isAgentTavikModelId } from '#shared/models/model-ids.ts'
import { canLogOut } from '../../app/model/account.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { conversationDisplayTitle, type FoundConversation } from '../../app/model/conversations.ts'
import { isAnsweredElsewhere } from '../../app/model/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { visibleTeams } from '../../app/model/teams-projects.ts'
import { formatUsdMicros } from '../../base/format.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { workingDirDisplayPath } from '../../composer/pickers/working-dir-label.ts'
import { Input } from '../../ui/controls/input.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { isOwnModel } from '../cards/local-model-setup.ts'
import { messageMenu } from '../cards/message-menu.tsx'
import { type AccountEntry, accountEntries } from './account-entries.ts'
import { SidebarAccountMenu } from './account-menu.tsx'
import type { AppPartProps } from './app-part.ts'
import { places } from './places.ts'
import { RenameForm } from './rename-form.tsx'
import { aroundWords } from './search-excerpt.ts'
import { Sidebar, type ThreadFolder, type ThreadItem } from './sidebar.tsx'
import { type ConversationsToSort, sortConversations } from './sort-conversations.ts'
import { threadStates } from './thread-state.ts'
import { UpdateBanner } from './update-banner.tsx'

interface AppSidebarProps extends AppPartProps {
  /** Of the place that is shown; none while it is the conversation. */
  readonly placeId: string | undefined
}

/** The sidebar of the page's program. While a reply grows, it has nothing to draw. */
export const AppSidebar = ({ model, desktop, placeId, onMessage }: AppSidebarProps) => {
  // Fields are handed on one by one, because the whole model would be a new prop at each change in
  // it. A search with text counts as open even when its own flag is off, so a filter in force
  // cannot be hidden. The account is named by its label, then its email, then a fixed word; the
  // trimming makes a label of mere spaces count as missing.
  return (
    <Threads
      states={threadStates(model)}
      currentId={model.conversationId}
      placeId={placeId}
      open={model.sidebarOpen}
      conversations={model.conversations}
      loading={model.conversationsLoading}
      projects={model.tp.projects}
      activeProjectId={model.tp.activeProjectId}
      expandedProjectIds={model.expandedProjectIds}
      teams={model.tp.teams}
      activeTeamId={model.tp.activeTeamId}
      olderRevealed={model.olderConversationsRevealed}
      searchOpen={model.sidebarSearchOpen || model.sidebarSearchQuery !== ''}
      query={model.sidebarSearchQuery}
      found={model.foundConversations}
      hasMore={model.listedUntil !== null}
      renamingId={model.renamingConversationId}
      renameDraft={model.renameConversationDraft}
      update={model.updateState}
      appVersion={model.appVersion}
      localOnly={model.authState === 'local_only'}
      canLogOut={canLogOut(model)}
      accountLabel={model.authLabel.trim() || model.authEmail.trim() || 'Account'}
      accountEmail={model.authEmail.trim()}
      credits={creditsOf(model)}
      accountMenu={accountEntries(model, desktop)}
      onMessage={onMessage}
    />
  )
}

/** What is left to spend; models of this machine cost nothing. What a key of the person's own costs, only its provider knows. */
function creditsOf(model: AppModel): string | undefined {
  // Signed in with a loaded balance, that balance is shown whichever model is chosen.
  const { authState, credits, selectedModel } = model
  // Until the balance has been loaded this falls through to the rule for models of this machine,
  // so a wrong balance is not shown meanwhile.
  if (authState === 'signed_in' && credits.loaded) return formatUsdMicros(credits.balanceUsdMicros)
  // A model can count as the person's own and still be answered elsewhere. Then `$0.00` would be
  // untrue, and no amount is shown.
  const isPaidElsewhere = isAgentTavikModelId(selectedModel) && isAnsweredElsewhere(model)
  return isOwnModel(selectedModel) && !isPaidElsewhere ? '$0.00' : undefined
}

/**
 * The time is left out here because `ThreadList` reads the clock when it draws; as a prop it would
 * differ at each drawing.
 */
interface ThreadsProps extends Omit<ConversationsToSort, 'nowMs'> {
  /**
   * Looked up by conversation id; a thread without an entry has no state to show.
   */
  readonly states: ChatStates
  readonly placeId: string | undefined
  /**
   * `Threads` itself needs this, to notice that the sidebar was closed.
   */
  readonly open: boolean
  readonly loading: boolean
  readonly teams: AppModel['tp']['teams']
  readonly activeTeamId: string | null
  readonly searchOpen: boolean
  /**
   * Chats found by the search. Some may also be in the sorted lists, and `ThreadList` takes those
   * out.
   */
  readonly found: readonly FoundConversation[]
  /** The host knows older ones than all these. */
  readonly hasMore: boolean
  readonly renamingId: string | null
  readonly renameDraft: string
  readonly update: AppModel['updateState']
  readonly appVersion: string | null
  /**
   * Replaces the account's name, turns the second line into the credits with `Offline`, and hides
   * the teams.
   */
  readonly localOnly: boolean
  /**
   * Decides both the label of the last menu entry and the message it sends.
   */
  readonly canLogOut: boolean
  readonly accountLabel: string
  readonly accountEmail: string
  readonly credits: string | undefined
  readonly accountMenu: readonly AccountEntry[]
  readonly onMessage: (message: AppMsg) => void
}

interface ThreadsShape {
  props: ThreadsProps
  model: {
    /** When each was last changed, as of the moment when the pointer came to the list; null while it is elsewhere. */
    readonly seen: ReadonlyMap<string, number> | null
  }
  messages: { PointerMoved: { isThere: boolean } }
  events: {}
}
const Msg = tagged<ThreadsShape['messages']>()

/** While the pointer is over the list, nothing moves under it: the click would open another chat than was meant. */
const Threads = component<ThreadsShape>('Threads', {
  // Null means that the conversations are shown with their real times.
  init: () => ({ seen: null }),
  // Closed by a key, the list is gone without the pointer leaving it.
  subscriptions: ({ seen }, { open }) => [
    !open && seen && once('Threads/Closed', Msg.PointerMoved({ isThere: false })),
  ],
  update: {
    // Times are noted, not rows, so titles, states and pins still change under the pointer. A
    // further message with `isThere` true takes new times and thereby lets the order catch up.
    PointerMoved: (model, { isThere }, { conversations }) =>
      set(model, { seen: isThere ? new Map(conversations.map(({ id, updatedMs }) => [id, updatedMs])) : null }),
  },
  view: ({ model: { seen }, props, send }) => (
    <ThreadList
      {...props}
      conversations={seen ? inOrderOf(seen, props.conversations) : props.conversations}
      onPointer={(isThere) => send(Msg.PointerMoved({ isThere }))}
    />
  ),
})

/**
 * The noted time replaces `updatedMs` in a copy, so the later sorting by `sortConversations` works
 * from the old times too. With `a` noted at 10 and `b` at 5, a reply that moves `b` to 20 leaves
 * it below `a`. A chat that came in since has no noted time and keeps its own; one that was
 * removed is gone.
 */
const inOrderOf = (seen: ReadonlyMap<string, number>, conversations: readonly ConversationSummary[]) =>
  conversations
    .map((conversation) => ({ ...conversation, updatedMs: seen.get(conversation.id) ?? conversation.updatedMs }))
    .toSorted((a, b) => b.updatedMs - a.updatedMs)

const ThreadList = (props: ThreadsProps & { readonly onPointer: (isThere: boolean) => void }) => {
  const { localOnly, loading, onMessage, searchOpen, update } = props
  // The clock is read at each drawing, so groups that depend on age are right for that moment and
  // move on with the next one.
  const { pinned, folders, recent, remainingOlder } = sortConversations({ ...props, nowMs: Date.now() })
  const item = (conversation: ConversationSummary) => threadItem(conversation, props)
  // Spaces alone do not count as a search here, although the field stays open for them.
  const isSearch = props.query.trim() !== ''
  // The sorted chats as one list: pinned, then those in folders, then recent. It serves to
  // recognise duplicates and to find the first match, and is left empty outside a search.
  const named = isSearch ? [...pinned, ...folders.flatMap(({ threads }) => threads), ...recent] : []
  // A chat that matches by its title and by its text would otherwise appear twice. If `named` has
  // 1 and 2 and the text search found 2 and 3, 3 alone is added.
  const foundInTexts = props.found.filter(({ id }) => !named.some((conversation) => conversation.id === id))
  // What Enter opens. A chat in the sorted lists goes before one found by its text, and it is
  // undefined when there is no match.
  const [firstFound] = [...named, ...foundInTexts]
  return (
    <Sidebar
      label="Threads"
      testId="app-sidebar"
      newTestId="app-new-chat"
      onNew={() => onMessage(AppMsg.StartedNewConversation())}
      onPointer={props.onPointer}
      search={{
        open: searchOpen,
        testId: 'app-sidebar-search-toggle',
        onToggle: () => onMessage(AppMsg.ToggledSidebarSearch()),
      }}
      places={places.flatMap(({ id, title, row }) =>
        row
          ? {
              id,
              title,
              icon: row.icon,
              current: id === props.placeId,
              testId: `app-sidebar-${id}`,
              onSelect: () => onMessage(row.message),
            }
          : [],
      )}
      top={
        searchOpen && (
          <SearchField
            query={props.query}
            onInput={(value) => onMessage(AppMsg.UpdatedSidebarSearch({ value }))}
            onEnter={() => {
              // Without a match Enter does nothing and leaves the field open, so the words can be
              // corrected.
              if (!firstFound) return
              // The chat is selected first; the message after it toggles the search, which is open
              // at this point.
              onMessage(AppMsg.SelectedConversation({ id: firstFound.id }))
              onMessage(AppMsg.ToggledSidebarSearch())
            }}
            onEscape={() => onMessage(AppMsg.ToggledSidebarSearch())}
          />
        )
      }
      loading={loading && pinned.length + folders.length + recent.length === 0}
      emptyLabel={isSearch ? 'No matches' : 'No threads'}
      pinnedThreads={pinned.map(item)}
      folders={folders.map(
        ({ threads, ...folder }): ThreadFolder => ({
          ...folder,
          threads: threads.map(item),
          testId: `app-sidebar-folder-${folder.id}`,
          newChatTestId: `app-sidebar-folder-new-${folder.id}`,
          // The folder's id is the project's id, here and for a new chat in it.
          onToggle: () => onMessage(AppMsg.ToggledProjectFolder({ projectId: folder.id })),
          onNewChat: () => onMessage(AppMsg.StartedNewProjectConversation({ projectId: folder.id })),
        }),
      )}
      threads={[...recent.map(item), ...foundInTexts.map((conversation) => foundItem(conversation, props))]}
      more={
        remainingOlder > 0 || (props.hasMore && !isSearch)
          ? {
              testId: 'app-load-more-btn',
              // `remaining` counts the older chats that are here but not shown. It can be 0, when
              // the button is there because the host has more. During a search that second reason
              // does not count, and the button depends on the hidden ones alone.
              onSelect: () => onMessage(AppMsg.ClickedLoadMoreConversations({ remaining: remainingOlder })),
            }
          : undefined
      }
      notice={
        update && (
          <UpdateBanner
            update={update}
            onApply={() => onMessage(AppMsg.RequestedApplyUpdate())}
            onRetry={() =>
              onMessage(update.canAutoApply ? AppMsg.RequestedApplyUpdate() : AppMsg.RequestedCheckForUpdate())
            }
          />
        )
      }
      footerTestId="app-sidebar-account"
      footer={
        <SidebarAccountMenu
          userLabel={localOnly ? 'Local' : props.accountLabel}
          userEmail={localOnly ? props.credits && `${props.credits} · Offline` : props.accountEmail}
          creditsBadge={props.credits}
          creditsTestId="app-sidebar-credits-amount"
          appVersion={props.appVersion ?? undefined}
          updateAvailable={update?.status === 'available'}
          entries={props.accountMenu}
          authAction={props.canLogOut ? 'sign-out' : 'sign-in'}
          workspaces={localOnly ? [] : visibleTeams(props.teams).map(({ id, name }) => ({ id, label: name }))}
          activeWorkspaceId={props.activeTeamId}
          testId="app-account-menu-trigger"
          onPicked={({ action }) => {
            // The entries are the same list that the menu was given, so an action that is not
            // among them can only be the way in or out.
            const picked = props.accountMenu.find(({ value }) => value === action)
            // Chosen by the same flag as `authAction` above, so that the message fits the label
            // that was pressed.
            const way = props.canLogOut ? AppMsg.RequestedLogout() : AppMsg.RequestedSignInFromLocalOnly()
            onMessage(picked?.message ?? way)
          }}
          onPickedWorkspace={({ id }) => onMessage(AppMsg.TpPickedTeamContext({ teamId: id }))}
        />
      }
    />
  )
}

interface SearchFieldProps {
  readonly query: string
  /**
   * Also called with an empty text when the field is cleared, so clearing needs no handler of its
   * own.
   */
  readonly onInput: (value: string) => void
  readonly onEnter: () => void
  readonly onEscape: () => void
}

const SearchField = ({ query, onInput, onEnter, onEscape }: SearchFieldProps) => (
  <Input
    type="search"
    size="sm"
    value={query}
    placeholder="Search chats"
    ariaLabel="Search chats"
    clearable
    startAdornment={<Icon name="search" size={14} />}
    testId="app-sidebar-search"
    onInput={onInput}
    onKeyDown={({ key, composing }) => {
      // Any other key finds no action here and is left to the field.
      const act = { Enter: onEnter, Escape: onEscape }[key]
      // While an input method is composing, Enter confirms the characters and Escape drops them;
      // acting on either would open a chat or close the search in the middle of a word. False is
      // returned for a key left alone, true for one acted on.
      if (!act || composing) return false
      act()
      return true
    }}
    onClear={() => onInput('')}
  />
)

/** With what was said around the words that were looked for. One that is archived can only be opened, and is back then. */
function foundItem({ archived, excerpt, ...conversation }: FoundConversation, props: ThreadsProps): ThreadItem {
  // `archived` and `excerpt` are split off in the parameters, so what remains is an ordinary
  // conversation and the row is built like the others. The menu is taken out here to be put back
  // under a condition.
  const { menu, ...item } = threadItem(conversation, props)
  // An archived chat with an excerpt reads `Archived · …words…`; a part that is missing takes its
  // separator with it.
  const subtitle = [archived && 'Archived', aroundWords(excerpt)].filter(Boolean).join(' · ')
  // Pinning, renaming and archiving are not offered for an archived chat. Spreading false adds no
  // property, so `menu` is then absent.
  return { ...item, subtitle, ...(!archived && { menu }) }
}

/**
 * Used for pinned, folder, recent and found chats alike, so a change here shows in all four.
 */
function threadItem(conversation: ConversationSummary, props: ThreadsProps): ThreadItem {
  const { id, pinned } = conversation
  const { onMessage } = props
  // The display title also names the menu and is what renaming starts from, so the person edits
  // the text they see.
  const title = conversationDisplayTitle(conversation)
  // The tooltip has the title and, on a second line, the working folder if there is one. While a
  // place is shown no thread is current, even though the model still remembers its conversation.
  // The pin entry changes its label but sends the same toggle either way. The form below the row
  // appears for the one chat whose id is being renamed.
  return {
    id,
    title,
    tooltip: [title, conversation.workspace && workingDirDisplayPath(conversation.workspace)]
      .filter(Boolean)
      .join('\n'),
    state: props.states[id],
    current: !props.placeId && id === props.currentId,
    testId: `app-sidebar-conv-${id}`,
    menu: messageMenu({
      label: `Actions for ${title}`,
      testId: `app-sidebar-row-menu-${id}`,
      items: [
        {
          label: pinned ? 'Unpin' : 'Pin',
          icon: 'pin',
          testId: `app-sidebar-pin-${id}`,
          message: AppMsg.ToggledPinConversation({ id }),
        },
        {
          label: 'Rename',
          icon: 'pencil',
          testId: `app-sidebar-rename-${id}`,
          message: AppMsg.StartedRenameConversation({ id, title }),
        },
        {
          label: 'Archive',
          icon: 'archive',
          testId: `app-sidebar-archive-${id}`,
          message: AppMsg.ArchivedConversation({ id }),
        },
      ],
      onMessage,
    }),
    below: props.renamingId === id && (
      <RenameForm
        id={id}
        title={title}
        draft={props.renameDraft}
        onInput={(value) => onMessage(AppMsg.UpdatedRenameConversationDraft({ value }))}
        onSave={() => onMessage(AppMsg.SubmittedRenameConversation())}
        onCancel={() => onMessage(AppMsg.CancelledRenameConversation())}
      />
    ),
    onSelect: () => onMessage(AppMsg.SelectedConversation({ id })),
  }
}
