/*
 * Draws the chat from the model and turns what people do into messages, without keeping state of
 * its own. The top component fills the slots of the viewport frame: header, thread list,
 * transcript with composer, info panel and recovery dialog. Prompts are composed into one text
 * when sent and taken apart again when drawn. Transcript and info panel both search the messages
 * for the latest self-improvement loop, so the cards and the panel tell of the same one.
 */
import { derive, type Here, memo, perItem } from '#platform/page/index.ts'
import { composePromptText } from '../../app/update/compose-prompt.ts'
import { fileNameOf } from '../../base/file-names.ts'
import { ChatInfoSidebar } from '../../chat/chat-info/chat-info-sidebar.tsx'
import { fileKindForPath } from '../../chat/chat-info/output-item.ts'
import { AccountRecoveryModal } from '../../chat/recovery/recovery-modal.tsx'
import { accountMenu } from '../../chat/shell/account-entries.ts'
import { SidebarAccountMenu } from '../../chat/shell/account-menu.tsx'
import { ShellHeader } from '../../chat/shell/header.tsx'
import { Sidebar, type ThreadItem } from '../../chat/shell/sidebar.tsx'
import { renderAppViewportFrame } from '../../chat/shell/viewport-frame.tsx'
import { MarkdownMessage } from '../../chat/transcript/markdown/markdown-message.tsx'
import { MessageError } from '../../chat/transcript/message-error.tsx'
import { VXComposer } from '../../composer/view/composer.tsx'
import type { RsiLoop } from '../../rsi/records.ts'
import { findLatestRsiLoop, replyReports, type TellingMessage, tellsOfLoop } from '../../rsi/reply-reports.ts'
import { LoopCards } from '../../rsi/view/loop-cards.tsx'
import { LoopSection } from '../../rsi/view/loop-section.tsx'
import { readPrompt } from '../../session/prompt-parts.ts'
import { Input } from '../../ui/controls/input.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import { type ChatAppShellShape, Msg } from '../chat-shell-model.ts'
import type { ChatConversationSummary, ChatTransportMessage } from '../chat-transport.ts'
import '../../chat/shell/app-view.css'
import '../../chat/transcript/transcript.css'

type Shell = Here<ChatAppShellShape>

/**
 * Its `value` is compared again when a menu entry is picked, and whatever doesn't match it toggles
 * focus mode. The label is added where the menu is built, as it changes with the conversation.
 */
const voiceItem = { value: 'voice', icon: 'audio-lines', testId: 'chat-shell-menu-voice' } as const

export const ChatAppShellView = ({ model, props, send }: Shell) => {
  // Focus mode hides the panel without touching `chatInfoOpen`, so the panel is back as it was
  // when focus mode ends.
  const infoShown = model.chatInfoOpen && !model.focusMode
  const isTalking = model.voice?.voiceDuplexActive
  // Just an explicit `signedIn: false` counts as signed out; a page that says nothing about it
  // keeps the id. The loop cards and the loop section get this value, while the composer and the
  // thread list go on using the model's own id.
  const accountConversation = props.signedIn === false ? '' : model.conversationId
  // Shown in the header unless a voice conversation is on, whose "Voice live" goes before it.
  const ring = model.streaming ? ({ state: 'working', label: 'Working' } as const) : undefined
  return renderAppViewportFrame({
    platform: model.platform,
    sidebarOpen: model.sidebarOpen,
    focusMode: model.focusMode,
    rightPaneMode: infoShown ? 'chat_info' : 'closed',
    header: (
      <ShellHeader
        testId="chat-shell-header"
        title={model.title}
        titleTestId="chat-shell-header-title"
        ring={isTalking ? { state: 'active', label: 'Voice live' } : ring}
        sidebar={{
          open: model.sidebarOpen,
          title: 'Sidebar',
          testId: 'chat-shell-sidebar-toggle',
          onToggle: () => send(Msg.ToggledSidebar()),
        }}
        panel={{
          open: model.chatInfoOpen,
          label: 'chat info',
          icon: 'info',
          title: 'Chat info',
          testId: 'chat-shell-info-toggle',
          onToggle: () => send(Msg.ToggledChatInfo()),
        }}
        menu={{
          testId: 'chat-shell-header-menu',
          items: [
            ...(model.voice ? [{ ...voiceItem, label: isTalking ? 'End voice' : 'Voice' }] : []),
            { value: 'focus', label: 'Focus', icon: 'maximize-2', testId: 'chat-shell-menu-focus' },
          ],
        }}
        focus={{ on: model.focusMode, testId: 'chat-shell-exit-focus', onExit: () => send(Msg.ToggledFocusMode()) }}
        onPick={(value) =>
          send(value === voiceItem.value ? Msg.ToggledVoice({ what: 'conversation' }) : Msg.ToggledFocusMode())
        }
      />
    ),
    sidebar: <Threads model={model} props={props} send={send} />,
    center: <Center model={model} accountConversation={accountConversation} send={send} />,
    rightPanel: infoShown && <ChatInfo model={model} accountConversation={accountConversation} send={send} />,
    overlays: (
      <AccountRecoveryModal
        key={`recovery-${props.accountId}`}
        open={model.recoveryModalOpen}
        accountId={props.accountId ?? null}
        signedIn={props.signedIn !== false}
        isDesktop={model.platform === 'desktop'}
        onRequestedClose={() => send(Msg.ClosedRecoveryModal())}
      />
    ),
    sidebarBackdropTestId: 'chat-shell-sidebar-backdrop',
    onCloseSidebar: () => send(Msg.ClosedSidebar()),
    // This is a toggle, so it closes the pane only because the pane is open when it is called. A
    // second call would open it again.
    onClosePane: () => send(Msg.ToggledChatInfo()),
  })
}

