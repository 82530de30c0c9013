/*
 * Checks what can be done with turns that are over: forking from one, undoing its files, putting
 * them back and settling files of unclear origin. Each test sends a request message, looks at what
 * is asked for, and then feeds in the settled message or worker event that would answer it. The
 * same request can lead to different work with an account and without one, so both `signedIn` and
 * `local` are used.
 */
import { expect, test } from 'vitest'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { undoneBehind } from '../model/transcript.ts'
import { local, message, namesOf, signedIn, tell } from './tell.fixture.ts'

/**
 * The signed-in starting point for most tests; those about local work spread `local` themselves.
 */
const model: AppModel = { ...signedIn, conversationId: 'c' }

test('a fork opens, unless the person has gone elsewhere or it has failed', () => {
  // The spaces around the id are deliberate: the request below must carry it trimmed.
  const fork = AppMsg.RequestedForkFromTurn({ sessionId: ' c ', replySeq: 2, turnId: 't' })
  const asked = tell(model, fork)
  const request = { scope: 'account', scopeId: 'acc', sessionId: 'c', replySeq: 2, turnId: 't' }
  expect(asked.asked).toEqual([['ForkSessionFromTurn', request]])
  expect(tell({ ...model, authAccountId: '' }, fork).asked).toEqual([])
  const known = { id: 'c', title: 'Roof', workspace: '', sourceDevice: '', updatedMs: 1 }
  const [prompt, answer] = [message('a', 'user', 'Hi'), message('b', 'assistant', 'Done')]
  // There are three prompts with their answers, and the fork is made at the second reply, so one
  // prompt lies below it. Locally that count is sent in place of the reply's number.
  const messages = [prompt, answer, prompt, answer, prompt, { ...answer, isByProgram: true as const }]
  expect(tell({ ...local, conversationId: 'c', conversations: [known], messages }, fork).asked).toEqual([
    ['ForkHere', { conversationId: 'c', forkId: 'id-1', title: 'Fork: Roof', promptsBelow: 1 }],
  ])

  const forked = { sessionId: 'c', ok: true, forkedSessionId: 'd', forkedTitle: '', copiedTurns: 2, error: null }
  const settled = tell(asked.model, AppMsg.SettledForkFromTurn(forked))
  expect(settled.model).toMatchObject({ conversationId: 'd', conversations: [{ id: 'd', title: 'Forked session' }] })
  expect(namesOf(settled)).toContain('LoadAppConversation')

  // The person has moved on to another conversation, so the late answer must return the very same
  // model.
  const elsewhere = { ...asked.model, conversationId: 'e' }
  expect(tell(elsewhere, AppMsg.SettledForkFromTurn(forked)).model).toBe(elsewhere)
  // After a failure the old conversation stays open, nothing is left loading, and the reason
  // appears as a notice.
  const failed = tell(asked.model, AppMsg.SettledForkFromTurn({ ...forked, ok: false, error: 'No credits.' }))
  expect(failed.model).toMatchObject({ conversationId: 'c', loadingConversationId: '', toastNotice: 'No credits.' })
})

test('what a cloud has of a turn stays, and its files can be put back until somebody goes on', () => {
  const [prompt, answer] = [message('a', 'user', 'Hi'), message('b', 'assistant', 'Done')]
  const shown = { ...model, messages: [prompt, answer] }
  const asked = tell(shown, AppMsg.RequestedUndoTurn())
  // `keepsWords` is true for the signed-in account: the undo concerns the files, and prompt and
  // answer remain in the transcript.
  expect(asked.asked).toEqual([['UndoTurn', { conversationId: 'c', prompt, keepsWords: true }]])
  const settled = { conversationId: 'c', keepsWords: true, error: null }
  // Only the `undone` mark is added to what was shown, and the messages are the same as before.
  const undone = tell(asked.model, AppMsg.SettledUndoTurn({ ...settled, prompt }))
  expect([undone.model, namesOf(undone)]).toEqual([
    { ...shown, undone: undoneBehind(shown.messages) },
    ['FocusComposer'],
  ])
  // What is already undone can't be undone again.
  expect(tell(undone.model, AppMsg.RequestedUndoTurn()).asked).toEqual([])

  const putBack = tell(undone.model, AppMsg.RequestedPutBack())
  // Putting back must lead to exactly the state before the undo, with no mark left over.
  expect(tell(putBack.model, AppMsg.SettledPutBack(settled)).model).toEqual(shown)
  // The other windows hear of both.
  const told = {
    kind: 'reverted',
    conversationId: 'c',
    files: true,
    skippedFiles: [],
    unclearFiles: [],
    keepsWords: true,
  } as const
  const hear = (on: AppModel, putBack: boolean) =>
    tell(on, AppMsg.WorkerEvent({ event: { ...told, putBack }, at: 1 })).model
  // An event about an undo or a return made elsewhere must give the same two states as doing it
  // here.
  expect([hear(shown, false), hear(undone.model, true)]).toEqual([undone.model, shown])
})

test('of a command that the program has answered only its words go, and the agent’s work before it stays', () => {
  const [prompt, answer] = [message('a', 'user', 'Hi'), message('b', 'assistant', 'Done')]
  for (const account of [local, signedIn]) {
    // The agent's finished turn comes first, then a command whose answer is still open until the
    // event ends it.
    const asked = [
      prompt,
      answer,
      message('c', 'user', '/infer nobody'),
      message('d', 'assistant', '', { streaming: true }),
    ]
    const shown: AppModel = { ...account, conversationId: 'c', messages: asked, streaming: true }
    const ended = { kind: 'ended', ending: 'error', text: 'Nobody is there.', isByProgram: true } as const
    const told = tell(shown, AppMsg.WorkerEvent({ event: ended, at: 1 })).model
    const undone = tell(told, AppMsg.RequestedUndoTurn())
    // Locally the command and its answer leave the transcript, 4 messages becoming 2. With an
    // account all 4 stay. In both cases the prompt returns to the composer and no undo of files is
    // asked for, so the work of the earlier turn isn't touched.
    expect(undone.model.messages.length).toBe(account === local ? 2 : 4)
    expect(undone.asked).toMatchObject([
      ['ReturnSubmittedDraft', { prompt: { prompt: '/infer nobody' } }],
      ['FocusComposer', {}],
    ])
  }
})

test('what may be the person’s own goes back with a second press, but for the files that they keep', () => {
  const result = { accountId: '', conversationId: 'c', gen: 1, ok: true, messages: [message('a', 'user', 'Hi')] }
  const unclearFiles = ['/p/draft.md', '/p/a.ts']
  // The load number equals `gen` in the result, so the loaded conversation belongs to this
  // request.
  const loading = { ...local, conversationId: 'c', loadingConversationId: 'c', conversationLoadGen: 1 }
  const loaded = AppMsg.ConversationLoaded({ result: { ...result, canPutBack: true, unclearFiles } })
  const kept = tell(tell(loading, loaded).model, AppMsg.KeptUnclearFile({ path: '/p/draft.md' })).model
  // Keeping a file doesn't shorten the list of unclear ones; it is noted beside it.
  expect(kept.undone).toMatchObject({ unclearFiles, keptFiles: ['/p/draft.md'] })
  const asked = tell(kept, AppMsg.RequestedUndoUnclear())
  // The kept path is sent as an exception, which leaves only the other file to be undone.
  expect(asked.asked).toEqual([['UndoUnclear', { conversationId: 'c', except: ['/p/draft.md'], keepsWords: false }]])
  // While the first request is under way, a further press asks for nothing.
  expect(tell(asked.model, AppMsg.RequestedUndoUnclear()).asked).toEqual([])
})
