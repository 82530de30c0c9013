import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { type BackgroundResult, backgroundResult } from '#platform/engine/subagent/background-result.ts'
import type { Answer } from '#test/peers/chat-model.ts'
import { VerifiedMemoryLedger } from '../../memory/ledger/verified-memory-ledger.ts'
import { openAgentStore } from '../../memory/stores/agent-store.ts'
import { mirrorPath } from '../../memory/transcripts/conversation-mirror.ts'
import { saveConversation } from '../../memory/transcripts/save-conversation.ts'
import { withSearchIndex } from '../../memory/transcripts/with-search-index.ts'
import type { DynamicNamespace } from '../../tools/dynamic-tools.ts'
import { DynamicToolRegistry } from '../../tools/dynamic-tools.ts'
import { startTestHarness } from '../harness.fixture.ts'
import { bindSubagent } from '../session/subagents.ts'
import { conversationFolder } from './conversation-folder.ts'
import { checkStoreQuotaForWrite } from './store-quota.ts'

async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-tools-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  return folder
}

type Call = [tool: string, input?: object]

/** A harness whose model makes the calls that it is told to, one after the other, and gives their results. */
async function startCalling(options: Parameters<typeof startTestHarness>[0] = {}) {
  const answers: Answer[] = []
  const started = await startTestHarness({ ...options, answers })
  const begin = (...calls: Call[]) => {
    answers.push(...calls.map(([call, input = {}]) => [{ call, input }]), ['Done.'])
    return started.ask('Go on.')
  }
  const call = async (...calls: Call[]) => {
    const before = (await started.results()).length
    await begin(...calls)
    return (await started.results()).slice(before)
  }
  return { ...started, answers, begin, call }
}

test('facts are kept for the folder of the conversation', async () => {
  const neighbours = {
    memory: new VerifiedMemoryLedger({ logPath: path.join(await temporaryFolder(), 'events.jsonl') }),
  }
  const { call, folder, harness, sessionID } = await startCalling({ neighbours })
  const version = (number: number) =>
    expect.stringMatching(new RegExp(`\\[project\\] port \\(v${number}, sha256=\\w{12}\\)`))
  expect(
    await call(
      ['memory_remember', { key: 'port', value: '3000' }],
      ['memory_remember', { key: 'port', value: '4000' }],
      ['memory_search', { query: 'port' }],
      ['memory_revise', { key: 'port', value: '4000', reason: 'resolve' }],
      ['memory_forget', { key: 'port' }],
      ['memory_search', { query: 'the port' }],
      ['memory_remember', { key: '..', value: 'x' }],
    ),
  ).toEqual([
    version(1),
    expect.stringMatching(/sha256=\w{12}\) \[CONFLICT: value differed .*\(reason='resolve'\)\]\.$/),
    '- [project] port (v2): 4000 [CONFLICT]',
    version(3),
    version(4),
    'No matching verified memory facts.',
    'MemoryRemember failed: Memory key and value are required.',
  ])

  const loaded = await neighbours.memory.verifyAndLoad()
  expect(loaded.ok && loaded.events[0]).toMatchObject({ projectRoot: folder })
  const spawn = { parentSessionID: sessionID, agent: 'worker', explicitModelOverride: false, forkRequested: false }
  bindSubagent(harness, 'ses_worker', { ...spawn, worktree: { parentCwd: folder, worktreeCwd: '/elsewhere' } })
  expect(conversationFolder(harness, 'ses_worker')).toBe(folder)
})

