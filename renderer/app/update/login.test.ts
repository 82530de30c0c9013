/*
 * Checks signing in, changing accounts, working locally and logging out by sending messages to a
 * model and looking at the next model and the requests asked for. `tell` does this for one
 * message, and its model is often fed into the next call, so the steps within a test depend on
 * their order. `told` does the same for a step that was made by calling an account function
 * directly.
 */
import { expect, test } from 'vitest'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { enterAccount, enterLocalOnly } from './account.ts'
import { atStart, local, message, namesOf, signedIn, tell, told, web } from './tell.fixture.ts'

test('signing in with a code', () => {
  // Spaces and capitals are there on purpose: the request must carry the trimmed address in lower
  // case.
  const typed = { ...atStart, loginEmail: ' Ada@Example.com ' }
  const sent = tell(typed, AppMsg.LoginSubmittedEmail())
  expect(sent.asked).toEqual([['StartAppMagicAuth', { email: 'ada@example.com' }]])
  // The first request is still pending, so a second press changes nothing and asks for nothing.
  expect(tell(sent.model, AppMsg.LoginSubmittedEmail())).toEqual({ model: sent.model, asked: [] })

  const asked = tell(sent.model, AppMsg.LoginMagicStartSettled({ result: { ok: true } })).model
  expect(asked).toMatchObject({ loginScreen: 'code', loginPendingAction: 'none' })
  const verify = (loginCode: string) => tell({ ...asked, loginCode }, AppMsg.LoginSubmittedCode())
  // Three digits remain of this one, which is below the minimum of four, so only an error comes
  // back.
  expect(verify('12 3').model.loginError).toMatch(/^Enter the 6-digit/)
  // A hyphen and a space, wide digits, Arabic and Persian ones: all must arrive as the same six
  // plain digits.
  for (const typed of ['12-34 56', '１２３４５６', '١٢٣ ٤٥٦', '۱۲۳۴۵۶']) {
    expect(verify(typed).asked).toEqual([['VerifyAppMagicAuth', { email: 'ada@example.com', code: '123456' }]])
  }

  // Their browser may be closed again by now.
  const away = tell(typed, AppMsg.LoginClickedOAuth({ provider: 'GoogleOAuth' })).model
  expect(namesOf(tell(away, AppMsg.LoginSubmittedEmail()))).toEqual(['StartAppMagicAuth'])
  const settle = (result: { ok: boolean; cancelled?: boolean }) => tell(away, AppMsg.LoginAuthSettled({ result })).model
  // Closing the browser is no failure, so `cancelled` wins over `ok: false` and no error is shown.
  expect(settle({ ok: false, cancelled: true })).toMatchObject({ loginPendingAction: 'none', loginError: null })
  expect(settle({ ok: false }).loginError).toBe('Log-in did not finish. Try again.')
})

test('the next account finds nothing of the last one', () => {
  const account = { accountId: 'other', email: 'b@example.com', label: 'B' }
  // Filled with something of the last person's in each place that the next account must find
  // empty.
  const used: AppModel = {
    ...signedIn,
    conversationId: 'a',
    messages: [message('msg-1', 'user', 'Secret')],
    streaming: true,
    draft: 'More',
    conversations: [{ id: 'a', title: 'Secret', workspace: '', sourceDevice: '', updatedMs: 1 }],
    queuedFollowUps: [{ id: 'q', conversationId: 'a', text: 'Secret', createdAtMs: 1 }],
    nextSeq: 2,
  }
  const isolated = { conversationId: '', messages: [], streaming: false, draft: '', conversations: [] }
  const next = told(enterAccount(used, account))
  // The sequence number is the exception: it goes on from 2 and does not start again.
  expect(next.model).toMatchObject({ ...isolated, queuedFollowUps: [], hydratedAccountId: 'other', nextSeq: 2 })
  expect(next.model.accountGen).toBe(used.accountGen + 1)
  const lists = ['ListNewestConversations', 'HydrateAppConvex']
  const loads = [...lists, 'FetchAppCredits', 'FetchAppTeamsProjects', 'FetchAppEnvironments']
  // The order counts: the old access is forgotten before anything is loaded for the new account.
  expect(namesOf(next)).toEqual(['ForgetCloudAccess', ...loads])

  // With the account id that is already signed in, the messages stay the same array and nothing is
  // loaded again.
  const again = told(enterAccount(used, { ...account, accountId: 'acc' }))
  expect([again.model.messages, namesOf(again)]).toEqual([used.messages, []])

  const left = tell(used, AppMsg.RequestedLogout())
  expect(left.model).toMatchObject({ ...isolated, authState: 'checking', authAccountId: '' })
  // Signing out comes last, after whatever else is asked for.
  expect(namesOf(left).at(-1)).toBe('SignOut')
  // Other devices hear that the turn is over, which takes the account.
  const answer = message('msg-2', 'assistant', 'Half', { streaming: true })
  // The answer is still streaming, so its text so far goes along with the request, marked as
  // interrupted.
  const atWork = tell({ ...used, messages: [answer], activeTurnId: 't' }, AppMsg.RequestedLogout())
  const turns = [{ conversationId: 'a', turnId: 't', text: 'Half', ending: 'interrupted' }]
  expect([atWork.model.authState, atWork.asked]).toMatchObject(['checking', [['SignOut', { turns }]]])
  // Without a network the same person goes on here.
  expect(enterLocalOnly(used)[0].messages).toBe(used.messages)
})

test('who chooses "Local" can log out there, and nothing that is said is theirs', () => {
  const event = { kind: 'auth', state: 'local_only', accountId: '', email: 'ada@example.org', label: '' } as const
  // The choice is made first, and then the worker confirms it with an event that still names the
  // address of the login.
  const chosen = tell(tell(signedIn, AppMsg.LoginClickedUseLocally()).model, AppMsg.WorkerEvent({ event, at: 1 })).model
  expect(chosen).toMatchObject({ loggedInEmail: 'ada@example.org', authEmail: '', authAccountId: '' })
  // Sending a prompt in this state must not save it to the account.
  expect(namesOf(tell({ ...chosen, draft: 'Hi' }, AppMsg.Submit()))).not.toContain('SaveAppUserMessage')
  expect(tell(chosen, AppMsg.RequestedLogout()).asked.at(-1)).toEqual(['SignOut', { turns: [] }])
  const left = tell(chosen, AppMsg.WorkerEvent({ event: { ...event, email: '' }, at: 2 })).model
  expect(tell(left, AppMsg.RequestedLogout()).asked).toEqual([])
})

test('working without an account is for the desktop', () => {
  // On the web the very same model comes back, so nothing has changed at all.
  expect(tell(atStart, AppMsg.LoginClickedUseLocally(), web).model).toBe(atStart)
  const here = tell(atStart, AppMsg.LoginClickedUseLocally())
  expect(here.model).toMatchObject({ authState: 'local_only', selectedModel: 'agent-tavik/agent-tavik' })
  expect(here.asked).toContainEqual(['HydrateAppConvex', { accountId: '' }])
  // Entering local work a second time asks for nothing.
  expect(namesOf(told(enterLocalOnly(local)))).toEqual([])
})
