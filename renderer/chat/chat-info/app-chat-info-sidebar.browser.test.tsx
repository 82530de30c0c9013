/*
 * Runs the sidebar in a real browser inside a small program that has the app's own update
 * handlers, so a click goes through a message and the model back to the page. Two commands are
 * replaced by layers with fixed answers, and tests that need the host put a bridge into
 * hostGlobals. Checks go by test ids and by the whole text of a section, so a change of wording or
 * order shows up here.
 */
import { Effect, Layer } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { component } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import type { SubagentState } from '#shared/contracts/agent-work.ts'
import type { TurnStats } from '#shared/contracts/turn-stats.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { LoadAppChatInfoFile } from '../../app/model/commands/chat-info.ts'
import { SendAppSubagentMessage } from '../../app/model/commands/work.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { appHandlers } from '../../app/update/app-handlers.ts'
import { desktop, local, message } from '../../app/update/tell.fixture.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import '../../ui/kit.css'
import { AppChatInfoSidebar } from './app-chat-info-sidebar.tsx'

/**
 * Shared by the whole module and never emptied; a second test that sends to a subagent would also
 * find the messages of the first.
 */
const sent: object[] = []
const services = Layer.merge(
  LoadAppChatInfoFile.layer(({ path }) =>
    Effect.succeed(
      AppMsg.ChatInfoFilePreviewLoaded({ path, ok: false, content: null, truncated: false, error: 'No text.' }),
    ),
  ),
  SendAppSubagentMessage.layer((told) => {
    // Kept for the test to compare; the success that follows lets the handlers settle the message.
    sent.push(told)
    return Effect.succeed(AppMsg.SubagentMessageSettled({ id: told.subagentId, text: told.text, ok: true }))
  }),
)

/**
 * Mounts the sidebar with a local model as the base and the given fields laid over it.
 */
function open(model: Partial<AppModel>) {
  const program = component<AppShape>('Program', {
    init: () => ({ ...local, ...model }),
    update: appHandlers,
    view: ({ model, send }) => <AppChatInfoSidebar model={model} desktop onMessage={send} />,
  })
  show(program, { page: desktop }, services)
}

