/*
 * Shows the sidebar of a cloud thread without a server: the section's `cloud` function answers
 * requests from the fixed `answers` table, and `view` renders the sidebar with matching props.
 */
import { ThreadRightSidebar } from '../../chat/chat-info/thread-right-sidebar.tsx'
import { loopReply } from '../../rsi/scripted-loop.fixture.ts'
import type { GallerySection } from '../section.tsx'

/**
 * One line out and one in, which agrees with the 1 addition and 1 deletion in the diff answer. The
 * empty last item ends the text with a newline.
 */
const patch = ['--- a/src/greet.ts', '+++ b/src/greet.ts', '@@ -1 +1 @@', '-Hello', '+Good day', ''].join('\n')

/** What the cloud knows of the session, by the address without its query. */
const answers: Readonly<Record<string, object>> = {
  '/api/oauth-connections': { connections: [{ status: 'connected', provider: 'github', connectionId: 'g' }] },
  '/api/workspace/diff': { files: [{ path: 'src/greet.ts', additions: 1, deletions: 1, patch }] },
  '/api/workspace/git/status': { branch: 'polite', prUrl: 'https://git.example/pull/12', prNumber: 12 },
  '/api/workspace/file': { content: 'Good day\n' },
  '/api/sessions/greetings/snapshot': { messages: [{ role: 'assistant', text: loopReply }] },
}

/**
 * The `sessionId` below also appears in the snapshot address of `answers`, so rename both
 * together.
 */
export const section: GallerySection = {
  title: 'Thread sidebar',
  // Everything from the question mark on is dropped before the lookup. An address that the table
  // lacks gives `undefined`.
  cloud: (path) => answers[path.replace(/\?.*/, '')],
  view: () => (
    <div class="gallery-panel">
      <ThreadRightSidebar
        sessionId="greetings"
        signedIn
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
