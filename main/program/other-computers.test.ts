/*
 * Runs the test program beside a simulated second computer and checks what `/infer` and `/exec`
 * do: who answers a prompt, where the tools act, and what happens when the other computer is off,
 * not found yet or has become a stranger. `startBoth` sets up both sides. Its `type` sends one
 * text and waits for the end of the turn, so awaited steps run in order. Scripted answers are used
 * up one for each model request, so their order has to match the turns. The requests recorded on
 * both sides show what was sent where.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Answer, ChatModelOptions } from '#test/peers/chat-model.ts'
import { startTailnetPeer } from '#test/peers/tailnet.ts'
import { personLeaves } from '../base/person.ts'
import { conversationArchive } from '../memory/transcripts/conversation-archive.ts'
import { startTestRuntime } from './runtime.fixture.ts'

/** The program, and another computer that it finds. `type` gives the answer to what a person says. */
async function startBoth(here: ChatModelOptions, there: ChatModelOptions = {}, isFound = Promise.resolve()) {
  const lab = await startTailnetPeer(there)
  // Waits for `isFound`, so a test with its own promise can hold the discovery back. By default it
  // is resolved already.
  const tailnetStatus = () => isFound.then(lab.tailnetStatus)
  const program = await startTestRuntime({ ...here, tailnetStatus })
  onTestFinished(() => lab.close())
  const { page, runtime, say } = program
  const type = async (text: string, conversationId = 'c1') => {
    // Emptied in place, since the page goes on with this same array. Otherwise the result would
    // contain the texts of earlier turns.
    page.told.length = 0
    say({ method: 'submit', conversationId, text })
    await page.hears({ kind: 'ended', conversationId })
    await runtime.engine.waitForIdle(conversationId)
    const told = page.told as { kind: string; text?: string }[]
    // Joins the replies and the closing text, if there is one. Nothing here filters by
    // conversation, so the turns of two chats mustn't overlap where the text matters.
    return told.flatMap(({ kind, text }) => (kind === 'reply' || (kind === 'ended' && text) ? [text] : [])).join('')
  }
  return { ...program, lab, type }
}

test('a chosen computer runs the model; when it is off, nobody else gets the prompt', async () => {
  const { lab, model, type } = await startBoth({ answers: [['Here.']] }, { answers: [['There.'], ['Again.']] })
  expect(await type('/infer list')).toContain('**lab** (`100.100.0.1`) — CUDA · RTX 4090 · ready · 40.0 tok/s')
  expect(await type('/INFER LAB')).toContain('switched to **LAB** ($0.00)')
  expect(await type('which GPU are you on?')).toContain('(CUDA · RTX 4090 · tailscale relay · $0.00)')
  expect(await type('My password=hunter2 fails.')).toBe('There.')
  // The password is masked before the prompt leaves for the other computer.
  expect(lab.model.requests[0]?.body.messages.at(-1).content).toContain('password=[REDACTED]')

  // The second scripted answer still arrives, so a turn gets over the loss of the grants without
  // the person doing anything.
  lab.forgetGrants()
  expect(await type('And now?')).toBe('Again.')
  lab.switchOff()
  expect(await type('Write a poem.')).toContain(`"lab" doesn't answer.\n/infer list`)
  expect(await type('/infer list')).toContain('No connected Tailscale inference hosts detected.')
  expect(await type('/infer nobody')).toContain(`"nobody" doesn't answer.`)
  // The list has come up empty by now, so the refusal uses the name as it was typed, "LAB", where
  // the first one said "lab". The failed `/infer nobody` in between hasn't changed the choice.
  expect(await type('Write another one.')).toContain(`"LAB" doesn't answer.`)
  // None of the failed prompts fell back to the model here. It answers only after `/infer local`.
  expect(model.requests).toEqual([])
  await type('/infer local')
  expect(await type('And a third one.')).toBe('Here.')
})

