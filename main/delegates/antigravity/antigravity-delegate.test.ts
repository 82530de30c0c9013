/*
 * Drives AntigravityDelegateManager from outside, against a scripted agent program that runs as a
 * process of its own. The lines of a prompt are the script: some make the agent run a command,
 * edit, ask, wait, lose its session or die, and others come back as its reply. What happened is
 * read from three sides: the result of `runTask`, the events heard by the host fixture, and what
 * the agent program has received. The manager of a test is kept in `delegate`, so that it can be
 * closed before its folder goes.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import { type AcpPeerOptions, makeAcpPeer } from '#test/peers/acp-agent.ts'
import { personLeaves } from '../../base/person.ts'
import { delegateHostFixture } from '../delegate-host.fixture.ts'
import { AntigravityDelegateManager } from './antigravity-delegate.ts'
import { type AntigravityDelegateSettings, antigravitySettings } from './settings.ts'

let folder: string
let project: string
let delegate: AntigravityDelegateManager | undefined
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'vantrel-antigravity-'))
  project = path.join(folder, 'project')
  mkdirSync(project)
})
// The manager is closed first because its agent may still be running with the project as its
// folder.
afterEach(async () => {
  await delegate?.close()
  rmSync(folder, { recursive: true })
})

/**
 * Puts the agent program, the project and the data folder into the folder of this test, so that
 * nothing is shared with another one. Settings given here win over the defaults, as they are
 * spread last.
 */
function start(peer: AcpPeerOptions = {}, settings: Partial<AntigravityDelegateSettings> = {}) {
  const { program, received } = makeAcpPeer(folder, peer)
  const { host, ...heard } = delegateHostFixture(project)
  const onStatus = vi.fn()
  const openUrl = vi.fn()
  delegate = new AntigravityDelegateManager({
    host,
    onStatus,
    openUrl,
    dataFolder: path.join(folder, '.vantrel'),
    getSettings: () => ({
      ...antigravitySettings(defaultDesktopPrefs),
      enabled: true,
      binaryPath: program,
      ...settings,
    }),
    apiKey: { load: () => 'a key', save: vi.fn(), clear: vi.fn() },
    // The first and the last of these show what reaches the agent. The first test expects WORD to
    // arrive and CLAUDECODE to be taken out.
    resolveEnv: async () => ({ PATH: process.env.PATH ?? '', CLAUDECODE: '1', WORD: 'own' }),
  })
  return { delegate, received, ...heard, onStatus, openUrl }
}
const task = { description: 'A task', parentSessionId: 'ses_shown' }

test.each([1, 2] as const)('works, asks and shows it, with an agent of generation %d', async (generation) => {
  const { delegate, last, received } = start({ generation })
  writeFileSync(path.join(project, 'notes.txt'), 'first\n')
  // The order of the lines matters: the command has to wait for its permission before the agent
  // edits, asks and answers, and the steps below reply in that order.
  const working = delegate.runTask({ ...task, prompt: 'think Hm.\nrun make clean\nedit notes.txt\nask\nDone.' })

  const permission = await vi.waitUntil(() => last('permission_asked'))
  expect(permission).toMatchObject({ sessionId: 'ses_shown', resources: ['make clean'] })
  expect(await delegate.subagents.replyPermission?.(permission.id, 'always')).toBe(true)
  const question = await vi.waitUntil(() => last('question_asked'))
  // The id is the manager's `requestPrefix`, `extperm_agy_`, then `q_` for a question and twelve
  // word characters.
  expect(question.id).toMatch(/^extperm_agy_q_\w{12}$/)
  expect(question).toMatchObject({ title: 'Before I paint:', fields: [{ key: 'colour', custom: true }] })
  await delegate.subagents.replyQuestion?.(question.id, { colour: 'teal' })

  const result = await working
  expect(result).toMatchObject({ ok: true, status: 'completed', cwd: project, agentSessionId: expect.any(String) })
  // An answer in the person's own words reaches the agent as the choice "Other", with the text in
  // a second field: `teal` for `colour` becomes `colour_other`.
  expect(result.reply).toContain('"colour":"Other","colour_other":"teal"')
  const { activity } = (await delegate.subagents.getDetail(result.subagentId))!
  expect(activity).toMatchObject([
    { kind: 'thought', text: 'Hm.' },
    { kind: 'command', exit: 0, output: 'ran make clean' },
    { kind: 'command', exit: 0, output: expect.stringContaining('+edited') },
  ])
  expect(readFileSync(path.join(project, 'notes.txt'), 'utf8')).toBe('first\nedited\n')
  // Taking one entry is enough, as this run starts the program once. The two flags in the middle
  // come from the default settings, and what follows them from the prepared launch.
  const [{ args, env }] = received('acp')
  expect(args).toEqual([
    'acp',
    '--stdio',
    '--process-per-session',
    '--disable-telemetry',
    '--sandbox',
    '--app-data-dir',
    'antigravity-acp',
  ])
  expect(env).toMatchObject({ WORD: 'own', NO_COLOR: '1' })
  expect(env.CLAUDECODE).toBeUndefined()
})

