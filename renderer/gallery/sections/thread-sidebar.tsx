import { ThreadRightSidebar } from '../../chat/chat-info/thread-right-sidebar.tsx'
import type { GallerySection } from '../section.tsx'

/** Without a cloud behind the gallery it shows what the transcript tells. */
export const section: GallerySection = {
  title: 'Thread sidebar',
  view: () => (
    <div class="gallery-panel">
      <ThreadRightSidebar
        sessionId="demo"
        signedIn={false}
        isEmptyChat={false}
        running
        executionTarget="cloud"
        environmentName="Default"
        repoSlug="ada/greetings"
        branchName="main"
        contextPct={27}
        outputTokens={1840}
        messageCount={2}
        projectId={null}
        projectName={null}
        messageOutputs={[]}
      />
    </div>
  ),
}