/** The recovery key is that of an account. */
const entriesWithKey = accountMenu.filter(({ isShown, value }) => !isShown || value === 'privacy')

/**
 * Sorts the threads into pinned ones, project folders and the rest. A pinned thread that belongs
 * to a project is listed both among the pinned ones and in its folder. The rest takes what is
 * neither pinned nor in a listed project, so the threads of an archived project, or of one that
 * isn't known, turn up there and aren't lost.
 */
const Threads = ({ model, props, send }: Pick<Shell, 'model' | 'props' | 'send'>) => {
  const { conversationId, expandedProjectIds, sidebarSearchOpen: searchOpen } = model
  // An empty query matches every title, as each string includes the empty one. Typing " Sky "
  // becomes "sky" and finds "The Sky".
  const query = model.sidebarSearchQuery.trim().toLowerCase()
  const matching = model.conversations.filter(({ title }) => title.toLowerCase().includes(query))
  // Leaving archived projects out here takes away their folders and also moves their threads to
  // the loose list, which checks against this same array.
  const projects = model.projects.filter(({ archived }) => !archived)
  // Spreading `false` adds nothing, so a thread that isn't running has no `state` at all.
  const thread = ({ id, title, running }: ChatConversationSummary): ThreadItem => ({
    id,
    title,
    ...(running && { state: 'working' }),
    current: id === conversationId,
    testId: `chat-shell-thread-${id}`,
    onSelect: () => send(Msg.SelectedConversation({ conversationId: id })),
  })
  // The loading state shows just while no thread is known, so a list that is already there stays
  // visible. The recovery entry is handed to the account menu when there is an `accountId` and the
  // person isn't signed out.
  return (
    <Sidebar
      label="Threads"
      testId="chat-shell-sidebar"
      newTestId="chat-shell-new-chat"
      onNew={() => send(Msg.StartedNewConversation({ projectId: null }))}
      search={{
        open: searchOpen,
        testId: 'chat-shell-search-toggle',
        onToggle: () => send(Msg.ToggledSidebarSearch()),
      }}
      top={
        searchOpen && (
          <Input
            type="search"
            size="sm"
            value={model.sidebarSearchQuery}
            placeholder="Search chats"
            ariaLabel="Search chats"
            clearable
            startAdornment={<Icon name="search" size={14} />}
            testId="chat-shell-search-input"
            onInput={(value) => send(Msg.UpdatedSidebarSearch({ query: value }))}
            onClear={() => send(Msg.UpdatedSidebarSearch({ query: '' }))}
          />
        )
      }
      loading={model.loadingSidebar && model.conversations.length === 0}
      emptyLabel={query ? 'No matches' : 'No threads'}
      pinnedThreads={matching.filter(({ pinned }) => pinned).map(thread)}
      folders={projects.map(({ id, name }) => {
        // Taken from the matching threads, so a search narrows the folders too. A folder without a
        // match stays in the list with no threads.
        const threads = matching.filter(({ projectId }) => projectId === id)
        // A folder counts as active while it holds the open thread, and is then expanded whatever
        // `expandedProjectIds` says. During a search all folders are expanded, so that matches
        // don't stay hidden. Neither case changes the stored ids, so the folders go back to them
        // afterwards.
        const active = threads.some((conversation) => conversation.id === conversationId)
        return {
          id,
          name,
          active,
          expanded: query !== '' || active || expandedProjectIds.includes(id),
          threads: threads.map(thread),
          testId: `chat-shell-folder-${id}`,
          newChatTestId: `chat-shell-folder-new-${id}`,
          onToggle: () => send(Msg.ToggledProjectFolder({ projectId: id })),
          // The project goes along with the request, and later into the sidebar entry, which puts
          // the new thread into this folder.
          onNewChat: () => send(Msg.StartedNewConversation({ projectId: id })),
        }
      })}
      threads={matching
        .filter(({ pinned, projectId }) => !pinned && !projects.some(({ id }) => id === projectId))
        .map(thread)}
      footerTestId="chat-shell-sidebar-account"
      footer={
        <SidebarAccountMenu
          userLabel={props.userLabel ?? 'Account'}
          userEmail={props.userEmail}
          creditsBadge={props.creditsBadge ?? '$0.00'}
          creditsTestId="chat-shell-credits"
          entries={props.accountId && props.signedIn !== false ? entriesWithKey : undefined}
          authAction={props.signedIn === false ? 'sign-in' : 'sign-out'}
          testId="chat-shell-account-trigger"
          onPicked={(picked) => send(Msg.PickedAccountItem(picked))}
        />
      }
    />
  )
}