const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`)
/**
 * The exclamation mark only quiets the compiler: an element that isn't there makes the click fail,
 * and the test with it.
 */
const click = (testId: string) => userEvent.click(find(testId)!)
const textOf = (testId: string) => find(testId)?.textContent

test('the panel tells where a conversation runs, what it has changed, and how full the context is', async () => {
  // The empty last entry gives the patch its closing line break, which the sidebar shows as a last
  // line with a single space.
  const patch = ['diff --git a/a.ts b/a.ts', '--- a/a.ts', '+++ b/a.ts', '@@ -1 +1 @@', '-old', '+new', ''].join('\n')
  const changed = { path: 'src/a.ts', additions: 1, deletions: 1, patch }
  // With a.ts these make six files, one more than the folded list shows, so f.md appears only
  // after "Show more". Without a patch, a click on one has to load its content.
  const more = ['b', 'c', 'd', 'e', 'f'].map((name) => ({
    path: `${name}.md`,
    additions: 0,
    deletions: 0,
    patch: null,
  }))
  const image = { id: 'i', name: 'shot.png', mimeType: 'image/png', data: 'AAAA' } as const
  // Belongs to the second message; the third has none, so the panel has to look further back than
  // the newest reply.
  const stats = { outputTokens: 1500, promptTokens: 24_000 } as TurnStats
  open({
    cwd: '/work/site/',
    chatInfoGitBranch: 'main',
    chatInfoDiffFiles: [changed, ...more],
    selectedModel: 'small',
    availableModels: [{ id: 'small', name: 'Small', contextLimit: 32_000 }],
    messages: [
      message('0', 'user', 'Look', { attachments: [image] }),
      message('1', 'assistant', 'Done', { stats }),
      message('2', 'assistant', ''),
    ],
  })
  // The folder /work/site/ is told by its last part, in spite of the slash at its end.
  expect(textOf('right-sidebar-environment')).toBe('ScopeLocal filesReadysitemain')
  // 24,000 prompt tokens of a limit of 32,000 are 75%.
  expect(textOf('right-sidebar-context')).toBe('Context75% context usedAnswer: 1.5k tokens')
  expect(textOf('right-sidebar-outputs')).toBe('Files & Outputs± 6+1−1a.ts+1−1b.mdc.mdd.mde.mdShow more')
  expect(find('right-sidebar-connectors')).toBeNull()

  await click('right-sidebar-output-a.ts')
  // Only lines that can be seen count: the file headers of the patch are not expected among them.
  const lines = [...find('chat-info-diff-lines')!.children].filter((line) => line.checkVisibility())
  expect(lines.map(({ textContent }) => textContent)).toEqual(['@@ -1 +1 @@', '-old', '+new', ' '])
  await click('right-sidebar-outputs-toggle')
  await click('right-sidebar-output-f.md')
  // The text comes from the replaced command, which fails for each path.
  await vi.waitFor(() => expect(textOf('chat-info-preview-error')).toBe('No text.'))
  // A second click on the same file closes its preview.
  await click('right-sidebar-output-f.md')
  expect(find('chat-info-inline-preview')).toBeNull()
  await click('right-sidebar-output-shot.png')
  expect(find('chat-info-preview-body')!.querySelector('img')).toHaveProperty('alt', 'shot.png')
})

test.each([
  ['working', 'Working'],
  ['waiting', 'Waiting for you'],
] as const)('the panel says that an agent is %s', (state, told) => {
  // A reply is streaming in both cases, so the second one shows that waiting goes before working.
  open({ conversationId: 'c', cwd: '/p', streaming: true, chatStates: { c: state } })
  expect(textOf('right-sidebar-env-status')).toBe(told)
})

test('in a long list of files the next click in the same place hits the same file', async () => {
  // Gives 10.md to 49.md, all with two digits.
  const names = Array.from({ length: 40 }, (_, index) => `${index + 10}.md`)
  open({
    chatInfoDiffFiles: names.map((path) => ({ path, additions: 1, deletions: 0, patch: '@@ -0,0 +1 @@\n+new\n' })),
    chatInfoFilesExpanded: true,
  })
  const panel = find('app-chat-info-sidebar')!
  // Low enough that forty files don't fit, so the panel has to scroll.
  panel.style.height = '500px'
  const place = () => find('right-sidebar-output-12.md')!.getBoundingClientRect().top
  const before = place()
  await click('right-sidebar-output-12.md')
  await vi.waitFor(() => expect(find('chat-info-diff-lines')).not.toBeNull())
  // The row must not move when its preview opens, or a second click would hit another file.
  expect(place()).toBe(before)
  const { bottom } = find('chat-info-inline-preview')!.getBoundingClientRect()
  // The preview has to end within the panel, not below its lower edge.
  expect(bottom).toBeLessThanOrEqual(panel.getBoundingClientRect().bottom)

  // Nor is a file behind its own preview.
  await click('chat-info-preview-close')
  await click('right-sidebar-output-20.md')
  await vi.waitFor(() => expect(find('chat-info-diff-lines')).not.toBeNull())
  const { top } = find('chat-info-inline-preview')!.getBoundingClientRect()
  // The clicked row ends above the preview or right at its top.
  expect(find('right-sidebar-output-20.md')!.getBoundingClientRect().bottom).toBeLessThanOrEqual(top)
})

test('a subagent can be told more while it works', async () => {
  const subagent = {
    id: 's',
    title: 'Search',
    description: 'Search',
    prompt: 'Find it',
    status: 'running',
    activity: [],
    startedAtMs: 1000,
    endedAtMs: null,
    currentAction: 'Grep x',
    reply: '',
    errorText: '',
  } as unknown as SubagentState
  // Still running by its status, but held up by a permission; it is expected to show that instead
  // of its current action.
  const waiting = { ...subagent, id: 'w', title: 'Push', description: 'Push', waitingPermission: true }
  // Built from local time, so that the expected 14:05 holds in each time zone.
  const resumesAtMs = new Date(2027, 0, 3, 14, 5).getTime()
  // Failed and ended nine seconds before it is to go on, yet it can still be stopped.
  const planned = { ...subagent, id: 'p', status: 'failed', endedAtMs: resumesAtMs - 9000, resumesAtMs } as const
  open({ subagents: [subagent, waiting, planned], subagentClockMs: 43_000, activeSubagentId: 's' })
  expect(textOf('chat-info-work-open-p')).toBe('SearchGoes on at 14:05')
  expect(find('chat-info-work-stop-p')).not.toBeNull()
  expect(textOf('chat-info-work-open-s')).toBe('SearchGrep x')
  // The clock stands at 43,000 ms and the start at 1,000 ms, which makes 42 seconds.
  expect(textOf('chat-info-work-subchat-w')).toBe('PushWaiting for approval42s')
  expect([find('chat-info-work-stop-s') !== null, find('chat-info-work-stop-w')]).toEqual([true, null])
  expect(textOf('app-subagent-prompt')).toBe('Find it')

  await userEvent.type(find('app-subagent-input')!, 'Only in src{Enter}')
  // The field is emptied once the message is on its way; waiting for that lets the handlers run
  // first.
  await vi.waitFor(() => expect(find('app-subagent-input')).toHaveProperty('value', ''))
  expect(sent).toEqual([{ subagentId: 's', text: 'Only in src' }])
})

test('a connector that waits for a sign-in says so', async () => {
  const server = { id: 't', name: 'tracker', displayName: 'Tracker', enabled: true, transport: 'http' }
  // The server is listed here as needing a sign-in while its connection says connected; the
  // sign-in must win.
  const mcpState = { servers: [server], excludedServerIds: [], signInRequiredServerIds: ['t'] }
  const connected = { name: 'tracker', status: 'connected', error: '' }
  hostGlobals.__vxIdeBridge = {
    platform: 'desktop',
    // Only mcpListState gets the state; each other call gets the list of connections.
    invokeIde: async (name) => (name === 'mcpListState' ? { ok: true, mcpState } : { ok: true, servers: [connected] }),
  }
  // The bridge is global and would otherwise stay for the tests that follow, even when this one
  // fails.
  onTestFinished(() => {
    hostGlobals.__vxIdeBridge = undefined
  })
  open({ cwd: '/p', mcpConnectors: [server] })
  const ring = () => find('right-sidebar-connectors')?.querySelector('[role=img]')?.ariaLabel
  await vi.waitFor(() => expect(ring()).toBe('Needs a sign-in'))
})

test('files that only the unloaded beginning of a long chat names are listed, too', async () => {
  const said = { role: 'user', text: '', turn: 1, thinking: '', tools: [], ending: null, streaming: false }
  const piece = (name: string, earlier?: string) => ({
    ok: true,
    messages: [{ ...said, id: name, activity: [{ id: name, kind: 'view', path: `/p/${name}.md`, found: true }] }],
    earlier,
  })
  // Each piece is found by the message it lies before: m3 leads to "second" and on to m2, which
  // leads to "first" and names nothing earlier, so reading ends there.
  const pieces: Record<string, object> = { m3: piece('second', 'm2'), m2: piece('first') }
  hostGlobals.__vxIdeBridge = {
    platform: 'desktop',
    invokeIde: async (_, params) => ({ ok: true, ...pieces[String(params?.before)] }),
  }
  onTestFinished(() => {
    hostGlobals.__vxIdeBridge = undefined
  })
  open({ cwd: '/p', conversationId: 'c', earlier: 'm3', messages: [message('m3', 'user', 'Go on')] })
  // Files of the newer piece come first, as the pieces are read backwards.
  await vi.waitFor(() => expect(textOf('right-sidebar-outputs')).toBe('Files & Outputssecond.mdfirst.md'))
})
