/*
 * Follows tasks through the Claude delegate from start to result, with a scripted peer in the
 * place of Claude Code. `startClaude` ties a manager to that peer, a temporary folder and a host
 * whose events can be looked up. Where a test has to act in the middle of a turn, it leaves
 * `runTask` unawaited, waits for a visible sign such as a question or a reply, and then acts as
 * the person or the caller. The checks look at the result, the recorded activity or what the peer
 * was asked.
 */
import { once } from 'node:events'
import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import { type ClaudeScript, startClaudePeer } from '#test/peers/claude-sdk.ts'
import { delegateHostFixture } from '../delegate-host.fixture.ts'
import { ClaudeDelegateManager } from './claude-delegate.ts'
import { type ClaudeDelegateSettings, claudeSettings } from './settings.ts'

/** Claude Code as `script` plays it, switched on, in a folder of its own. */
async function startClaude(
  script: ClaudeScript,
  settings: Partial<ClaudeDelegateSettings> = {},
  sdkIsThere: Promise<unknown> = Promise.resolve(),
) {
  const peer = await startClaudePeer(script)
  // The temporary folder may lie behind a link. Resolving it first lets tests compare `folder`
  // with the paths they get back.
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-project-')))
  const host = delegateHostFixture(folder)
  const claude = new ClaudeDelegateManager({
    host: host.host,
    // The settings of a test come last, so they can also override `enabled` and the path of the
    // peer.
    getSettings: () => ({
      ...claudeSettings(defaultDesktopPrefs),
      enabled: true,
      binaryPath: peer.program,
      ...settings,
    }),
    apiKey: { load: () => null, save: () => {}, clear: () => {} },
    appVersion: '1.0.0',
    // A test can pass a promise that it settles later, and so hold a task at the point where the
    // SDK is still loading.
    loadSdk: () => sdkIsThere.then(() => peer.sdk),
    resolveEnv: async () => ({ PATH: '', HOME: folder }),
  })
  onTestFinished(async () => {
    // The manager goes first, so that no run still uses the peer or the folder when these are
    // taken away.
    await claude.close()
    await peer.close()
    await rm(folder, { recursive: true, force: true })
  })
  // The runs of this session are found below under the conversation `shown`, without the `ses_`.
  const task = { description: 'Tidy up', prompt: 'Tidy up', parentSessionId: 'ses_shown', cwd: folder }
  const runTask = (more: Partial<Parameters<ClaudeDelegateManager['runTask']>[0]> = {}, signal?: AbortSignal) =>
    claude.runTask({ ...task, ...more }, signal)
  // Answers the latest request. Once there has been one, the wait is met at once by the old
  // request, so before a second answer a test must itself wait until the new one has arrived.
  const answer = async (reply: 'once' | 'reject') => {
    await vi.waitFor(() => expect(host.last('permission_asked')).toBeDefined())
    return claude.subagents.replyPermission?.(host.last('permission_asked')?.id ?? '', reply)
  }
  const detail = (id: string) => claude.subagents.getDetail(id)
  return { ...host, peer, folder, claude, runTask, answer, detail }
}

test('people see what it thinks, says and does, and decide on what it asks', async () => {
  const { answer, detail, folder, last, runTask } = await startClaude(async function* (claude) {
    yield* claude.think('Hm')
    yield* claude.say('I write it.')
    yield* claude.use('Read', { file_path: 'a.txt' })
    yield* claude.use('Write', { file_path: 'a.txt', content: 'new' }, 'Written')
    yield* claude.say('Done.')
  })
  await writeFile(path.join(folder, 'a.txt'), 'old')
  // Not awaited yet: the turn can't end before the person has answered both requests.
  const running = runTask()
  await answer('once')
  expect(last('permission_asked')).toMatchObject({
    action: 'claude:Read',
    resources: ['a.txt'],
    sessionId: 'ses_shown',
    suppressAlwaysAllowRule: true, // it suggests none
  })
  // Without this wait the rejection could go to the request for `Read`, which has already been
  // answered.
  await vi.waitFor(() => expect(last('permission_asked')?.action).toBe('claude:Write'))
  await answer('reject')
  const result = await running
  // A rejected tool doesn't fail the run: the script goes on to its last words. Only those after
  // the last tool make up the reply.
  expect(result).toMatchObject({ ok: true, status: 'completed', reply: 'Done.', cwd: folder, costUsd: 0.25, turns: 1 })
  // The read shows up as a view. The refused write is a command with exit 1, whose output holds
  // the reason and then the difference between `old` on disk and the `new` that was asked for.
  expect((await detail(result.subagentId))?.activity).toMatchObject([
    { kind: 'thought', text: 'Hm' },
    { kind: 'said', text: 'I write it.' },
    { kind: 'view', path: 'a.txt' },
    {
      kind: 'command',
      command: 'Write a.txt',
      exit: 1,
      output: expect.stringMatching(/^Denied by user.*\n--- a\/a.txt[\s\S]*-old\n\+new$/),
    },
  ])
})

