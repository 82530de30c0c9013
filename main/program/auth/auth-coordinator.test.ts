/*
 * Checks what pages, settings and runtime are told as sessions come, go or are lost. Most tests
 * put an AuthCoordinator on a test runtime with a faked account, then play the cloud through
 * `change` or through the answers to a check. What the pages heard is read back as short strings,
 * whose order is often the point. `untilLeft` gives a signal that aborts when a person leaves,
 * which shows whether work begun for them was ended.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID, FIREWORKS_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { untilLeft } from '../../base/person.ts'
import type { CloudAccount, CloudSession } from '../../host/account/cloud-account.ts'
import { startTestRuntime } from '../runtime.fixture.ts'
import { AuthCoordinator } from './auth-coordinator.ts'

/**
 * No session with `offline` true means that the cloud couldn't be reached; with `offline` false it
 * has ended the session.
 */
type Answer = { session: CloudSession | null; offline: boolean }

/**
 * The email is empty on purpose or not, but the label isn't: where pages are told an address, they
 * get the label, here "ada".
 */
const sessionOf = (accountId: string) => ({ accountId, email: '', label: accountId, accessToken: 'a' }) as CloudSession
const away = { session: null, offline: true }

/** A runtime that was signed in when the program ended, and a cloud that answers by the given function. */
async function start(ask: () => Promise<Answer>) {
  const { page, runtime } = await startTestRuntime()
  // The coordinator takes over a former session only if the runtime isn't in local mode, so the
  // flag and the saved setting are both cleared.
  runtime.localOnlyMode = false
  runtime.applyPrefs({ localOnlyMode: false, selectedModel: defaultCloudModelId })
  // Does nothing until the coordinator's constructor puts its listener here.
  let follow = (_: CloudSession | null) => {}
  const account = {
    currentSession: sessionOf('ada') as CloudSession | null,
    onSessionChange(listener: typeof follow) {
      follow = listener
    },
    verifyOrRefreshSessionWithStatus: ask,
    logout: async () => change(null),
  }
  const coordinator = new AuthCoordinator(account as unknown as CloudAccount, () => runtime)
  // The session is set before the listener runs, because the coordinator reads `currentSession`
  // while it decides what to tell the pages.
  const change = (session: CloudSession | null) => {
    account.currentSession = session
    follow(session)
    if (session) coordinator.activateVerifiedSession(session)
  }
  // Gives "signed_in ada", or just "signed_out" where the account is empty. Events without a state
  // and an account are dropped.
  const told = () =>
    page.told.flatMap((event) =>
      'state' in event && 'accountId' in event ? `${event.state} ${event.accountId}`.trim() : [],
    )
  return { change, coordinator, page, runtime, told }
}

test('whoever was signed in is so at once, and stays so while the cloud is away', async () => {
  // One answer for the check itself and one for each of two later looks.
  const answers = [away, away, { session: sessionOf('ada'), offline: false }]
  const { coordinator, page, runtime, told } = await start(async () => answers.shift()!)
  // Must come before the check, or the timer for the next look would be a real one.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // Not awaited yet: the former session is announced before the first wait, so it must be there
  // already.
  const checked = coordinator.verifyAuthStateAsync()
  expect(told()).toEqual(['signed_in ada'])
  // Else the page would name another model than the chosen one.
  expect(page.told.map((event) => 'kind' in event && event.kind).slice(-2)).toEqual(['prefs', 'auth'])
  await checked
  // An unanswered check looks again after 10 seconds. Twice that takes the second and the third
  // answer.
  await vi.advanceTimersByTimeAsync(20_000)
  await vi.waitFor(() => expect(answers).toEqual([]))
  // A set, since being told the same state again is fine and any other state isn't.
  expect(new Set(told())).toEqual(new Set(['signed_in ada']))
  expect(runtime.authVerified).toBe(true)
})

test('what the cloud says late is said of nobody else', async () => {
  // Either answer was asked for on behalf of ada and arrives when bob is here, so both must be
  // dropped.
  for (const answer of [away, { session: sessionOf('ada'), offline: false }]) {
    const { promise, resolve } = Promise.withResolvers<Answer>()
    const { change, coordinator, runtime, told } = await start(() => promise)
    const left = untilLeft()
    const checked = coordinator.verifyAuthStateAsync()
    change(null)
    expect([left.aborted, told().at(-1)]).toEqual([true, 'signed_out'])
    runtime.selectModel(AGENT_TAVIK_MODEL_OPTION_ID)
    const next = untilLeft()
    change(sessionOf('bob'))
    // From nobody to bob no one leaves, so the signal stays open.
    expect(next.aborted).toBe(false)
    resolve(answer)
    await checked
    expect([runtime.localOnlyMode, told().at(-1)]).toEqual([false, 'signed_in bob'])
    // Here one account follows another without a logout between them, and that counts as leaving
    // too.
    change(sessionOf('eve'))
    expect(next.aborted).toBe(true)
  }
})