interface PartProps extends Pick<Shell, 'model' | 'send'> {
  /** Empty without an account. */
  readonly accountConversation: string
}

/**
 * Draws the transcript above the composer. A row gets the loop only if its message tells of one;
 * the others get null, so a change in the loop leaves their props as they were.
 */
const Center = ({ model, accountConversation, send }: PartProps) => {
  const loop = findLatestRsiLoop(repliesOf(model.messages))
  // Until voice is available `voice` is null, and spreading it into the composer adds nothing.
  // `voiceDictates` comes after that spread so that it wins over a field of the same name.
  const { conversationId, loadingConversation, messages, platform, streaming, voice } = model
  // The ring takes the place of the transcript only while there are no messages, and the composer
  // stays in either case. A chat without an id keeps its draft under `draft`. During a voice
  // conversation the dictation button ends that conversation and doesn't start dictation beside
  // it. What is submitted has the typed text, files and chips joined into one prompt.
  return (
    <main
      class="vx-app-shell"
      data-has-messages={messages.length > 0 ? 'true' : 'false'}
      data-testid="chat-shell-stream-container"
    >
      {loadingConversation && messages.length === 0 ? (
        <div class="vx-app-empty" data-testid="chat-shell-loading">
          <LoadingRing size={14} label="Loading chat" />
        </div>
      ) : (
        <div class="vx-app-thread" data-testid="chat-shell-stream">
          <div class="vx-transcript">
            {messages.map((message) => (
              <MessageRow
                key={message.id}
                message={message}
                loop={tellsOfLoop(asReply(message)) ? loop : null}
                accountConversation={accountConversation}
              />
            ))}
          </div>
        </div>
      )}
      <div class="vx-app-composer-wrap">
        <div class="vx-app-composer-col">
          <VXComposer
            sessionId={conversationId}
            draftKey={conversationId || 'draft'}
            editorEngine={platform === 'mobile' ? 'textarea' : 'rich'}
            placeholder="Ask anything"
            ariaLabel="Message"
            running={streaming}
            {...voice}
            voiceDictates={!voice?.voiceDuplexActive}
            onToggledDictation={() =>
              send(Msg.ToggledVoice({ what: voice?.voiceDuplexActive ? 'conversation' : 'dictation' }))
            }
            onStoppedVoice={() => send(Msg.StoppedVoice())}
            allowFolderAttach={false}
            attachDisabledReason="Images can't be sent from here."
            testId="chat-shell-composer-bar"
            textareaTestId="chat-shell-input"
            sendTestId="chat-shell-send"
            stopTestId="chat-shell-stop"
            onSubmitted={({ prompt: text, fileAttachments, chips }) =>
              send(Msg.SubmittedPrompt({ prompt: composePromptText({ text, fileAttachments, chips }) }))
            }
            onStopped={() => send(Msg.RequestedStopTurn())}
          />
        </div>
      </div>
    </main>
  )
}