test('one that is off before it hears its first prompt is named, too', async () => {
  const { lab, type } = await startBoth({})
  await type('/infer lab')
  lab.switchOff()
  expect(await type('Write a poem.')).toMatch(/^"lab" doesn't answer\.\n/)
})

test('a stranger who has the address of a computer in another network hears nothing', async () => {
  const call = { call: 'read', input: { path: 'a.py' } }
  const { lab, model, type } = await startBoth({ answers: [[call], ['Read.']] }, { answers: [['There.']] })
  // Chat c2 has its tools there and c1 its model, so both ways to the other computer are put to
  // the test.
  await type(`/exec lab ${tmpdir()}`, 'c2')
  await type('/infer lab')
  expect(await type('Write a poem.')).toBe('There.')

  lab.becomeStranger()
  lab.cutConnections()
  // Only `Date` is faked: real timers and network waits go on, while the program sees eleven
  // seconds pass at once.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11_000 })
  onTestFinished(() => void vi.useRealTimers())
  // Counted once the computer has become a stranger and compared at the end, when neither list may
  // have grown.
  const [asked, workspaceRequests] = [lab.asked.length, lab.workspaceRequests.length]
  const refusal = "Nothing was sent to 100.100.0.1: Tailscale isn't running here"
  expect(await type('My secret plan.')).toContain(refusal)
  // An address typed by hand needs no lookup by name but has to meet the same refusal.
  await type('/infer http://100.100.0.1:47110')
  expect(await type('My secret plan.')).toContain(refusal)
  await type('/infer local', 'c2')
  expect(await type('Read it.', 'c2')).toBe('Read.')
  // Request 0 brought the call, and request 1 ends with its result. The refusal thus reaches the
  // model as the output of the tool, and the turn still goes on to "Read."
  expect(model.requests[1]?.body.messages.at(-1).content).toContain(refusal)
  expect(await type('/exec 100.100.0.1 /srv')).toContain(refusal)
  expect(await type('/infer list')).toContain('No connected Tailscale inference hosts detected.')
  expect([lab.asked.length, lab.workspaceRequests.length]).toEqual([asked, workspaceRequests])
})

test('a stopped command changes nothing, however late the other computer is found', async () => {
  const { promise: isFound, resolve: find } = Promise.withResolvers<void>()
  const { lab, runtime, say, type } = await startBoth({}, {}, isFound)
  for (const [conversationId, command] of [
    ['c1', '/infer lab'],
    ['c2', `/exec lab ${tmpdir()}`],
  ] as const) {
    // Not awaited, so that the interrupt comes while the command still waits for the discovery.
    // `find` releases that only after the loop.
    const stopped = type(command, conversationId)
    say({ method: 'interrupt', conversationId })
    expect(await stopped).toBe('')
  }
  find()
  // Shows that the discovery has really finished. Without this wait the checks below could pass
  // merely because nothing had been found yet.
  await vi.waitFor(() => expect(runtime.splitRouting.router.getCachedHosts()).toHaveLength(1))
  expect(await type('/exec', 'c1')).toContain('(**Tools**): **local**')
  expect(runtime.splitRouting.describeSplitRoutingTargets('c1')).toMatchObject({
    inferenceTarget: 'local',
    executionTarget: 'local',
  })
  expect(runtime.splitRouting.describeSplitRoutingTargets('c2')).toMatchObject({
    inferenceTarget: 'local',
    executionTarget: 'local',
  })
  expect(lab.workspaceRequests).toEqual([])
})

test('what branches off a chat on another computer works there, too', async () => {
  const there = await mkdtemp(path.join(tmpdir(), 'vantrel-there-'))
  onTestFinished(() => rm(there, { recursive: true }))
  const look = [{ call: 'shell', input: { command: 'pwd' } }]
  // Each of the three turns takes two answers: the call of `pwd`, then the closing text.
  const { model, runtime, type } = await startBoth({ answers: [look, ['One.'], look, ['Two.'], look, ['Three.']] })
  await type(`/exec lab ${there}`)
  expect(await type('Look around there.')).toBe('One.')
  // The side question names no conversation, so c1 has to be the current one first.
  runtime.engine.setConversation('c1')
  expect(await runtime.engine.askSideQuestion('Where are we?')).toEqual({ ok: true, answer: 'Two.' })
  expect(await runtime.engine.forkSession({ conversationId: 'fork', originalId: 'c1' })).toMatchObject({ ok: true })
  expect(await type('Look around again.', 'fork')).toBe('Three.')
  // Keeps the requests that end with the result of a tool: one each from the chat, its side
  // question and its fork. All three must have run in the same folder there.
  const seen = model.requests.map(({ body }) => body.messages.at(-1)).filter(({ role }) => role === 'tool')
  expect(seen.map(({ content }) => content)).toEqual([there, there, there])
})

test('commands and edits happen on the other computer until the tools are brought back', async () => {
  const there = await mkdtemp(path.join(tmpdir(), 'vantrel-there-'))
  onTestFinished(() => rm(there, { recursive: true }))
  const call = (name: string, input: object) => ({ call: name, input })
  // The first two answers belong to the refused write, the next three to the turn that changes
  // things, and the last two to the read after the tools are back.
  const { lab, model, page, runtime, type } = await startBoth({
    answers: [
      [call('write', { path: 'a.py', content: '' })],
      ['I may not.'],
      [
        call('edit', { path: 'a.py', oldString: '  one\n', newString: '    two\n' }),
        call('edit', { path: 'new/b.py', oldString: '', newString: 'b' }),
        call('patch', { patchText: '*** Begin Patch\n*** Add File: c\n+C\n*** End Patch' }),
      ],
      [call('shell', { command: 'cat a.py; echo oops >&2; exit 3' })],
      ['Done.'],
      [call('read', { path: 'a.py' })],
      ['Read.'],
    ],
  })
  // The same file lies in both folders, so an edit that lands on the wrong side shows.
  for (const folder of [there, runtime.activeCwd]) {
    await mkdir(folder, { recursive: true })
    await writeFile(path.join(folder, 'a.py'), 'if x:\n  one\n')
  }
  // Both "computers" are this one, so a relative folder lies below the folder of this test.
  expect(await type(`/exec lab ${path.relative('', there)}`)).toContain(`switched to **lab** (\`${there}\`)`)
  runtime.applyPrefs({ interactiveApprovals: true })
  // Not awaited, because the turn stands still until the permission is answered below.
  const refused = type('Empty it.')
  await page.hears({
    kind: 'permission_asked',
    request: expect.objectContaining({ action: 'write', message: 'On lab' }),
  })
  const [asked] = runtime.openRequests.list().permissions
  await runtime.engine.replyPermission(asked?.id ?? '', 'reject')
  expect(await refused).toBe('I may not.')
  runtime.applyPrefs({ interactiveApprovals: false })
  expect(await type('Change it.')).toBe('Done.')
  expect(await readFile(path.join(there, 'a.py'), 'utf8')).toBe('if x:\n    two\n')
  expect(await readFile(path.join(there, 'new/b.py'), 'utf8')).toBe('b')
  expect(await readFile(path.join(runtime.activeCwd, 'a.py'), 'utf8')).toBe('if x:\n  one\n')
  // Requests 0 and 1 went to the refused turn and 2 to 4 to "Change it.", so number 4 holds the
  // whole history of both.
  const said = model.requests[4]!.body.messages
  expect(said.find(({ role }) => role === 'user').content).toContain('<context_delta kind="execution_host_changed"')
  // The results come in the order of the calls: the refused write, two edits, the patch, the shell
  // command. The first three are skipped.
  const [, , , patched, ran] = said.filter(({ role }) => role === 'tool').map(({ content }) => content)
  expect(ran).toContain('if x:\n    two\noops\n[exit code: 3]')
  expect(patched).toContain("`patch` can't reach lab")
  expect(await runtime.engine.revertLastTurn({ conversationId: 'c1' })).toEqual({
    ok: false,
    error: "This turn has changed things on lab. They can't be undone.",
  })

  // Asking for the place, bringing the tools back and reading here must not add a request there.
  const requests = lab.workspaceRequests.length
  expect(await type('/exec', 'c2')).toContain('(**Tools**): **local**')
  expect(await type('/exec local')).toContain('switched to **local**')
  expect(await type('Read it.')).toBe('Read.')
  expect(lab.workspaceRequests).toHaveLength(requests)
  expect(await type('/exec 100.100.0.2 /srv')).toContain('Split routing error: ')
  expect(await type('/exec')).toContain('**local**')

  // What is chosen for no conversation holds for all that haven't been brought back.
  runtime.engine.setConversation('')
  const tower = { hostId: 'x', hostLabel: 'Tower', cwd: '/', bundle: { client: { stepZeroProbe: async () => null } } }
  await runtime.engine.bindConversationRemoteExecution('', tower)
  // Chat c2 has never chosen a place and follows the general choice. c1 was brought back with
  // `/exec local` above and keeps that.
  expect(await type('/exec', 'c2')).toContain('**Tower**')
  expect(await type('/exec')).toContain('**local**')
})

test('what is kept here of a long output can be read on, though the tools run there', async () => {
  // Kept in a variable because the path in the later answers is known only after the first turn.
  // They are pushed into the same array that the model answers from.
  const answers: Answer[] = [[{ call: 'shell', input: { command: 'seq 1 60000' } }], ['Long.']]
  const { lab, model, type } = await startBoth({ answers })
  await type(`/exec lab ${tmpdir()}`)
  await type('Count.')
  const [, kept] = /\[full output saved to (.+)\]/.exec(model.requests[1]?.body.messages.at(-1).content) ?? []
  answers.push([{ call: 'read', input: { path: kept, offset: 30_000, limit: 2 } }])
  answers.push([{ call: 'grep', input: { path: kept, pattern: '^4242$' } }], ['Read.'])
  expect(await type('Read on.')).toBe('Read.')
  // The first turn took requests 0 and 1, and number 2 opened the second. So 3 ends with the
  // result of the read and 4 with that of the search.
  const [lines, found] = model.requests.slice(3).map(({ body }) => body.messages.at(-1).content)
  // Each line of `seq` holds its own number, so the lines near offset 30,000 show by themselves
  // that the right part was read.
  expect(lines).toContain('30001')
  expect(found).toContain('4242')
  // Only file operations are counted, since the shell command itself did run there.
  expect(lab.workspaceRequests.filter(({ op }) => op.startsWith('Fs'))).toEqual([])
})

test('a chat goes on at the other computer when its host starts anew, and nowhere else while that is off', async () => {
  const there = await mkdtemp(path.join(tmpdir(), 'vantrel-there-'))
  onTestFinished(() => rm(there, { recursive: true }))
  const touch = [{ call: 'shell', input: { command: 'touch here' } }]
  const { lab, runtime, type } = await startBoth({ answers: [touch, ['Done.'], touch, ['Done.']] })
  await type(`/exec lab ${there}`)
  // The next turn has to run there without another `/exec`.
  personLeaves()
  await type('Go on.')
  expect(existsSync(path.join(there, 'here'))).toBe(true)

  personLeaves()
  lab.switchOff()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11_000 })
  onTestFinished(() => void vi.useRealTimers())
  expect(await type('Go on.')).toBe(`lab can't be reached. "/exec local" goes on here.`)
  // The refused turn has used up no answer, so the second `touch` is still there for the turn that
  // runs here.
  await type('/exec local')
  expect(await type('Go on.')).toBe('Done.')
  expect(existsSync(path.join(runtime.activeCwd, 'here'))).toBe(true)
})

test('whoever brings a chat back while its computer is looked for stays here', async () => {
  const { promise: isFound, resolve: find } = Promise.withResolvers<void>()
  const { runtime, type } = await startBoth({}, {}, isFound)
  // Writes the place straight into the archive, so that `comeBack` has a computer to look for
  // without an `/exec` before.
  await conversationArchive.keepHost('c1', { host: 'lab', folder: tmpdir() })
  // Both wait for the discovery while the person brings the chat back. Once `find` lets them go
  // on, neither may overwrite that choice.
  const turns = [1, 2].map(() => runtime.splitRouting.comeBack('c1'))
  expect(await type('/exec local')).toContain('switched to **local**')
  find()
  await Promise.all(turns)
  expect(await type('/exec')).toContain('(**Tools**): **local**')
})