test('people answer its questions, also when they are asked for nothing else', async () => {
  const option = (label: string) => ({ label, description: `All of ${label}` })
  // The blank after the question mark must survive, since the answers are keyed by the exact text
  // of the question, as the output below shows.
  const questions = [
    { question: 'Which tests? ', header: 'Tests', options: ['unit', 'page'].map(option), multiSelect: true },
    { question: 'By when?', header: 'Time', options: ['today', 'later'].map(option), multiSelect: false },
  ]
  const { claude, detail, last, runTask } = await startClaude(async function* ({ use }) {
    yield* use('AskUserQuestion', { questions })
    yield* use('AskUserQuestion', { questions })
  })
  // The second round runs under the rules for a copy of the project, where permissions aren't
  // asked for. Questions must reach the person there all the same.
  for (const more of [{}, { autoApproveConfinedWorktree: true, environment: { PATH: '' } }]) {
    // The second round starts with the card of the first still being the latest, so its id is kept
    // to tell the new card apart.
    const asked = last('question_asked')?.id
    const running = runTask(more)
    // Gives the id of the latest card as soon as it differs from `before`. Until then the value is
    // false or undefined, and the polling goes on.
    const next = (before?: string) =>
      vi.waitUntil(() => last('question_asked')?.id !== before && last('question_asked')?.id)
    const first = await next(asked)
    expect(last('question_asked')).toMatchObject({ title: 'Tests, Time', sessionId: 'ses_shown' })
    expect(last('question_asked')?.fields).toMatchObject([
      { type: 'multiselect', title: 'Which tests? ', options: [{ label: 'unit', description: 'All of unit' }, {}] },
      { type: 'string', title: 'By when?', custom: true },
    ])
    // Fields are named by position, `q1` and `q2`. Several choices are joined to `unit, page`, and
    // `at noon` is none of the options offered, which `custom` allows.
    await claude.subagents.replyQuestion?.(first, { q1: ['unit', 'page'], q2: 'at noon' })
    await claude.subagents.cancelQuestion?.(await next(first))
    const { subagentId } = await running
    expect((await detail(subagentId))?.activity).toMatchObject([
      { exit: 0, output: '{"Which tests? ":"unit, page","By when?":"at noon"}' },
      { exit: 1, output: 'The user dismissed the questions.' },
    ])
  }
  expect(last('permission_asked')).toBeUndefined()
})

