/*
 * Lets agents work with real files, a real git repository and real shell commands, while the model
 * that leads them is scripted by the tests. A test says a word that is at once prompt,
 * conversation id and key of a script; the model peer finds the word in the first user message,
 * hands out the next scripted answer and records the request. The tests then look at the recorded
 * requests, the files and the program's state. Repository, preferences and program are shared, so
 * some tests put back what they changed.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { LaunchedApp } from '#platform/shell/testing.ts'
import type { ShellPage } from '#platform/shell/types.ts'
import { makeAcpPeer } from '#test/peers/acp-agent.ts'
import { type Answer, type ChatModelPeer, type ChatRequest, startChatModelPeer } from '#test/peers/chat-model.ts'
import { startInternet } from '#test/peers/internet.ts'
import { startMcpPeer } from '#test/peers/mcp-server.ts'
import { startSearchPeer } from '#test/peers/search.ts'
import { launchProgram } from './program.ts'

let folder: string
let project: string
let search: Awaited<ReturnType<typeof startSearchPeer>>
let internet: ReturnType<typeof startInternet>
let model: ChatModelPeer
let app: LaunchedApp
let page: ShellPage
/** What the model says next in a conversation that began with the word. */
const scripts = new Map<string, Answer[]>()
/**
 * Requests by word in the order they came. The second one is the first to carry the results of
 * tool calls.
 */
const heard = new Map<string, ChatRequest[]>()
const refusals: string[] = []
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'vantrel-harness-'))
  project = path.join(folder, 'project')
  execFileSync('git', ['init', '--quiet', project])
  writeFileSync(path.join(project, 'birds.txt'), 'heron\n')
  // Given with the command, so that the commit does not depend on a git identity set up on the
  // machine.
  const author = ['-c', 'user.name=a', '-c', 'user.email=a@a.test']
  execFileSync('git', ['add', '.'], { cwd: project })
  execFileSync('git', [...author, 'commit', '--quiet', '--message', 'Birds'], { cwd: project })

  search = await startSearchPeer({
    key: 'key',
    results: [{ title: 'Herons', url: 'https://herons.example/', text: 'They wade.' }],
    // One service turns each query away and asks for a pause of 60 seconds. For the other nothing
    // is returned, and it answers.
    refuse(service) {
      if (service !== 'exa') return
      refusals.push(service)
      return { status: 429, headers: { 'retry-after': '60' } }
    },
  })
  // Leads the addresses of both search services to the one local peer, where the path tells them
  // apart.
  internet = startInternet({
    'https://api.exa.ai/search': `${search.url}/exa`,
    'https://api.tavily.com/search': `${search.url}/tavily`,
  })
  // Answers are chosen by conversation and not from one list, because agents and their subagents
  // ask at the same time, in no fixed order.
  model = await startChatModelPeer({ aside: answerByWord, routes: { 'POST /v1/prefix/prewarm': {} } })
  const env = {
    VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''),
    EXA_API_KEY: 'key',
    TAVILY_API_KEY: 'key',
  }
  app = await launchProgram({ args: ['--cwd', project], env })
  page = (await app.firstWindow()).page
  await invoke('ideSetPrefs', { localModelQwen4ContextTokens: 131_072 }) // room for subagents
})
afterAll(async () => {
  await app.close()
  await model.close()
  internet.close()
  await search.close()
  rmSync(folder, { recursive: true })
})

function answerByWord(request: ChatRequest): Answer {
  // Later ones may quote what subagents were told.
  const prompt = JSON.stringify(request.body.messages.find(({ role }) => role === 'user'))
  // Takes the first known word that the prompt contains, so no word may occur in the first user
  // message of another conversation.
  const word = [...scripts.keys()].find((word) => prompt.includes(word))
  // Requests without tools get a plain text and are not recorded, so the counts in the tests are
  // of agent turns alone.
  if (!word || !request.body.tools?.length) return ['A title']
  heard.set(word, [...(heard.get(word) ?? []), request])
  // Each answer is used up. An agent that asks more often than its script foresees gets an error,
  // not a repeated answer.
  return scripts.get(word)?.shift() ?? { status: 500, error: `There is no more to say to ${word}.` }
}

/**
 * The arguments become part of the code that runs in the page, so they have to survive JSON.
 */
const invoke = <Result>(method: string, said: object = {}) =>
  page.run<Result>(`VantrelDesktop.ide.invoke('${method}', ${JSON.stringify(said)})`)

/** What the agent was told before each of its answers but the first. */
const told = (word: string): string[] =>
  heard
    .get(word)!
    .slice(1)
    .map(({ body }) => body.messages.at(-1).content)

/** Says the word in a conversation of that name. Gives how its turn ends. */
function say(word: string, ...answers: Answer[]) {
  // Replaces the script but not the record: a word said a second time goes on in the same
  // conversation, and its requests add up.
  scripts.set(word, answers)
  return page.run<{ ending: string }>(`new Promise((resolve) => {
    VantrelDesktop.agent.onEvent((event) => {
      if (event.kind === 'ended' && event.conversationId === '${word}') resolve(event)
    })
    VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: '${word}', text: '${word}' })
  })`)
}