test('who works without the cloud has their own model, and gets that of the cloud back at a later start', async () => {
  const { runtime } = await startTestRuntime()
  const session = sessionOf('ada')
  const account = { currentSession: session, onSessionChange: () => () => {} } as unknown as CloudAccount
  // A new coordinator each time plays a new start, so the left model can come back only from the
  // settings.
  const start = () => new AuthCoordinator(account, () => runtime)
  const chosen = () => runtime.prefs.selectedModel
  const leaveAndReturn = (model: string) => {
    runtime.selectModel(model)
    start().enterLocalOnlyMode()
    const meanwhile = chosen()
    // Without `isAsBefore`, a person with no local model would be given the cloud's usual one
    // instead of keeping their own choice.
    start().activateVerifiedSession(session, { isAsBefore: true })
    return [meanwhile, chosen()]
  }
  expect(leaveAndReturn('google/gemini-4-carbon')).toEqual([AGENT_TAVIK_MODEL_OPTION_ID, 'google/gemini-4-carbon'])
  // These work without the cloud, so nothing is put aside and nothing has to come back.
  for (const own of [AGENT_TAVIK_MODEL_OPTION_ID, FIREWORKS_MODEL_OPTION_ID]) {
    expect(leaveAndReturn(own)).toEqual([own, own])
  }
})

test('a session that the cloud has ended is told of until somebody chooses "Local"', async () => {
  const { change, coordinator, page } = await start(async () => ({ session: null, offline: false }))
  const last = () => page.told.findLast((event) => 'kind' in event && event.kind === 'auth')
  // Signing in also saves the cloud mode, without which a lost session wouldn't be told as ended.
  change(sessionOf('ada'))
  change(null)
  page.told.length = 0 // it was said before there was a page
  for (const ask of [() => coordinator.syncWindowAuthState(), () => coordinator.verifyAuthStateAsync()]) {
    await ask()
    expect(last()).toMatchObject({ state: 'signed_out', hasEnded: true })
  }
  // Entering saves the mode "local", and leaving again resets just `localOnlyMode`. That is why
  // `hasEnded` is missing below.
  coordinator.enterLocalOnlyMode()
  coordinator.exitLocalOnlyMode()
  expect(last()).toEqual({ kind: 'auth', state: 'signed_out', accountId: '', email: '', label: '' })
})

test('pages that were opened in "Local" forget whose chats they show, too', async () => {
  // The first case has no second entry, so `last` is undefined and its check is skipped.
  for (const [next, last] of [[null], [sessionOf('bob'), 'signed_in bob']] as const) {
    const { change, coordinator, told } = await start(async () => away)
    coordinator.enterLocalOnlyMode()
    expect(told()).toEqual(['local_only'])
    change(next)
    // The pages first learn whose chats they show, then that this account is gone. What follows
    // differs between the two cases.
    expect(told().slice(1, 3)).toEqual(['local_only ada', 'signed_out'])
    if (last) expect(told().at(-1)).toBe(last)
  }
})

test('a window that opens in "Local" brings nobody back into their account, and tells who can be logged out', async () => {
  const { change, coordinator, page, told } = await start(async () => away)
  change(sessionOf('ada'))
  coordinator.enterLocalOnlyMode()
  coordinator.syncWindowAuthState()
  expect(told()).toEqual(['signed_in ada', 'local_only', 'local_only'])
  // The account is empty because "Local" was chosen, but the address still names who is logged in.
  expect(page.told.at(-1)).toMatchObject({ accountId: '', email: 'ada' })
  await coordinator.performLogout()
  expect(page.told.findLast((event) => 'state' in event)).toMatchObject({ state: 'local_only', email: '' })
  coordinator.exitLocalOnlyMode()
  expect(told().at(-1)).toBe('signed_out')
})

test('nobody is logged out who has no account', async () => {
  const { page, runtime } = await startTestRuntime()
  const left = untilLeft()
  // Without a session this just repeats the current state.
  await runtime.authCoordinator.performLogout()
  expect(left.aborted).toBe(false)
  await page.hears({ kind: 'auth', state: 'local_only' })
})

test('who quits while a page still logs them out is logged out, and nobody who has come since', async () => {
  const { change, coordinator, runtime } = await start(async () => away)
  change(sessionOf('ada'))
  // Nothing was announced, so quitting changes nothing.
  coordinator.finishLogout()
  expect(runtime.prefs.localOnlyMode).toBe(false)
  coordinator.announceLogout()
  await coordinator.performLogout()
  change(sessionOf('ada'))
  // The finished logout has cleared what was announced, so ada's new session survives the quit.
  coordinator.finishLogout()
  expect(runtime.prefs.localOnlyMode).toBe(false)
  coordinator.announceLogout()
  coordinator.finishLogout()
  // Checked without a wait: a program that quits can't count on later steps.
  expect(runtime.prefs.localOnlyMode).toBe(true)

  change(sessionOf('ada'))
  coordinator.announceLogout()
  // Mocked after the sign-in, which needs the real function. The logout fails at its first step,
  // and the error must be caught rather than thrown at the caller.
  vi.spyOn(runtime, 'applyPrefs').mockImplementation(() => {
    throw new Error('The disk is full.')
  })
  coordinator.finishLogout() // the program still has to end what it has started
})