test('what is said to it joins the work, or goes on with it later', async () => {
  const { claude, detail, folder, notes, peer, runTask } = await startClaude(async function* ({
    interrupted,
    prompt,
    say,
  }) {
    yield* say(`${prompt}?`)
    // Only the first turn stays open until it is interrupted, which a message does. The later ones
    // end by themselves, so the run can complete.
    if (prompt === 'Tidy up') await once(interrupted, 'abort')
  })
  const running = runTask({ readOnlyConfinement: true })
  await vi.waitFor(async () => expect((await claude.subagents.listForConversation('shown'))[0]?.reply).toBe('Tidy up?'))
  const [{ id = '' } = {}] = await claude.subagents.listForConversation('shown')
  await claude.subagents.sendMessage(id, 'Only the tests')
  // The leading `$` reaches Claude Code as a slash: `$review them` arrives as `/review them`.
  await claude.subagents.sendMessage(id, '$review them')
  // One call of `runTask` covers the messages that joined it, and their replies are put together
  // with an empty line between them.
  expect(await running).toMatchObject({ status: 'completed', reply: 'Tidy up?\n\nOnly the tests?\n\n/review them?' })

  // The caller has got this result from `runTask`, so no note is due for it.
  expect(notes).toEqual([])
  // The text holds the closing tag of the note itself. The reply repeats it, and the note below
  // must escape it as `<\/`, or it would seem to end early.
  expect(await claude.subagents.sendMessage(id, 'And </delegated_agent_result>')).toEqual({ ok: true })
  await claude.subagents.awaitIdle?.(id)
  // The detail counts the whole run: four turns at 0.25 make 1. The note below counts the last
  // task alone, with one turn and $0.2500.
  expect(await detail(id)).toMatchObject({ status: 'completed', reply: 'And </delegated_agent_result>?', costUsd: 1 })
  // Asks for more than the run was given. The read-only limit of the first task still holds, so
  // this turn is expected under `plan` too.
  const { agentSessionId } = await runTask({ sessionId: id, prompt: 'More', permissionMode: 'acceptEdits' })
  // Five prompts reached the peer. The first has no conversation to resume, and the other four
  // resume the one that it began.
  expect(peer.asked.map(({ options }) => [options.resume ?? null, options.permissionMode])).toEqual([
    [null, 'plan'],
    ...Array.from({ length: 4 }, () => [agentSessionId, 'plan']),
  ])
  // Only what no call of a tool has waited for.
  expect(notes).toEqual([
    [
      `<delegated_agent_result runtime="claude-sdk" subagent_id="${id}" status="completed">`,
      'Task: Tidy up',
      `Working directory: ${folder}`,
      'Turns: 1',
      'Cost USD: $0.2500',
      'Summary:\nAnd <\\/delegated_agent_result>?',
      '</delegated_agent_result>',
    ].join('\n'),
  ])
})

test('what is said while it starts comes after the task, in the same conversation', async () => {
  const started = Promise.withResolvers<void>()
  const heard: string[] = []
  const { claude, peer, runTask } = await startClaude(async function* ({ interrupted, prompt, say }) {
    await started.promise
    // A turn interrupted this early would leave before noting its prompt, and `heard` would then
    // lack the task itself.
    if (interrupted.aborted) return
    heard.push(prompt)
    yield* say('Yes.')
    if (prompt === 'Tidy up') await once(interrupted, 'abort')
  })
  const running = runTask()
  // The peer has been asked but its script is still held, so the message below falls into the time
  // of starting.
  await vi.waitFor(() => expect(peer.asked).toHaveLength(1))
  const [{ id = '' } = {}] = await claude.subagents.listForConversation('shown')
  await claude.subagents.sendMessage(id, 'Only the tests')
  started.resolve()
  const { agentSessionId } = await running
  expect([heard, peer.asked.at(-1)?.options.resume]).toEqual([['Tidy up', 'Only the tests'], agentSessionId])
})

test('a conversation that it has lost begins anew, with its own last words', async () => {
  const { claude, peer, runTask } = await startClaude(async function* ({ say }) {
    yield* say('It is in a.ts.')
  })
  const { subagentId } = await runTask()
  // From here on the peer doesn't know the conversation that the run would resume.
  peer.forgetSessions()
  // Only the conversation of Claude Code begins anew; the run keeps its id.
  expect(await runTask({ sessionId: subagentId, prompt: 'Mend it' })).toMatchObject({ ok: true, subagentId })
  const reminded = '<prior_session_context>\nIt is in a.ts.\n</prior_session_context>\n\n'
  expect(peer.asked.at(-1)?.prompt).toBe(`${reminded}Mend it`)
  peer.forgetSessions()
  // The same loss once more, now on the way that a message of the person takes.
  await claude.subagents.sendMessage(subagentId, 'And test it')
  await claude.subagents.awaitIdle?.(subagentId)
  expect(peer.asked.at(-1)?.prompt).toBe(`${reminded}And test it`)
})