/** Such a page gets finished turns: what is said in them, and nothing of the work. */
const asReply = perItem(
  ({ role, streaming, text }: ChatTransportMessage): TellingMessage => ({
    role,
    streaming,
    text,
    rawText: text,
    activity: [],
  }),
)
/**
 * `Center` and `ChatInfo` both search this list, which is what makes them agree on the latest
 * loop.
 */
const repliesOf = derive((messages: readonly ChatTransportMessage[]) => messages.map(asReply))

interface MessageRowProps {
  readonly message: ChatTransportMessage
  /** Null when the message has no cards. */
  readonly loop: RsiLoop | null
  /**
   * Empty when signed out. It goes on to the loop cards as their conversation id.
   */
  readonly accountConversation: string
}

/**
 * The test id is built from the role, such as `chat-shell-user-msg`. Prompts are shown as plain
 * text, and whatever isn't from the user is drawn as a reply. The error stands below the message
 * it belongs to, so a refused prompt can still be read; an empty `errorText` draws nothing.
 */
const MessageRow = memo(({ message, loop, accountConversation }: MessageRowProps) => {
  const { errorText, role } = message
  return (
    <div class="vx-message" data-role={role} data-testid={`chat-shell-${role}-msg`}>
      {role === 'user' ? (
        <div class="vx-prompt">
          <div class="vx-prompt-text">{shortPrompt(message.text)}</div>
        </div>
      ) : (
        <Reply reply={asReply(message)} loop={loop} accountConversation={accountConversation} />
      )}
      {errorText && <MessageError text={errorText} detail={errorText} testId="chat-shell-error" />}
    </div>
  )
})

/**
 * Separates what the agent says from the reports it writes into the same text. The remaining words
 * are drawn as Markdown and the reports as cards, so a reply made of nothing but reports has no
 * text block.
 */
const Reply = ({ reply, loop, accountConversation }: Omit<MessageRowProps, 'message'> & { reply: TellingMessage }) => {
  const { calibrations, receipts, text } = replyReports(reply)
  return (
    <>
      {text && <MarkdownMessage content={text} className="vx-app-reply" streaming={reply.streaming} copyableCode />}
      {tellsOfLoop(reply) && (
        <LoopCards calibrations={calibrations} receipts={receipts} loop={loop} conversationId={accountConversation} />
      )}
    </>
  )
}

/** What was typed, or the names of what was sent without a word. */
function shortPrompt(text: string): string {
  // Takes apart what the composer joined. "Buy this" sent with list.txt shows "Buy this"; the file
  // alone shows "list.txt", and two files show as "a.txt, b.txt".
  const { typed, attached } = readPrompt(text)
  return typed || attached.map(({ name }) => name).join(', ')
}

/**
 * Shows where the agent works, what it changed and which connectors there are, all from the right
 * rail, with the loop below if the thread has one.
 */
const ChatInfo = ({ model, accountConversation, send }: PartProps) => {
  // Whatever the rail has besides files and connectors goes into `scope` as it is, so a field
  // added to the rail arrives there too.
  const { diffFiles, connectors, ...place } = model.rightRail
  const loop = findLatestRsiLoop(repliesOf(model.messages))
  // The path serves as the id of a file, so it has to be unique within the diff; it is also the
  // name where no file name can be got from it. The loop section is keyed by its loop, so another
  // loop gets a new section and doesn't take over the state of the last one.
  return (
    <ChatInfoSidebar
      testId="chat-shell-info-sidebar"
      scope={{ ...place, statusLabel: model.streaming ? 'Working' : 'Ready' }}
      files={diffFiles.map(({ path, additions, deletions }) => ({
        id: path,
        path,
        additions,
        deletions,
        name: fileNameOf(path) || path,
        kind: fileKindForPath(path),
        source: 'diff',
      }))}
      filesExpanded={model.chatInfoFilesExpanded}
      connectors={connectors}
      connectorsOpen={model.chatInfoConnectorsOpen}
      extraSections={loop && <LoopSection key={loop.loopId} loop={loop} conversationId={accountConversation} />}
      onToggleFilesExpanded={() => send(Msg.ToggledChatInfoFiles())}
      onToggleConnectors={() => send(Msg.ToggledChatInfoConnectors())}
    />
  )
}
