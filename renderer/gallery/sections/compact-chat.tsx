import { scriptedHost } from '../../compact-chat/scripted-host.fixture.ts'
import { ChatAppShell } from '../../compact-chat/view/chat-app-shell.tsx'
import type { GallerySection } from '../section.tsx'

export const section: GallerySection = {
  title: 'Compact chat',
  services: scriptedHost(),
  view: () => (
    <div class="gallery-page">
      <ChatAppShell accountId="ada" userLabel="Ada" />
    </div>
  ),
}
