/*
 * Drives the web IDE bridge and its adapter against a scripted cloud, with `fetch` replaced and
 * the browser's own storage kept real. A test puts replies in `answers`, calls the adapter by
 * method name, and then looks at the result, at the requests in `asked` or at the events in
 * `heard`. Whatever has no scripted reply fails with 404, so a test must script each request that
 * it wants to succeed.
 */
import { Effect } from 'effect'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { askHost } from '../../host-bridge/ask-host.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { cloudRequest } from '../http-json.ts'
import { createDefaultWebIdeAdapter, installWebIdeBridge } from './install-web-ide-bridge.ts'
import { buildTranscriptMarkdown, type TranscriptMessage } from './transcript.ts'

/** What the cloud answers, by request; a number is a status. */
let answers: Readonly<Record<string, unknown>> = {}
/**
 * Requests in the order they were made, as method and path, followed by the body where there is
 * one.
 */
const asked: string[] = []
// Settings and saved permissions outlive an adapter in localStorage, so it is cleared along with
// the script, or one test would see what another left.
beforeEach(() => {
  answers = {}
  asked.length = 0
  localStorage.clear()
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (path, init) => {
    // The key holds the full path with its query, so the encoding in `answers` has to match
    // exactly.
    const request = `${init?.method} ${path}`
    asked.push(init?.body ? `${request} ${init.body}` : request)
    const answer = answers[request] ?? 404
    // A number gives an empty body with that status; anything else is sent as JSON with status
    // 200.
    return typeof answer === 'number' ? new Response('', { status: answer }) : Response.json(answer)
  })
})

/**
 * Opens a new adapter on the same storage, so calling it twice in a test acts like loading the
 * page again. The copy always reports success, because `push` returns the new length, and the
 * download always reports failure, which leads exports to the clipboard.
 */
const open = (copied: string[] = []) => {
  const adapter = createDefaultWebIdeAdapter({
    copyClipboard: async (text) => copied.push(text) > 0,
    downloadFile: () => false,
  })
  const heard: unknown[] = []
  adapter.onIdeEvent((event) => heard.push(event))
  return { adapter, heard, ask: (method: string, said = {}) => adapter.invokeIde(method, said) }
}

/**
 * The spaces around the question, the failed view and the thought are there on purpose: later
 * tests check that text is trimmed, that the view counts as not ok, and that thoughts are left
 * out.
 */
const messages: TranscriptMessage[] = [
  { id: '1', role: 'user', text: ' Where? ' },
  {
    id: '2',
    role: 'assistant',
    text: 'There.',
    errorText: 'Stopped',
    startedAtMs: 5,
    activity: [
      { id: 'a', kind: 'command', command: 'ls', exit: 0 },
      { id: 'b', kind: 'view', path: 'a.ts', found: false },
      { id: 'c', kind: 'thought', text: 'Hm' },
    ],
  },
]

test('a page without a host asks the cloud for its workspace, and still for its teams', async () => {
  const installed = installWebIdeBridge()
  onTestFinished(() => void delete hostGlobals.__vxIdeBridge)
  // A second install gives null while the first bridge is in place.
  expect(installWebIdeBridge()).toBeNull()
  answers = {
    'GET /api/teams': { teams: [] },
    'GET /api/workspace/tree?sessionId=c%2F1&dir=src%2F': {
      cwd: '/work',
      entries: [{ name: 'b.ts', path: 'src/b.ts', size: 3 }, null, { name: 'z', path: 'src/z', kind: 'dir' }],
    },
  }
  expect(await Effect.runPromise(cloudRequest('GET', '/api/teams'))).toEqual({ teams: [] })
  expect(await Effect.runPromise(askHost('ideListDir', { relDir: '/src/' }))).toMatchObject({ ok: false })
  // The id is trimmed and then encoded, so ' c/1 ' is asked for as `c%2F1`. Before this call the
  // same listing fails for want of a conversation.
  installed?.setActiveConversation(' c/1 ')
  const listed = await Effect.runPromise(askHost('ideListDir', { relDir: '/src/' }))
  // The null entry is dropped, the folder comes before the file although the cloud listed it last,
  // and its missing size reads as 0.
  expect(listed.entries).toEqual([
    { name: 'z', relPath: 'src/z', isDir: true, size: 0 },
    { name: 'b.ts', relPath: 'src/b.ts', isDir: false, size: 3 },
  ])
})

test('changes of a conversation are shown, but not those of one that the person has left', async () => {
  const { adapter, ask, heard } = open()
  const file = { path: 'a.ts', additions: 2, deletions: 1, patch: '+a' }
  answers = {
    'GET /api/workspace/diff?sessionId=one': { isGitRepo: true, branch: 'old', files: [file] },
    'GET /api/workspace/diff?sessionId=two': { isGitRepo: true, branch: 'new', files: [file] },
    'GET /api/workspace/git/status?sessionId=two': {
      branches: [
        { name: 'new', worktreePath: '/w', current: true },
        { name: 'origin/new', isRemote: true },
      ],
    },
  }
  // No wait between the two calls, so the answer for 'one' is still outstanding when 'two' takes
  // over.
  adapter.setActiveConversation('one')
  adapter.setActiveConversation('two')
  // An array pattern has to match in length too, so a late event for branch 'old' would fail this.
  await vi.waitFor(() => expect(heard).toMatchObject([{ kind: 'git', snapshot: { branch: 'new', totalAdditions: 2 } }]))
  // Emptied so that the next check proves the patch comes from the changes already loaded, without
  // another request.
  asked.length = 0
  expect(await ask('ideGitDiff', { path: 'a.ts' })).toEqual({ ok: true, patch: '+a' })
  expect(asked).toEqual([])
  // The remote branch is left out, and the worktree is derived from the branch that has a path.
  expect(await ask('ideGitWorktrees')).toMatchObject({
    branches: ['new'],
    worktrees: [{ path: '/w', isCurrent: true }],
  })
  expect(await ask('ideGitCommit', { message: ' ' })).toEqual({ ok: false, error: 'Commit message is required.' })
  expect(await ask('ideGitCommit', { message: 'Mend' })).toMatchObject({
    error: 'Start or select a Cloud conversation to inspect its workspace.',
  })
})

