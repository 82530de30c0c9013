/*
 * Runs the program several times over one temporary home, ending it by a quit or a kill, and
 * checks what the next run still knows. The tests share the home, the scripted model and the
 * running program, so they only work in their order: the second and the third use a program that
 * an earlier test has started. One list of model answers serves them all, and a further request
 * anywhere would shift the answers of the later tests.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { type RunningProgram, startProgram } from './program.ts'

let home: string
let model: ChatModelPeer
let program: RunningProgram
beforeAll(async () => {
  home = await mkdtemp(path.join(tmpdir(), 'vantrel-restart-'))
  // Never resolves, so the answer that waits for it stops after its first piece and its turn stays
  // open until the program is killed.
  const forEver = new Promise(() => {})
  const conversations = path.join(home, '.vantrel/projects')
  const find = { namespace: 'vantrel', toolName: 'search_conversations', arguments: { query: 'hello' } }
  // Used from top to bottom: two answers for 'Begin', one that hangs, one after the crash, two for
  // the question about the bird, and three for the files.
  model = await startChatModelPeer({
    answers: [
      [{ call: 'memory_remember', input: { key: 'bird', value: 'heron' } }],
      ['Hello.'],
      ['Half ', { until: forEver }],
      ['Still here.'],
      [
        { call: 'call_dynamic_tool', input: find },
        { call: 'grep', input: { pattern: 'Hello', path: conversations } },
        { call: 'memory_search', input: { query: 'bird' } },
      ],
      ['It was a heron.'],
      [{ call: 'read', input: { path: 'list.txt' } }],
      [
        { call: 'write', input: { path: 'new.txt', content: 'agent' } },
        { call: 'edit', input: { path: 'list.txt', oldString: '2', newString: 'two' } },
      ],
      ['Both are written.'],
    ],
  })
})
afterAll(async () => {
  await model.close()
  await rm(home, { recursive: true, maxRetries: 5 })
})

/**
 * Replaces the shared program and leaves the home as it is. The earlier program has to be ended
 * first, as nothing here stops it.
 */
const start = async () => {
  program = await startProgram(home, { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') })
}

/** Sends a prompt and waits for an event of the given kind. */
const submit = (text: string, until: string, conversationId = 'one') =>
  program.run<{ kind: string; text?: string }>(`new Promise((resolve) => {
    VantrelDesktop.agent.onEvent((event) => event.kind === '${until}' && resolve(event))
    VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: '${conversationId}', text: '${text}' })
  })`)

/**
 * Runs in the page and gives back what the host answers. The parameters go into the script as
 * JSON, so they must be plain data.
 */
const invoke = (method: string, params = {}) =>
  program.run<Record<string, unknown>>(`VantrelDesktop.ide.invoke('${method}', ${JSON.stringify(params)})`)

test('settings and conversations are there again after a restart', async () => {
  await start()
  expect(await submit('Begin', 'ended')).toMatchObject({ ending: 'finished' })
  await invoke('ideSetPrefs', { fontSize: 15 })
  expect(await program.quit()).toBe(0)

  await start()
  expect(await invoke('ideGetState')).toMatchObject({ prefs: { fontSize: 15 } })
  const { conversations } = await invoke('ideListLocalConversations')
  expect(conversations).toMatchObject([{ id: 'one', title: 'Begin' }])
  const shown = () => program.run(`document.querySelector('[data-testid="app-thread"]')?.textContent`)
  // The page fills in its thread some time after the start, hence the polling; a single look could
  // come too early.
  await expect.poll(shown).toMatch(/Begin.*Hello\./)
})

test('a conversation goes on after a crash in mid-turn', async () => {
  // Waits for the first piece of the reply and not for the end of the turn, which would never
  // come.
  expect(await submit('And now?', 'reply')).toMatchObject({ text: 'Half ' })
  await program.kill()

  await start()
  expect(await submit('And then?', 'ended')).toMatchObject({ ending: 'finished' })
  const { messages } = model.requests.at(-1)!.body
  // All that the model has read comes back as it was, though something was noted since.
  const before = model.requests[1]!.body.messages
  // The second request is the last one before the first reply. Its messages must be the exact
  // beginning of the new request, in the same order and with the same contents.
  expect(messages.slice(0, before.length)).toEqual(before)
  // What follows is the finished reply, the prompt of the broken turn, the half reply that had
  // arrived before the kill, and the new prompt.
  expect(messages.slice(before.length).map(({ content }) => content)).toEqual([
    ...['Hello.', 'And now?', 'Half ', 'And then?'],
  ])
})

test('an agent finds what was said and noted before, which lies sealed on the disk', async () => {
  await invoke('ideSetPrefs', { localModelQwen4ContextTokens: 131_072 }) // with less it has no search
  expect(await submit('Which bird was it?', 'ended', 'two')).toMatchObject({ ending: 'finished' })
  // The model made three calls in one answer, so the last three messages are their results, in the
  // order of the calls: conversation search, grep, memory search.
  const results = model.requests.at(-1)!.body.messages.slice(-3)
  const [found, said, noted] = results.map(({ content }) => content)
  const { transcriptPath } = JSON.parse(found).results[0]
  expect(said).toMatch(/"text":"Hello\."/)
  expect(noted).toContain('bird (v1): heron')
  // The same words that the tools have just found must be absent from the raw files. Reading the
  // path also proves that the search named a file that exists.
  expect(await readFile(transcriptPath, 'utf8')).not.toContain('Hello')
  expect(await readFile(path.join(home, '.vantrel/memory/events.jsonl'), 'utf8')).not.toContain('heron')
  expect(await program.quit()).toBe(0)
})

test('a turn that was undone can be put back after a restart, with what was changed by hand since', async () => {
  await start()
  await invoke('ideSetPrefs', { interactiveApprovals: false }) // nobody is there to be asked
  const { cwd } = (await invoke('ideGetState')) as { cwd: string }
  const read = (name: string) => readFile(path.join(cwd, name), 'utf8')
  const list = path.join(cwd, 'list.txt')
  // The agent's edit turns the 2 into 'two', which gives 1, two, 3. It needs this file to be there
  // before the prompt is sent.
  await writeFile(list, '1\n2\n3\n')
  expect(await submit('Write them', 'ended', 'three')).toMatchObject({ ending: 'finished' })
  // Adds a line by hand after the turn, so the file is now 1, two, 3, four and no longer what the
  // agent left.
  await writeFile(list, `${await read('list.txt')}four\n`)
  expect(await invoke('ideRevertSession', { conversationId: 'three', files: true })).toMatchObject({ skippedFiles: [] })
  // Undoing takes back just the agent's part: 'two' is 2 again while 'four' stays. The file that
  // the agent had created is gone.
  expect(await read('list.txt')).toBe('1\n2\n3\nfour\n')
  await expect(read('new.txt')).rejects.toThrow('ENOENT')
  expect(await program.quit()).toBe(0)

  await start()
  const shown = () => program.run(`document.querySelector('[data-testid="app-thread"]')?.textContent`)
  await expect.poll(shown).toBe('Turn undonePut back')
  await program.run(`document.querySelector('[data-slot="undone-turn-put-back"]').click()`)
  await expect.poll(shown).toMatch(/Write them.*Both are written\./)
  // Putting back redoes the agent's edit on top of the line added by hand, and creates new.txt
  // again with its old content.
  expect(await Promise.all(['list.txt', 'new.txt'].map(read))).toEqual(['1\ntwo\n3\nfour\n', 'agent'])
  expect(await program.quit()).toBe(0)
})