test('hears what the person says, during its work and afterwards', async () => {
  const { delegate, last, received } = start()
  const started = vi.fn()
  // The agent stops at `wait` until something more is said, which leaves time to speak to it in
  // the middle of its turn.
  const working = delegate.runTask({ ...task, prompt: 'Hello.\nwait\nBye.', onStarted: started })
  const step = await vi.waitUntil(() => last('subagent_activity'))
  expect(step.delta).toEqual({ kind: 'reply', text: 'Hello.' })
  // `onStarted` is called with the id before the turn begins, so the id is there long before
  // `runTask` resolves.
  const [id] = started.mock.calls[0]!
  expect(await delegate.subagents.sendMessage(id, 'And?')).toEqual({ ok: true })
  const first = await working
  expect(first.reply).toMatch(/And\?/)
  expect(first.reply).toMatch(/Bye\./)

  // Now the run is at rest, so the same call starts a new turn in place of joining one. It
  // resolves before that turn is over, hence the wait for idleness.
  await delegate.subagents.sendMessage(id, 'More.')
  await delegate.subagents.awaitIdle?.(id)
  expect(last('subagent_update')?.subagent).toMatchObject({ id, status: 'completed' })
  const other = await delegate.runTask({ ...task, prompt: 'Another task.' })
  expect(other.agentSessionId).not.toBe(first.agentSessionId)
  const sessions = received('session/prompt').map(({ sessionId }) => sessionId)
  // Three prompts belong to the first session: the task, "And?" and "More.". The fourth is the
  // other task, which gets a session of its own.
  expect(sessions).toEqual([...Array(3).fill(first.agentSessionId), other.agentSessionId])
  // Two sessions and four prompts, but one process: the runner was kept warm between the turns.
  expect(received('acp')).toHaveLength(1)
})

test('fails with the last words of an agent that dies, and goes on with a new one', async () => {
  const { delegate, received } = start()
  // The two ids are taken out so that the next task can go on with the run, and be compared with
  // it.
  const { agentSessionId, subagentId, ...end } = await delegate.runTask({ ...task, prompt: 'Hm.\ndie' })
  expect(end).toMatchObject({ status: 'failed', error: expect.stringMatching(/exit 3\)\nOut of ideas\.$/) })
  const next = await delegate.runTask({ ...task, prompt: 'Again.', sessionId: subagentId })
  expect(next).toMatchObject({ ok: true, subagentId, agentSessionId, reply: 'Again.' })
  // The new process has not seen this session, so it is resumed by the agent's own id, while the
  // caller names the run by `subagentId`.
  expect(received('session/resume')).toMatchObject([{ sessionId: agentSessionId }])

  // The new one stays ready; nobody tries for ever what dies each time.
  const die = () => delegate.runTask({ ...task, prompt: 'die' })
  // This one takes the warm runner left by "Again.", which makes one reuse, and kills it, which
  // leaves none idle.
  await die()
  expect(await delegate.getWarmPoolStats()).toEqual({ warmIdleRunners: 0, warmReuseCount: 1, circuitBreakerTrips: 0 })
  await die()
  // Three crashes have been counted by now: the one at the start and the two just above. The
  // success between them took nothing away, so this task is refused without being tried.
  expect(await die()).toMatchObject({
    error: expect.stringContaining('circuit breaker open'),
    errorCode: 'circuit_breaker_open',
  })
  expect(await delegate.getWarmPoolStats()).toMatchObject({ circuitBreakerTrips: 1 })
})

