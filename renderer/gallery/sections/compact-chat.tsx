/*
 * Runs the whole compact chat shell inside the gallery, against a scripted host and a scripted
 * cloud.
 */
import { scriptedHost } from '../../compact-chat/scripted-host.fixture.ts'
import { ChatAppShell } from '../../compact-chat/view/chat-app-shell.tsx'
import { openLoopCloud } from '../../rsi/scripted-loop.fixture.ts'
import type { GallerySection } from '../section.tsx'

/**
 * Both scripts are created once, when the module loads, so rendering the view again does not
 * create new ones.
 */
export const section: GallerySection = {
  title: 'Compact chat',
  services: scriptedHost(),
  cloud: openLoopCloud(),
  view: () => (
    <div class="gallery-page">
      <ChatAppShell accountId="ada" userLabel="Ada" initialConversationId="loop" />
    </div>
  ),
}