const edit = (file: string, oldString: string, newString: string): Answer => [
  { call: 'edit', input: { path: file, oldString, newString } },
]

/** Tools that agents seldom need are called by way of this one. */
const gateway = (namespace: string, toolName: string, input: object) => ({
  call: 'call_dynamic_tool',
  input: { namespace, toolName, arguments: input },
})

test('an agent reads nothing a third time, and is sent back when it claims what it has not done', async () => {
  const read = [{ call: 'read', input: { path: 'birds.txt' } }]
  const change = edit('birds.txt', 'heron', 'crane')
  // Seven answers make seven requests, and told leaves out the first, so six messages are
  // expected. The third read is blocked, the read after the edit is not, and the claim about tests
  // earns a reply that asks for another answer.
  await say('CIRCLE', read, read, read, change, read, ['All tests pass.'], ['I have run no tests.'])
  expect(told('CIRCLE')).toEqual([
    expect.stringContaining('heron'),
    expect.stringContaining('heron'),
    expect.stringMatching(/blocked.*heron/s),
    expect.stringContaining('Applied'),
    expect.stringContaining('crane'),
    expect.stringContaining('AFTER your last shell verification command'),
  ])
  // Read back from the stored conversation, where the corrected reply has to be the last.
  const { messages } = await invoke<{ messages: object[] }>('ideLoadLocalConversation', { id: 'CIRCLE' })
  expect(messages.at(-1)).toMatchObject({ text: 'I have run no tests.' })
  // The tests below expect the heron again.
  execFileSync('git', ['checkout', '--quiet', 'birds.txt'], { cwd: project })
})

test('two workers change the same file, each in a worktree that their agent hears of', async () => {
  const worker = (word: string) => {
    // The path is that of the project itself, given in full. The edit has to end up in the
    // worker's worktree all the same.
    scripts.set(word, [edit(path.join(project, 'birds.txt'), 'heron', word), ['It is done.']])
    return gateway('vantrel', 'subagent', { agent: 'worker', description: word, prompt: word, worktree: true })
  }
  // More answers than the turn needs may stay unused, while one too few would end in an error.
  const thanks = ['Fine.']
  await say('FLOCK', [worker('jay'), worker('wren')], thanks, thanks, thanks)
  // The agent's turn can end before its workers do. Two requests each mean that a worker has made
  // its edit and been told the result.
  await vi.waitFor(() => expect([heard.get('jay'), heard.get('wren')]).toMatchObject([{ length: 2 }, { length: 2 }]))

  const results = heard.get('FLOCK')![1]!.body.messages.filter(({ role }) => role === 'tool')
  const birds = results.map(({ content }) => {
    // Finds the folder in the text of the tool's result, as in /some/where/worker-1.
    const [worktree = ''] = /\/\S+\/worker-\d/.exec(content) ?? []
    return readFileSync(path.join(worktree, 'birds.txt'), 'utf8')
  })
  // Sorted, since either worker may come first.
  expect(birds.sort()).toEqual(['jay\n', 'wren\n'])
  expect(readFileSync(path.join(project, 'birds.txt'), 'utf8')).toBe('heron\n')
})

/** Waits for the only question that is open, and says yes to it. */
async function allow(): Promise<object> {
  // The expectation inside is what is waited for: as long as it throws, the state is asked for
  // again. Two open questions would never satisfy it.
  const permission = await vi.waitFor(async () => {
    const { pendingPermissions } = await invoke<{ pendingPermissions: { id: string }[] }>('ideGetState')
    expect(pendingPermissions).toHaveLength(1)
    return pendingPermissions[0]!
  })
  await invoke('ideReplyPermission', { id: permission.id, decision: 'once' })
  return permission
}

test('a tool server does for a subagent only what the person allows', async () => {
  const peer = await startMcpPeer()
  const { server } = await invoke<{ server: { id: string } }>('mcpUpsertServer', { name: 'peer', url: peer.url })
  // The server must be connected before the subagent calls its tool.
  await vi.waitUntil(() => peer.sessions() > 0)
  // The subagent's script has to be in place before the turn that starts it.
  scripts.set('messenger', [[gateway('peer', 'draw.dot', {})], ['It is drawn.']])
  const task = { agent: 'worker', description: 'Draw', prompt: 'messenger' }
  await say('ERRAND', [gateway('vantrel', 'subagent', task)], ['It has gone out.'], ['Fine.'])
  expect(JSON.stringify(await allow())).toContain('peer')
  // The second request is made only when the tool call has come to an end, and its last message
  // tells how.
  await vi.waitFor(() => expect(heard.get('messenger')).toHaveLength(2))
  expect(JSON.stringify(heard.get('messenger')![1]!.body.messages.at(-1))).not.toMatch(/denied|blocked/i)
  await invoke('mcpRemoveServer', { serverId: server.id })
  await peer.close()
})