test('goes on when the agent has lost its session', async () => {
  const { delegate, received } = start({ forgetful: true })
  const { ok } = await delegate.runTask({ ...task, prompt: 'Half of it.\nlose' })
  // The first prompt is skipped. The second one has to carry what the agent had already replied,
  // since its new session knows nothing of it.
  const [, again] = received('session/prompt').map(({ prompt }) => prompt[0].text)
  expect(again).toMatch(
    /^<prior_turn_context>\nHalf of it\.\n<\/prior_turn_context>\n\nContinue .* Original request: Half/,
  )
  expect(ok).toBe(false) // the request loses it again
})

test('stops at once, with what it has asked', async () => {
  const { delegate, last } = start()
  const stop = new AbortController()
  const working = delegate.runTask({ ...task, prompt: 'run make clean' }, stop.signal)
  const { id } = await vi.waitUntil(() => last('permission_asked'))
  // The permission is still open here, so the stop has to answer it as well. Otherwise the person
  // would be left with a question that nobody waits for.
  stop.abort()
  expect(await working).toMatchObject({ ok: false, status: 'stopped' })
  expect(last('permission_replied')).toMatchObject({ id, reply: 'reject' })
  expect(delegate.activeRuns).toBe(0)
})

test('what was said to a run ends with it when it is stopped, and what is said later sets it to work again', async () => {
  const { delegate, last, received } = start()
  const started = vi.fn()
  const working = delegate.runTask({ ...task, prompt: 'Hello.\nwait', onStarted: started })
  await vi.waitUntil(() => last('subagent_activity'))
  const [id] = started.mock.calls[0]!
  // This joins the turn that is waiting, and the agent then asks for permission, which keeps the
  // turn open until it is stopped.
  await delegate.subagents.sendMessage(id, 'run make clean')
  await vi.waitUntil(() => last('permission_asked'))
  await delegate.subagents.stop(id)
  // Said before the stopped turn has wound down. It must not join that turn, or it would end with
  // it.
  const later = delegate.subagents.sendMessage(id, 'Again.')
  expect(await working).toMatchObject({ status: 'stopped' })
  expect(await later).toEqual({ ok: true })
  await delegate.subagents.awaitIdle?.(id)
  const prompts = received('session/prompt').map(({ prompt }) => prompt[0].text)
  // The exact list also shows that "run make clean" isn't sent a second time after the stop.
  expect(prompts).toEqual(['Hello.\nwait', 'run make clean', 'Again.'])
})

test('keeps within the limits of its first task', async () => {
  const { delegate, kinds } = start()
  writeFileSync(path.join(project, 'notes.txt'), 'first\n')
  // With both limits the commands are decided without the person: `ls` runs, and `touch a` is
  // denied because it writes.
  const limits = { autoApproveConfinedWorktree: true, readOnlyConfinement: true }
  const { subagentId } = await delegate.runTask({ ...task, ...limits, prompt: 'run ls\nrun touch a' })
  // The message itself names no limits. They come from the task that is kept with the run.
  await delegate.subagents.sendMessage(subagentId, 'edit notes.txt')
  await delegate.subagents.awaitIdle?.(subagentId)
  const { activity, errorText } = (await delegate.subagents.getDetail(subagentId))!
  expect(activity).toMatchObject([{ output: 'ran ls' }, { output: 'denied' }, { text: 'edit notes.txt' }, { exit: 1 }])
  expect(errorText).toContain('This task may only read files.')
  expect(readFileSync(path.join(project, 'notes.txt'), 'utf8')).toBe('first\n')
  expect(kinds()).not.toContain('permission_asked')
})