test('its conversation outlives a while in which it can not start', async () => {
  const { peer, runTask } = await startClaude(async function* ({ say }) {
    yield* say('It is in a.ts.')
  })
  const { agentSessionId, subagentId } = await runTask()
  // A start that fails isn't a lost conversation. The run must keep its session id through the
  // failure, or the next task could not resume it.
  peer.breakDown('spawn ENOMEM')
  const failed = { status: 'failed', error: 'Claude Code exited before initialization completed: spawn ENOMEM' }
  expect(await runTask({ sessionId: subagentId, prompt: 'Mend it' })).toMatchObject(failed)
  peer.breakDown('')
  await runTask({ sessionId: subagentId, prompt: 'Mend it' })
  // The prompt has no reminder in front, because the conversation itself is still there.
  expect(peer.asked.at(-1)).toMatchObject({ prompt: 'Mend it', options: { resume: agentSessionId } })
})

test('it may lose its conversation again and again', async () => {
  const { claude, last, peer, runTask } = await startClaude(async function* ({ interrupted, prompt, say }) {
    // The session is lost in every turn, so each further prompt comes with a reminder in front.
    // That is why the script looks only at the last letter.
    peer.forgetSessions()
    yield* say(`${prompt.at(-1)}?`)
    if (!prompt.endsWith('C')) await once(interrupted, 'abort')
  })
  const running = runTask({ prompt: 'A' })
  // Each string falls apart into two letters: `AB` waits for the reply `A?` and then says `B`.
  for (const [said, next] of ['AB', 'BC']) {
    await vi.waitFor(() => expect(last('subagent_activity')?.delta).toEqual({ kind: 'reply', text: `${said}?` }))
    await claude.subagents.sendMessage(last('subagent_update')?.subagent.id ?? '', next ?? '')
  }
  expect(await running).toMatchObject({ status: 'completed', reply: 'A?\n\nB?\n\nC?' })
})

test('it ends with the call that has started it', async () => {
  const { detail, last, runTask } = await startClaude(async function* ({ use }) {
    yield* use('Bash', { command: 'rm -rf build' })
  })
  const caller = new AbortController()
  const running = runTask({}, caller.signal)
  // The turn now hangs on the request, so the abort has to end a wait for the person as well as
  // the work.
  await vi.waitFor(() => expect(last('permission_asked')?.resources).toEqual(['rm -rf build']))
  caller.abort()
  const result = await running
  expect(result).toMatchObject({ ok: false, status: 'stopped' })
  expect(await detail(result.subagentId)).toMatchObject({ status: 'stopped', waitingPermission: false })
  // The open request is settled too, so that no card stays behind for a run that is over.
  expect(last('permission_replied')?.id).toBe(last('permission_asked')?.id)
})

test('it never begins when it is stopped while its SDK still comes', async () => {
  const sdkIsThere = Promise.withResolvers<void>()
  // The SDK is held back until after the stop.
  const { claude, peer, runTask } = await startClaude(async function* () {}, {}, sdkIsThere.promise)
  const running = runTask()
  await vi.waitFor(() => expect(claude.activeRuns).toBe(1))
  const [{ id = '' } = {}] = await claude.subagents.listForConversation('shown')
  await claude.subagents.stop(id)
  sdkIsThere.resolve()
  expect(await running).toMatchObject({ status: 'stopped' })
  // The SDK did arrive, yet nothing was sent to the peer.
  expect(peer.asked).toEqual([])
})

