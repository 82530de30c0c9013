import type { Here } from '#platform/page/index.ts'
import { isSignedInOrLocal } from '../../app/model/account.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { hasMobileBridge } from '../../host-bridge/phone-bridge.ts'
import { LogoMark } from '../../ui/icons/logo-mark.tsx'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import { AppChatInfoSidebar } from '../chat-info/app-chat-info-sidebar.tsx'
import { SettingsView } from '../settings/settings-view.tsx'
import { AppSidebar } from './app-sidebar.tsx'
import { ChatCenter } from './chat-center.tsx'
import { AppHeader, appHeaderTitle } from './header.tsx'
import { LoginGate } from './login-gate.tsx'
import { threadNews } from './thread-state.ts'
import { Toast } from './toast.tsx'
import { renderAppViewportFrame } from './viewport-frame.tsx'
import './app-view.css'

/** All that the page shows. */
export const AppView = ({ model, props: { page }, send }: Here<AppShape>) => {
  if (model.authState === 'checking') {
    return (
      <main class="vx-app-checking" data-testid="app-auth-checking">
        <LogoMark variant="glyph" size={56} />
        <LoadingRing size={18} />
      </main>
    )
  }
  if (!isSignedInOrLocal(model.authState)) return <LoginGate model={model} desktop={page.desktop} onMessage={send} />

  const { chatInfoOpen, focusMode, settingsOpen, sidebarOpen } = model
  const showsChatInfo = chatInfoOpen && !focusMode && !settingsOpen
  return renderAppViewportFrame({
    ...{ focusMode, sidebarOpen },
    platform: hasMobileBridge() ? 'mobile' : 'desktop',
    rightPaneMode: showsChatInfo ? 'chat_info' : 'closed',
    header: (
      <AppHeader
        title={appHeaderTitle(model)}
        busy={model.submitting || model.streaming}
        waiting={threadNews(model).waiting.includes(model.conversationId)}
        {...{ chatInfoOpen, focusMode, settingsOpen, sidebarOpen }}
        onMessage={send}
      />
    ),
    sidebar: <AppSidebar model={model} onMessage={send} />,
    center: (
      <>
        <ChatCenter model={model} desktop={page.desktop} send={send} />
        {settingsOpen && <SettingsView model={model} onMessage={send} />}
      </>
    ),
    rightPanel: showsChatInfo && <AppChatInfoSidebar model={model} desktop={page.desktop} onMessage={send} />,
    overlays: model.toastNotice && (
      <Toast
        key={`toast-${model.toastGen}`}
        notice={model.toastNotice}
        onDismiss={() => send(AppMsg.DismissedToast({}))}
      />
    ),
    sidebarBackdropTestId: 'app-sidebar-backdrop',
    onCloseSidebar: () => send(AppMsg.ClosedSidebar()),
  })
}