test('signs in with a key when the agent wants it', async () => {
  const { delegate, received } = start({ signIn: 'gemini-api-key' }, { authMode: 'api_key' })
  expect(await delegate.runTask({ ...task, prompt: 'Hi.' })).toMatchObject({ ok: true })
  // Signing in with a key uses a home folder named after that mode, below the manager's data
  // folder.
  const home = path.join(folder, '.vantrel/profiles/antigravity/api_key')
  expect(received('acp')[0].env).toMatchObject({ GEMINI_API_KEY: 'a key', GEMINI_HOME: home })
})

test('goes on by itself when there is quota again', async () => {
  const { delegate, last, notes } = start({}, { autoResumeAfterUsageLimit: true })
  // The agent says this back as its reply, and the manager takes it for a real limit that ends in
  // a second.
  const notice = '\u26a0 Individual quota reached. Resets in 1s.'
  const end = await delegate.runTask({ ...task, prompt: notice })
  expect(end).toMatchObject({ status: 'failed', error: notice, usageLimitResetAtMs: expect.any(Number) })
  await vi.waitUntil(() => last('subagent_update')?.subagent.status === 'completed')
  // The agent repeats its prompt, so the end of the resume prompt in the reply shows that the run
  // was set to work by it.
  expect((await delegate.subagents.getDetail(end.subagentId))?.reply).toContain('it has reset.')
  await vi.waitUntil(() => notes.length > 0)
  const about = `runtime="antigravity-acp" subagent_id="${end.subagentId}" status="completed"`
  // There is one note, not two: the task was given without `direct`, so its failure is told by the
  // result alone, while the turn that resumes it is reported to the host.
  expect(notes).toEqual([
    expect.stringMatching(/\nTask: A task\n[\s\S]*\nSummary:\n.*it has reset\.\n<\/delegated_agent_result>$/),
  ])
  expect(notes[0]).toContain(about)
})

test('what is planned for a run can be seen, and stopped', async () => {
  const { delegate, last, received } = start({}, { autoResumeAfterUsageLimit: true })
  // Leaves a run failed with a plan two seconds ahead. Below, such a plan is ended in three ways:
  // by stopping the run, by cancelling the plans, and by the person leaving.
  const wait = async () => {
    const { subagentId } = await delegate.runTask({ ...task, prompt: '\u26a0 Individual quota reached. Resets in 2s.' })
    expect(last('subagent_update')?.subagent).toMatchObject({ status: 'failed', resumesAtMs: expect.any(Number) })
    expect(last('subagent_update')?.subagent.resumesAtMs).toBeGreaterThan(Date.now())
    return subagentId
  }
  await delegate.subagents.stop(await wait())
  expect(last('subagent_update')?.subagent).toMatchObject({ status: 'failed', resumesAtMs: 0 })
  await wait()
  delegate.cancelResumes()
  expect(last('subagent_update')?.subagent.resumesAtMs).toBe(0)
  await wait()
  personLeaves()
  // Longer than the two seconds of the last plan, so a plan that had survived would have sent a
  // fourth prompt by now.
  await new Promise((resolve) => setTimeout(resolve, 3500))
  expect(received('session/prompt')).toHaveLength(3)
})