test('what another agent has done lands among changes that are not committed, if it passes its check', async () => {
  const { program } = makeAcpPeer(folder)
  await invoke('delegateAntigravitySetConfig', { enabled: true, binaryPath: program })
  const git = (...args: string[]) => execFileSync('git', args, { cwd: project, encoding: 'utf8' })
  const file = (name: string) => path.join(project, name)
  const read = () => ['birds.txt', 'new.txt', 'trees.txt'].map((name) => readFileSync(file(name), 'utf8').split('\n'))
  // Added under one name and then moved without telling git: the index knows plants.txt, while
  // trees.txt is untracked. With a changed file and a new one, that makes three kinds of
  // uncommitted change.
  writeFileSync(file('plants.txt'), 'oak\n')
  git('add', 'plants.txt')
  renameSync(file('plants.txt'), file('trees.txt'))
  writeFileSync(file('birds.txt'), 'heron\nmine\n')
  writeFileSync(file('new.txt'), 'rough\n')
  const [staged, before] = [git('diff', '--cached'), read()]

  const prompt = 'edit birds.txt\nedit new.txt\nedit trees.txt'
  // The command alone decides whether the work may land.
  const delegate = (verifyCommand: string) => {
    const task = { target: 'antigravity', description: 'Mend', prompt, verifyCommand }
    return { call: 'delegate_agent', input: task }
  }
  const results = async (word: string, verifyCommand: string) => {
    await say(word, [delegate(verifyCommand)], ['So be it.'])
    return heard.get(word)![1]!.body.messages.at(-1).content
  }
  // Listing a file that does not exist fails, so the project has to stay as it was.
  expect(await results('BROKEN', 'ls missing.txt')).toMatch(/kept_worktree_verify_failed.*Preserved worktree at/s)
  expect(read()).toEqual(before)
  expect(await results('MENDED', 'ls new.txt')).toContain('landing="applied_cleanly"')
  // Each file has one line more than before; birds.txt, for one, goes from 3 parts to 4 when split
  // at line ends.
  expect(read().map((lines, index) => lines.length - before[index]!.length)).toEqual([1, 1, 1])
  // What was staged must be the same afterwards, although the files have changed.
  expect(git('diff', '--cached')).toBe(staged)
})

test('a call that was stopped while it waited for a file leaves the file to others', async () => {
  const notes = path.join(folder, 'notes.txt')
  writeFileSync(notes, 'one')
  await invoke('ideSetPrefs', { interactiveApprovals: true })
  // Not awaited, since the turn cannot end before its question is answered. Until then this call
  // has the file.
  const first = say('FIRST', edit(notes, 'one', 'two'), ['Done.'])
  await vi.waitFor(async () => expect(await invoke('ideGetState')).toMatchObject({ pendingPermissions: [{}] }))
  // Needs a single answer, as the turn is interrupted before the model is asked again.
  const second = say('SECOND', edit(notes, 'one', 'none'))
  await vi.waitFor(() => expect(heard.get('SECOND')).toHaveLength(1))
  await page.run(`VantrelDesktop.agent.postMessage({ method: 'interrupt', conversationId: 'SECOND' })`)
  expect(await second).toMatchObject({ ending: 'interrupted' })
  await allow()
  await first
  // Can only apply if the first edit landed and the second did not, and only gets its turn if the
  // stopped call no longer stands in line for the file.
  const third = say('THIRD', edit(notes, 'two', 'three'), ['Done.'])
  await allow()
  await third
  expect(readFileSync(notes, 'utf8')).toBe('three')
  // The program is shared, and the tests below answer no such questions.
  await invoke('ideSetPrefs', { interactiveApprovals: false })
})

test('what ends in an archived chat wakes nobody, and is told once somebody goes on there', async () => {
  // The background command runs until this file exists, so the test decides when it ends.
  const sign = path.join(folder, 'built')
  const build = { call: 'shell', input: { command: `until [ -e ${sign} ]; do sleep 0.05; done`, background: true } }
  await say('DUSK', [build], ['I wait for it.'])
  await invoke('ideUpdateLocalConversation', { id: 'DUSK', archived: true })
  // Resolves at the first update of a job that is no longer running.
  const ended = page.run(`new Promise((resolve) => {
    VantrelDesktop.agent.onEvent((event) => event.kind === 'job_update' && event.job.status !== 'running' && resolve())
  })`)
  writeFileSync(sign, '')
  await ended
  await say('DUSK', ['It is built.'])
  // Two requests belong to the first turn and one to the second. Had the job's end woken the
  // agent, there would be more.
  expect(heard.get('DUSK')).toHaveLength(3)
  expect(JSON.stringify(heard.get('DUSK')!.at(-1)!.body.messages)).toContain('<background-result')
})

test('a search service that has enough is left alone, and the next one answers', async () => {
  const look = (query: string) => [{ call: 'websearch', input: { query } }]
  await say('SEEK', look('herons'), look('cranes'), ['They wade.'])
  expect(told('SEEK')).toEqual([expect.stringContaining('They wade.'), expect.stringContaining('They wade.')])
  // The first service was asked once in two searches: the second search went straight to the
  // other.
  expect([refusals, search.queries]).toMatchObject([['exa'], [{ service: 'tavily' }, { service: 'tavily' }]])
})