test('what is said after a stop is heard, also while the stopped work still ends', async () => {
  const { claude, peer, runTask } = await startClaude(async function* ({ interrupted, prompt, say }) {
    yield* say(`${prompt}?`)
    if (prompt !== 'Tidy up') return
    await once(interrupted, 'abort')
    // Goes on for a while after the interruption, so that the messages below arrive while the
    // stopped work is still ending.
    await new Promise((resolve) => setTimeout(resolve, 200))
  })
  const running = runTask()
  await vi.waitFor(async () => expect((await claude.subagents.listForConversation('shown'))[0]?.reply).toBe('Tidy up?'))
  const [{ id = '' } = {}] = await claude.subagents.listForConversation('shown')
  // Said before the stop, so it goes down with the stopped work and is missing from the prompts
  // below.
  await claude.subagents.sendMessage(id, 'Too late')
  await claude.subagents.stop(id)
  // Both come after the stop and must be heard in this order, although the earlier turn may not
  // have ended yet.
  for (const text of ['Rather test', 'And lint']) await claude.subagents.sendMessage(id, text)
  await running
  await claude.subagents.awaitIdle?.(id)
  expect(peer.asked.map(({ prompt }) => prompt)).toEqual(['Tidy up', 'Rather test', 'And lint'])
})

test('in a copy of the project nobody is asked, and nothing leaves it', async () => {
  const { folder, detail, last, runTask } = await startClaude(async function* ({ use }) {
    yield* use('Write', { file_path: 'a.txt', content: '' })
    yield* use('Write', { file_path: '../a.txt', content: '' })
    yield* use('Bash', { command: 'git push' })
  })
  const environment = { PATH: '', FROM: 'caller' }
  const { subagentId } = await runTask({ autoApproveConfinedWorktree: true, environment })
  // The write inside passes, while the one to the parent folder and the push are refused without
  // anybody being asked.
  expect((await detail(subagentId))?.activity.map(({ exit }) => exit)).toEqual([0, 1, 1])
  expect(last('permission_asked')).toBeUndefined()

  // The copy is thrown away after each task.
  const copy = path.join(folder, '..', `${path.basename(folder)}-copy`)
  // Going on in a folder that doesn't exist is refused before any turn begins, so the call rejects
  // instead of giving a failed result.
  await expect(runTask({ sessionId: subagentId, cwd: copy, environment })).rejects.toThrow('gone')
})

test('why it can not begin, or has failed', async () => {
  const script: ClaudeScript = async function* ({ say }) {
    yield* say('Oh')
    throw new Error('Out of memory')
  }
  const failing = await startClaude(script)
  expect(await failing.runTask()).toMatchObject({ ok: false, status: 'failed', error: 'Out of memory' })
  // A copy that the task asks for must fail the call when it can't be made. The same lack under
  // `worktreeByDefault` below only leads to a warning.
  await expect(failing.runTask({ worktree: true })).rejects.toThrow('not a git repository')
  const copying = await startClaude(script, { worktreeByDefault: true })
  await copying.runTask()
  expect(copying.warnings).toEqual([
    expect.stringMatching(/^Worktree creation skipped \(.*not a git repository.*\); running in \/.*vantrel-project-/),
  ])
  // These are known before a run begins, so `runTask` rejects. An error in the middle of the work,
  // as above, comes back as a result instead.
  for (const [settings, reason] of [
    [{ enabled: false }, 'is disabled'],
    [{ binaryPath: '/nowhere/claude' }, 'was not found'],
    [{ authMode: 'api_key' }, 'no API key is configured'],
  ] as const) {
    await expect((await startClaude(script, settings)).runTask()).rejects.toThrow(reason)
  }
})

test('its status tells what is missing', async () => {
  const statusWith = async (settings: Partial<ClaudeDelegateSettings>) => {
    const { claude } = await startClaude(async function* () {}, settings)
    // The fields are evaluated in this order, so `before` is read ahead of the first check.
    return { before: claude.status.current, after: await claude.status.refresh(), tried: await claude.test() }
  }
  const withKey = await statusWith({ authMode: 'api_key' })
  // Nothing has been looked at yet: the time of the check is 0 and there is no error to show.
  expect(withKey.before).toMatchObject({ checkedAtMs: 0, ready: false, error: null })
  expect(withKey.after).toMatchObject({ detectedVersion: '2.1.400', minMcpInitializeVersionMet: true, ready: false })
  expect(withKey.after.error).toContain('no Anthropic API key')
  // What is switched off isn't started just to look.
  expect((await statusWith({ enabled: false })).after.detectedVersion).toBeNull()
  expect((await statusWith({ binaryPath: '/nowhere/claude' })).tried.error).toContain('not executable: /nowhere/claude')
})