test('settings stay in the browser, and odd ones change nothing', async () => {
  // What is stored is mended on reading: 5000 is cut to 760, and a font size of 0 falls back to
  // 13.
  localStorage.setItem('vx.web.ide.prefs.v1', '{"panelWidth":5000,"fontSize":0,"selectedModel":"other"}')
  const { ask } = open()
  // The width rounds to 300, the unknown model is ignored, and the font size is ignored because it
  // is text and not a number.
  const changes = { panelWidth: 299.6, selectedModel: 'google/gemini-4-neon', activePanelTab: 'files', fontSize: '20' }
  const prefs = { panelWidth: 300, fontSize: 13, activePanelTab: 'files', selectedModel: 'agent-tavik/agent-tavik' }
  expect(await ask('ideGetState')).toMatchObject({ prefs: { panelWidth: 760, fontSize: 13 } })
  expect(await ask('ideSetPreferences', changes)).toMatchObject({ ok: true, prefs })
  // A second adapter sees the same values, so they were written to storage and not just held in
  // memory.
  expect(await open().ask('ideGetState')).toMatchObject({ prefs })
  expect(await ask('ideLogs')).toEqual({ ok: false, error: 'Unsupported web IDE method: ideLogs' })
})

test('an approval counts only when the cloud has it', async () => {
  const { adapter, ask } = open()
  adapter.setActiveConversation('c')
  const always = { id: 'ticket-7', decision: 'always', action: 'shell' }
  // Nothing is scripted yet, so the cloud answers 404; the next check shows that the refused
  // approval was not remembered.
  expect(await ask('ideReplyPermission', always)).toMatchObject({ ok: false })
  expect(await ask('ideSavedPermissions')).toEqual({ ok: true, permissions: [] })
  answers = { 'POST /api/sessions/c/approve': {} }
  expect(await ask('ideReplyPermission', always)).toEqual({ ok: true })
  // The number is taken out of 'ticket-7', and the decision becomes a yes with an option.
  expect(asked.at(-1)).toBe('POST /api/sessions/c/approve {"ticket":7,"answer":true,"option":"always"}')
  // The reply named no resource, so the permission is kept for '*'.
  expect(await open().ask('ideSavedPermissions')).toMatchObject({ permissions: [{ action: 'shell', resource: '*' }] })
})

test('side questions and summaries are answered beside the conversation', async () => {
  const copied: string[] = []
  const { adapter, ask, heard } = open(copied)
  expect(await ask('ideAskBtw', { question: 'Why?' })).toMatchObject({ ok: false })
  // `choices` is empty, so the answer has to come from `output_text`, trimmed.
  answers = { 'POST /api/v1/inference': { choices: [], output_text: ' So. ' } }
  expect(await ask('ideAskBtw', { question: 'Why?' })).toEqual({ ok: true, answer: 'So.' })
  // Thirty messages of at least 1800 characters each, to go beyond both the limit on messages and
  // the limit on length.
  adapter.setTranscriptMessages(
    Array.from({ length: 30 }, (_, at) => ({ ...messages[0]!, text: `${at} `.repeat(900) })),
  )
  expect(await ask('ideCompactSession')).toMatchObject({ ok: true, summary: 'So.' })
  // Cuts the method and path off the recorded request, which leaves the JSON body.
  const excerpt: string = JSON.parse(asked.at(-1)!.replace(/^\S+ \S+ /, '')).messages[1].content
  // Fourteen of the thirty messages remain, each cut to 900 characters behind its 6-character
  // label, which makes 906.
  expect(excerpt.split('\n\n').map((said) => said.length)).toEqual(Array(14).fill('USER: '.length + 900))

  adapter.setTranscriptMessages(messages)
  // The latest step comes first, and the thought is no tool, so two entries remain of three
  // activities.
  expect(heard.at(-1)).toMatchObject({
    diagnostics: {
      recentTools: [
        { name: 'read', ok: false, atMs: 5 },
        { name: 'shell', command: 'ls', ok: true },
      ],
    },
  })
  expect(await ask('ideExportDiagnostics')).toEqual({ ok: true, notice: 'Copied diagnostics JSON to clipboard.' })
  // The summary had been copied as well, before the diagnostics.
  expect(copied[0]).toBe('So.')
  // Empty patterns match whatever the entries hold, so this checks just that there are two.
  expect(JSON.parse(copied[1]!)).toMatchObject({ app: 'Vantrel Web', recentTools: [{}, {}] })
})

test('a conversation becomes a document', () => {
  const text = buildTranscriptMarkdown('', 'm', messages)
  // The time of export changes with each run, so it is replaced before comparing. An empty session
  // id is written as `local`.
  expect(text.replace(/\*\*Exported:\*\* .*/, '**Exported:** now')).toBe(`# Vantrel Conversation Transcript

- **Session:** \`local\`
- **Model:** \`m\`
- **Exported:** now

## User

Where?

## Assistant

There.

- \`$ ls\` (exit 0)
- Viewed \`a.ts\`

> Error: Stopped
`)
})