test('a store takes no more than its quota', async () => {
  const { harness, sessionID } = await startTestHarness({
    neighbours: { openStore: openAgentStore },
    storeQuotaBytes: 2000,
  })
  const { files } = harness.folders.ofSession(sessionID).personalStore
  const check = (tool: string, input: object) => checkStoreQuotaForWrite(harness, sessionID, tool, { ...input })
  const note = path.join(files, 'notes', 'a')
  await mkdir(path.dirname(note), { recursive: true })
  await writeFile(note, 'x'.repeat(1900))
  expect(await check('write', { path: note, content: 'ä'.repeat(1001) })).toBe(
    "Refused: store write to 'notes/a' (2,002 bytes) exceeds store quota (2,000 bytes; projected=2,002).",
  )
  expect(await check('edit', { path: note, oldString: 'x', newString: 'y'.repeat(102) })).toContain('(2,001 bytes)')
  expect(await check('edit', { path: note, oldString: 'xx', newString: 'y' })).toBeUndefined()
  expect(await check('write', { path: 'a', content: 'x'.repeat(3000) })).toBeUndefined()
})

test('an old conversation is found and read, although it lies sealed on disk', async () => {
  const key = Buffer.alloc(32, 1)
  let whoIsHere = 'ada'
  const { call, folder, harness } = await startCalling({ transcriptKey: () => key, whoIsHere: () => whoIsHere })
  const { projectsRoot, searchDb } = harness.folders
  const said = ['What colour has the fence?', 'Green, as decided.', 'Good.']
  const old = {
    conversationId: 'old',
    workspaceRoot: folder,
    transcript: said.map((text, id) => ({ type: 'user', id: String(id), text, time: { created: id } }) as const),
    projectsRoot,
    localEncryptionKey: key,
    accountId: 'ada',
  }
  withSearchIndex(searchDb, (index) => {
    for (const chat of [old, { ...old, subagentId: 'helper' }])
      saveConversation(index, { ...chat, transcriptPath: mirrorPath(chat) })
  })
  const [found = ''] = await call(['search_conversations', { query: 'fence decided', scope: 'workspace' }])
  const [{ transcriptPath }] = JSON.parse(found).results
  const [read, grep, other] = await call(
    ['read', { path: transcriptPath, offset: 2, limit: 1 }],
    ['grep', { pattern: 'colour', path: projectsRoot }],
    ['grep', { pattern: 'colour' }],
  )
  expect(read).toMatch(/^2\| .*"text":"Green, as decided\.".*\n\(More lines follow. Go on with offset 3.\)$/)
  expect(grep).toMatch(new RegExp(`^${transcriptPath}:1:.*What colour`))
  expect(other).toBe('No matches found.')

  whoIsHere = 'bob'
  const helperPath = path.join(path.dirname(transcriptPath), 'subagents', 'helper.jsonl')
  const [nothing = '', ...rest] = await call(
    ['search_conversations', { query: 'fence' }],
    ['grep', { pattern: 'colour', path: projectsRoot }],
    ['read', { path: transcriptPath }],
    ['read', { path: helperPath }],
    ['grep', { pattern: 'colour', path: helperPath }],
  )
  expect(JSON.parse(nothing).results).toEqual([])
  const missing = (file: string) => expect.stringContaining(`File not found: ${file}`)
  expect(rest).toEqual(['No matches found.', missing(transcriptPath), missing(helperPath), missing(helperPath)])
})

const docs: DynamicNamespace = {
  namespace: 'docs',
  deniedTools: ['delete'],
  tools: ['search', 'publish', 'delete'].map((name) => ({
    name,
    description: name,
    inputSchema: { type: 'object' },
    readOnly: name === 'search',
    execute: async (input) => `${name} ${JSON.stringify(input)}`,
  })),
}