test('a limit that still holds when it should be over is not tried each second', async () => {
  // The time of the reset is five seconds in the past, so the first plan is due at once, and the
  // turn that follows meets the same notice.
  const script = `\u26a0 Individual quota reached. Resets at ${new Date(Date.now() - 5000).toISOString()}`
  const { delegate, last, received } = start({ script }, { autoResumeAfterUsageLimit: true })
  await delegate.runTask({ ...task, prompt: 'Paint.' })
  const plan = () => last('subagent_update')?.subagent.resumesAtMs ?? 0
  // After a refused resume the plan is 60 seconds ahead. Asking for more than 30 tells it from the
  // first plan, which was already due, and leaves room for a slow computer.
  await vi.waitUntil(() => plan() > Date.now() + 30_000, 10_000)
  expect(received('session/prompt')).toHaveLength(2)
})

/** All is used up until then. */
const usedUpUntil = (resetsAtMs: number) => {
  // The shape is the agent's own report, hence the names with underscores and the time as text.
  const reset_time = new Date(resetsAtMs).toISOString()
  const bucket = { name: 'all', window: '5h', remaining_fraction: 0, reset_time }
  return { groups: [{ name: 'Gemini', buckets: [bucket] }] }
}

test('what is said to it while it waits for its limit waits, too', async () => {
  const hour = 3_600_000
  const usage = usedUpUntil(Date.now() + hour)
  const { delegate, last, received } = start({ usage }, { autoResumeAfterUsageLimit: true })
  const notice = '\u26a0 Individual quota reached. Resets in 1h.'
  const runs = [
    await delegate.runTask({ ...task, prompt: notice }),
    await delegate.runTask({ ...task, prompt: notice }),
  ]
  // The quota is read after both runs have met their limit. Had the manager known of it before, it
  // would have refused to begin them.
  await delegate.probe()
  for (const { subagentId } of runs) {
    for (const text of ['The tests, too.', 'And lint.']) {
      expect(await delegate.subagents.sendMessage(subagentId, text)).toEqual({ ok: true })
    }
    // One sees that it was heard.
    const { activity } = (await delegate.subagents.getDetail(subagentId))!
    expect(activity.flatMap(({ agent, text }) => (agent === 'user' ? [text] : []))).toEqual([
      'The tests, too.',
      'And lint.',
    ])
    // A task from elsewhere is refused, and ends no plan either.
    const refused = await delegate.runTask({ ...task, prompt: 'Hm.', sessionId: subagentId })
    // A run that exists resolves with the reason in its result, whereas a new task that meets the
    // same limit rejects.
    expect(refused).toMatchObject({ errorCode: 'quota_exhausted' })
    expect(last('subagent_update')?.subagent.resumesAtMs).toBeGreaterThan(Date.now())
  }
  const [, { subagentId: stopped } = { subagentId: '' }] = runs
  // Stopping the second run drops its plan and also the two messages that wait with it.
  await delegate.subagents.stop(stopped)

  const now = Date.now
  // The clock jumps past the reset, by an hour and a second. `now` was taken before the spy was
  // set, as the spy would otherwise call itself.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + hour + 1000)
  onTestFinished(() => void vi.restoreAllMocks())
  await vi.waitUntil(() => last('subagent_update')?.subagent.status === 'completed', 20_000)
  await delegate.subagents.sendMessage(stopped, 'Anew.')
  await delegate.subagents.awaitIdle?.(stopped)
  const prompts = received('session/prompt').map(({ prompt }) => prompt[0].text)
  // The first two prompts are the notices. The resumed run begins with what was said to it, in
  // order, and the stopped one hears "Anew." by itself.
  expect(prompts.slice(2)).toEqual([
    expect.stringMatching(/^The tests, too\.\n\nAnd lint\.\n\nContinue from where you left off\./),
    'Anew.',
  ])
})

