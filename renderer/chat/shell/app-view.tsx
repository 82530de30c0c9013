/*
 * Chooses what the page shows from the model: a ring while the account is being checked, the
 * login, or the whole app. For the app it works out which place covers the conversation and which
 * pane stands beside it, then hands the header, sidebar, centre, pane and overlays to the viewport
 * frame. Nothing is kept here; the parts report back through `send`.
 */
import type { Here } from '#platform/page/index.ts'
import { isSignedInOrLocal } from '../../app/model/account.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { hasMobileBridge } from '../../host-bridge/phone-bridge.ts'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import { AccountRecoveryModal } from '../recovery/recovery-modal.tsx'
import { AppSidebar } from './app-sidebar.tsx'
import { ChatCenter } from './chat-center.tsx'
import { AppHeader, shownChatTitle } from './header.tsx'
import { headerEntries } from './header-menu.ts'
import { LoginGate } from './login-gate.tsx'
import { openPlace } from './places.ts'
import { openPane } from './right-panes.ts'
import { SpokenNews } from './spoken-news.tsx'
import { threadStates } from './thread-state.ts'
import { Toast } from './toast.tsx'
import { renderAppViewportFrame } from './viewport-frame.tsx'
import './app-view.css'

/** All that the page shows. */
export const AppView = ({ model, props: { page }, send }: Here<AppShape>) => {
  // Comes before the login check, so that the login does not flash up while it is still unknown
  // who is there.
  if (model.authState === 'checking') {
    return (
      <main class="vx-app-checking" data-testid="app-auth-checking">
        <LoadingRing size={18} />
      </main>
    )
  }
  if (!isSignedInOrLocal(model.authState)) return <LoginGate model={model} desktop={page.desktop} onMessage={send} />

  const { chatInfoOpen, focusMode, sidebarOpen, toastUndo } = model
  const { desktop } = page
  const parts = { model, desktop, onMessage: send }
  // A place, such as the settings, takes the centre. ChatCenter is then only hidden and not
  // removed, so the composer stays in the document.
  const place = openPlace(model)
  // With a place open or in focus mode there is no pane, whatever the model says, and the frame is
  // told "closed".
  const pane = place || focusMode ? undefined : openPane(model)
  // The keys decide what starts afresh: a new toastGen gives a new toast even if the notice reads
  // the same, and another account gives a new recovery dialog, so that nothing entered for one
  // account carries over to the next.
  return renderAppViewportFrame({
    focusMode,
    sidebarOpen,
    platform: hasMobileBridge() ? 'mobile' : 'desktop',
    rightPaneMode: pane?.id ?? 'closed',
    header: (
      <>
        {/* In front, where the keyboard gets to it before it has gone. */}
        {model.toastNotice && (
          <Toast
            key={`toast-${model.toastGen}`}
            notice={model.toastNotice}
            onUndo={toastUndo ? () => send(toastUndo) : undefined}
            onDismiss={() => send(AppMsg.DismissedToast({}))}
          />
        )}
        <AppHeader
          title={place?.title ?? shownChatTitle(model)}
          busy={model.submitting || model.streaming}
          conversationId={model.conversationId}
          states={threadStates(model)}
          inCall={model.voiceCall !== 'none'}
          chatInfoOpen={chatInfoOpen}
          focusMode={focusMode}
          sidebarOpen={sidebarOpen}
          chatShown={!place}
          menu={headerEntries(model, desktop)}
          onMessage={send}
        />
      </>
    ),
    sidebar: <AppSidebar {...parts} placeId={place?.id} />,
    center: (
      <>
        <ChatCenter {...parts} hidden={!!place} paneId={pane?.id ?? ''} />
        {place && <place.view key={place.id} {...parts} />}
      </>
    ),
    rightPanel: pane && <pane.view key={pane.id} {...parts} />,
    overlays: (
      <>
        <SpokenNews model={model} />
        <AccountRecoveryModal
          key={`recovery-${model.authAccountId}`}
          open={model.recoveryModalOpen}
          accountId={model.authAccountId}
          signedIn={model.authState === 'signed_in'}
          isDesktop={desktop}
          onRequestedClose={() => send(AppMsg.ClosedRecoveryModal())}
        />
      </>
    ),
    sidebarBackdropTestId: 'app-sidebar-backdrop',
    onCloseSidebar: () => send(AppMsg.ClosedSidebar()),
    // Each pane brings its own closing message; without a pane nothing is sent.
    onClosePane: () => pane && send(pane.closed),
  })
}
