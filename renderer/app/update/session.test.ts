/*
 * Sends one message at a time through `tell` and compares the model that comes out with the
 * commands that were asked for. The commands are checked as plain pairs of name and arguments, so
 * a test sees what would be requested and when. The cases begin from `signedIn` or a changed copy
 * of it, and the longer ones pass the model of one step into the next.
 */
import { expect, test } from 'vitest'
import type { QuestionForm } from '#shared/contracts/questions.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { message, namesOf, signedIn, tell } from './tell.fixture.ts'

test('credits are read again when someone signs in and when a turn has ended', () => {
  const hear = (event: AgentWorkerEvent, model = signedIn) => namesOf(tell(model, AppMsg.WorkerEvent({ event, at: 5 })))
  const auth = { kind: 'auth', state: 'signed_in', accountId: 'acc', email: '', label: '' } as const
  // An auth event for the account that is already signed in asks for nothing; only a different
  // `accountId` does.
  expect(hear(auth)).not.toContain('FetchAppCredits')
  expect(hear({ ...auth, accountId: 'other' })).toContain('FetchAppCredits')
  expect(hear({ kind: 'ended', ending: 'finished', text: '' })).toContain('FetchAppCredits')
  expect(hear({ kind: 'creditsRefresh' }, { ...signedIn, authState: 'signed_out' })).toEqual([])
})

test('who asks for the credits hears when nobody knows them', () => {
  const after = (model: AppModel) => tell(model, AppMsg.CreditsStatusLoaded({ credits: null })).model
  expect(after(signedIn).creditsError).toBeNull()
  // The click sets `creditsBusy`, and that flag alone decides whether a null answer becomes an
  // error. Without the click the same answer passes silently.
  const asked = tell(signedIn, AppMsg.CreditsClickedRefresh()).model
  expect(after(asked)).toMatchObject({
    creditsBusy: false,
    creditsError: expect.stringContaining('could not be loaded'),
  })
})

test('held back text shows when nothing more comes, a lone marker last', () => {
  // The lone "- " at the end could still become a list item, so it is held back longer than the
  // whole line before it.
  const reply = message('msg-1', 'assistant', 'One', { rawText: 'One\nTwo\n- ', streaming: true })
  const armed = { flushGen: 3, idleTimerArmed: true, idleFlushDueAt: 48 }
  const model = { ...signedIn, messages: [reply], streaming: true, ...armed }
  const flush = (on: AppModel, at: number, gen = 3) => tell(on, AppMsg.IdleFlushElapsed({ gen, at }))
  // Generation 2 is older than `flushGen` 3, so this timer changes nothing.
  expect(flush(model, 48, 2)).toEqual({ model, asked: [] })
  // At 18 the flush is 30 ms early for 48, so it is only scheduled again for the rest.
  expect(flush(model, 18)).toEqual({
    model,
    asked: [['ScheduleAppStreamFlush', { gen: 3, delayMs: 30, wakeAt: 48 }]],
  })
  const first = flush(model, 48)
  expect(first.model.messages[0]?.text).toBe('One\nTwo\n')
  expect(first.asked).toEqual([['ScheduleAppStreamFlush', { gen: 3, delayMs: 120, wakeAt: 168 }]])
  // 48 + 120 = 168: now the marker is shown too, and no further timer is asked for.
  const last = flush(first.model, 168)
  expect(last).toMatchObject({ asked: [], model: { messages: [{ text: reply.rawText }], idleTimerArmed: false } })
})

test('a question stays until it is answered, and says why an answer was refused', () => {
  const question = { id: 'q', sessionId: 's', title: 'Which?', fields: [] } as QuestionForm
  const other = { ...question, id: 'o' }
  const ask = (conversationId: string) =>
    tell(
      { ...signedIn, conversationId, pendingQuestions: [question, other] },
      AppMsg.QuestionAskedReceived({ question: { ...question, conversationId: 'c' } }),
    )
  const asked = ask('c').model
  // The question with the id "q" was pending already. Asking again moves it behind `other` instead
  // of listing it twice.
  expect(asked.pendingQuestions).toMatchObject([other, question])
  expect([ask('c'), ask('elsewhere')].map(namesOf)).toEqual([['FollowThread'], []])
  const settle = (ok: boolean, error: string | null) =>
    tell(asked, AppMsg.QuestionReplySettled({ id: 'q', ok, error })).model
  expect(settle(false, 'Too late.')).toMatchObject({ pendingQuestions: [{}, {}], questionErrors: { q: 'Too late.' } })
  expect(settle(true, null).pendingQuestions).toEqual([other])
})

test('what the cloud tells of an account counts for that one only', () => {
  const named = { ...signedIn, authEmail: 'a@example.com', authLabel: 'a@example.com' }
  const profile = (accountId: string, displayName: string | null = null) =>
    tell(named, AppMsg.AccountProfileLiveSynced({ accountId, email: 'b@example.com', displayName })).model
  expect(profile('acc').authLabel).toBe('b@example.com')
  expect(profile('acc', 'Ada').authLabel).toBe('Ada')
  // `toBe` checks identity: for another account the handler must hand back the very same model.
  expect(profile('other')).toBe(named)
})
