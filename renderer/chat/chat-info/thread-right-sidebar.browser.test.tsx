/*
 * Mounts the sidebar in a browser with fetch replaced by fixed answers, and checks the text that
 * comes of them. One mounted stage serves the whole test: first load, file preview, a further
 * message, then another session. The call counter is cleared before each later step, so each count
 * covers that step alone.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { play, Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../ui/kit.css'
import { loopReply } from '../../rsi/scripted-loop.fixture.ts'
import { ThreadRightSidebar } from './thread-right-sidebar.tsx'

/**
 * Keys must equal the requested address exactly, with its query and encoding: the project "p/1"
 * becomes "p%2F1". Several entries lack fields on purpose of the expectations below: the change
 * without a path adds to the totals but gets no row.
 */
const answers: Readonly<Record<string, object>> = {
  '/api/oauth-connections': {
    connections: [
      { status: 'connected', provider: 'github', connectionId: 'gh' },
      { status: 'connected', displayName: 'Tracker' },
      { status: 'expired', provider: 'slack' },
    ],
  },
  '/api/projects/p%2F1/mcp/connectors': {
    connectors: [{ name: 'TRACKER' }, { name: 'Off', enabled: false }, { id: 'x' }],
  },
  '/api/workspace/diff?sessionId=s': { files: [{ path: 'src/a.ts', additions: 3 }, { deletions: 1 }] },
  '/api/workspace/git/status?sessionId=s': { branch: ' main ', prUrl: 'https://a.b/4', prNumber: 4 },
  '/api/sessions/s/snapshot': { snapshot: { messages: [{ text: loopReply }] } },
  '/api/workspace/file?sessionId=s&path=src%2Fa.ts': { content: 'const a = 1' },
}

const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`)
const textOf = (testId: string) => find(testId)?.textContent

test('the panel reads what belongs to a session, and again after each message', async () => {
  const asked = vi.spyOn(window, 'fetch').mockImplementation(async (path) => {
    // An address that isn't listed gets status 500 and an empty object.
    const answer = answers[String(path)]
    return new Response(JSON.stringify(answer ?? {}), { status: answer ? 200 : 500 })
  })
  const session = { signedIn: true, isEmptyChat: false, running: false, executionTarget: 'cloud' as const }
  const place = { environmentName: 'Default', repoSlug: null, branchName: null, projectId: 'p/1', projectName: null }
  // The first draw has one message. "more" changes only the count, to 2; "demo" keeps 2 and
  // changes only the session.
  const { send } = show(Stage, {
    draw: (scene) => (
      <ThreadRightSidebar
        {...session}
        {...place}
        sessionId={scene === 'demo' ? 'demo' : 's'}
        contextPct={0}
        outputTokens={0}
        messageCount={scene ? 2 : 1}
        messageOutputs={[]}
      />
    ),
  })
  // textContent joins title, host, status and branch without spaces; " main " arrives trimmed.
  await vi.waitFor(() => expect(textOf('right-sidebar-environment')).toBe('ScopeDefaultReadymain'))
  expect(textOf('right-sidebar-outputs')).toBe('Files & Outputs± 2+3−1PR #4a.ts+3')
  // "Tracker" and "TRACKER" make one entry; the expired, disabled and nameless ones don't appear.
  expect(textOf('right-sidebar-connectors')).toBe('ConnectorsGitHubTracker')
  expect(textOf('rsi-rail-trajectory')).toContain('42.5%')
  await userEvent.click(find('right-sidebar-output-a.ts')!)
  await vi.waitFor(() => expect(textOf('chat-info-file-content')).toBe('const a = 1'))

  asked.mockClear()
  send(play('more'))
  // As many requests as there are answers besides the file's.
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(5))
  asked.mockClear()
  send(play('demo'))
  await vi.waitFor(() => expect(find('right-sidebar-output-a.ts')).toBeNull())
  expect(asked).toHaveBeenCalledTimes(2)
  asked.mockRestore()
})