test('a connected tool that acts outside needs a reason and the person', async () => {
  const dynamicTools = new DynamicToolRegistry()
  const { begin, call, engine, event, harness, results, sessionID } = await startCalling({
    neighbours: { dynamicTools },
  })
  await dynamicTools.connectNamespace(docs)
  const gateway = (toolName: string, rest?: object): Call => [
    'call_dynamic_tool',
    { toolName, arguments: { page: 1 }, ...rest },
  ]

  const [free, denied, early, silent] = await call(
    gateway('search'),
    gateway('delete', { requestApproval: true, approvalReason: 'Old.' }),
    gateway('publish'),
    gateway('publish', { requestApproval: true, approvalReason: ' ' }),
  )
  expect(free).toBe('search {"page":1}')
  expect(denied).toBe('Permission denied: external MCP tool "docs.delete" is explicitly denied by policy.')
  expect(early).toMatch(/^<system-reminder>\nExternal MCP tool "docs.publish" is not allowlisted/)
  expect(silent).toContain('requires a non-empty `approvalReason`')
  expect(harness.diag.mcpTwoStepEscalations).toBe(2)

  const publishing = begin(gateway('publish', { requestApproval: true, approvalReason: 'The page is new.' }))
  const { id, input, message } = await event('permission.asked')
  expect([message, input]).toEqual(['[mcp.docs.publish] The page is new.', { page: 1 }])
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'once' }))
  await publishing
  expect((await results()).at(-1)).toBe('publish {"page":1}')

  await dynamicTools.disconnectNamespace('docs')
  expect(await call(gateway('search'))).toEqual([expect.stringContaining('Unknown dynamic tool "search"')])
  expect(harness.mcp.free.size).toBe(0)
})

test('a role does no more than its work, and asks like everybody else', async () => {
  const { engine, event, folder, harness, sessionID } = await startTestHarness()
  const session = { location: { directory: folder }, parentID: sessionID }
  const answerOf = async (agent: string, action: string, resources: string[] = []) => {
    const { id } = await Effect.runPromise(engine.sessions.create({ ...session, agent }))
    const asserted = harness.engine.permission.assert({ sessionID: id, action, resources })
    const answer = asserted.pipe(Effect.match({ onSuccess: () => 'allowed', onFailure: () => 'refused' }))
    const asked = event('permission.asked').then(() => 'asked')
    return Promise.race([Effect.runPromise(answer), asked])
  }
  expect(await answerOf('explore', 'grep', ['a'])).toBe('allowed')
  expect(await answerOf('explore', 'memory_remember')).toBe('refused')
  expect(await answerOf('verify', 'write', ['a'])).toBe('refused')
  expect(await answerOf('worker', 'write', ['a'])).toBe('allowed')
  expect(await answerOf('worker', 'subagent')).toBe('refused')
  expect(await answerOf('worker', 'write', ['/etc/a'])).toBe('asked')
})

test('a turn that began by itself ends quietly, unless something went wrong', async () => {
  let isAutonomous = false
  const acknowledged: string[] = []
  const { answers, call, engine, results, sessionID, wait } = await startCalling({
    host: { isAutonomousTurn: () => isAutonomous, onTurnAcknowledged: (id) => acknowledged.push(id) },
  })
  const refusal = expect.stringMatching(/^Not acknowledged/)
  expect(await call(['ack_notification'])).toEqual([refusal])

  isAutonomous = true
  const wakeBy = async (end: Pick<BackgroundResult, 'status' | 'exit'>) => {
    answers.push([{ call: 'ack_notification', input: {} }], ['Done.'])
    const text = backgroundResult({ kind: 'shell', id: 'sh_1', description: 'npm test', text: '', ...end })
    await Effect.runPromise(engine.sessions.synthetic({ sessionID, text, resume: true }))
    await wait()
    return (await results()).at(-1)
  }
  expect(await wakeBy({ status: 'failed' })).toEqual(refusal)
  expect(await wakeBy({ status: 'completed', exit: 12 })).toEqual(refusal)
  expect(await wakeBy({ status: 'completed', exit: 0 })).toBe('Acknowledged.')
  expect(acknowledged).toEqual([sessionID])
})

test('the list of what is to do', async () => {
  const { call } = await startCalling()
  const todos = ['completed', 'pending', 'cancelled'].map((status) => ({ content: 'A', status }))
  const answers = ['Todos updated: 1/3 completed', 'Todos cleared']
  expect(await call(['todowrite', { todos }], ['todowrite', { todos: [] }])).toEqual(answers)
})