test('waits once more when it would go on too early', async () => {
  // The notice says one second but the quota report says six, so the first plan comes due while
  // the bucket is still used up and has to be moved.
  const resetsAtMs = Date.now() + 6000
  const { delegate, last } = start({ usage: usedUpUntil(resetsAtMs) }, { autoResumeAfterUsageLimit: true })
  const started = vi.fn()
  const notice = '\u26a0 Individual quota reached. Resets in 1s.'
  const working = delegate.runTask({ ...task, prompt: `think Hm.\nwait\n${notice}`, onStarted: started })
  await vi.waitUntil(() => last('subagent_activity'))
  // Asked for while the run is already at work: before that, the report would have kept the task
  // from starting. A message to a working turn isn't held back by it.
  await delegate.probe()
  await delegate.subagents.sendMessage(started.mock.calls[0]![0], ' think Well.')
  expect(await working).toMatchObject({ status: 'failed', error: notice })
  await vi.waitUntil(() => last('subagent_update')?.subagent.status === 'completed', 20_000)
  expect(Date.now()).toBeGreaterThanOrEqual(resetsAtMs)
})

test('a test notices that somebody has signed in by hand', async () => {
  const { delegate } = start({ signIn: 'in a terminal' })
  const work = () => delegate.runTask({ ...task, prompt: 'Hi.' })
  // Three failures are as many as the crash history allows, so a fourth task would be refused
  // untried unless something clears it.
  for (const _ of [1, 2, 3]) expect(await work()).toMatchObject({ status: 'failed' })
  expect(await delegate.probe()).toMatchObject({ access: 'refused' })
  // Puts a program that works in the place of the one that wants a sign-in.
  makeAcpPeer(folder, { usage: { groups: [{ name: 'Gemini', buckets: [{ window: '5h' }] }] } })
  // Without force the quotas aren't asked for anew, so the refusal noted earlier stands.
  expect(await delegate.probe()).toMatchObject({ access: 'refused' })
  expect(await delegate.probe({ forceQuotaRefresh: true })).toMatchObject({ access: 'granted' })
  // Shows that the change from refused to granted has also emptied the crash history.
  expect(await work()).toMatchObject({ status: 'completed' })
})

test('tells how the program stands, and signs the person in', async () => {
  const bucket = { name: 'all', window: '5h', remaining_fraction: 0, reset_time: '2999-01-01T00:00:00Z' }
  const usage = { status: 'SUCCESS', groups: [{ name: 'Gemini', buckets: [bucket] }] }
  const { delegate, onStatus, openUrl } = start({ usage })
  const status = await delegate.probe()
  expect(status).toMatchObject({ ready: true, detectedVersion: '1.5.30', quotaBuckets: [{ modelGroup: 'gemini' }] })
  // The bucket is used up until the year 2999, so the task rejects before a run is begun. The name
  // in the message joins the group in lower case with the bucket: `gemini/all`.
  await expect(delegate.runTask({ ...task, prompt: 'Hi.' })).rejects.toMatchObject({
    code: 'quota_exhausted',
    message: expect.stringContaining('quota bucket "gemini/all" is exhausted'),
  })

  for (const [code, error] of [
    ['4/wrong', expect.stringContaining('Wrong code: …')],
    ['4/right', null],
  ] as const) {
    const { authUrl } = await delegate.startLogin()
    expect(openUrl).toHaveBeenLastCalledWith(authUrl)
    expect(delegate.status.current).toMatchObject({ loginInProgress: true, awaitingAuthCodePaste: true })
    // Forgets what was reported up to now, so that the wait below ends with news that came after
    // the code.
    onStatus.mockClear()
    // True says that a sign-in was there to take the code, not that the code was right. That is
    // told by the status afterwards.
    expect(await delegate.submitLoginCode(code)).toBe(true)
    await vi.waitFor(() => expect(onStatus).toHaveBeenCalled())
    expect(onStatus.mock.lastCall?.[0]).toMatchObject({ loginInProgress: false, error })
  }

  // Impatient people click again: no page opens for a sign-in that has given way to the next.
  const [first, second] = await Promise.all([delegate.startLogin(), delegate.startLogin()])
  const pages = [first.authUrl, second.authUrl].filter(Boolean)
  expect(pages.length).toBeGreaterThan(0)
  // Two pages were opened in the loop above. Each sign-in of the pair adds one if it came as far
  // as an address.
  expect(openUrl).toHaveBeenCalledTimes(2 + pages.length)
})
