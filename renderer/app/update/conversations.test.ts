/*
 * Checks how answers from the cloud and the host meet what the page already shows: the first load
 * after signing in, the load of a chosen conversation, snapshots that arrive later, and older
 * messages. The rule behind most cases is that a late, foreign or shorter answer changes nothing.
 * Many expectations use toBe, because such an answer has to give back the same object and not
 * merely an equal one.
 */
import { expect, test } from 'vitest'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import type { ConvexHydrateResult } from '../model/results.ts'
import { idsOf, local, message, namesOf, signedIn, summary, tell } from './tell.fixture.ts'

/**
 * Answers for the account that the model is signed in to, unless more names another.
 */
const hydrate = (model: AppModel, more: Partial<ConvexHydrateResult> = {}) => {
  const result = {
    accountId: model.authAccountId,
    conversationId: 'new',
    lastEventSeq: 7,
    conversations: [summary('new', 9), summary('old', 1)],
    messages: [message('c1', 'user', 'See ses_0123456789')],
    ...more,
  }
  return tell(model, AppMsg.ConvexHydrated({ result }))
}

test('the newest conversation opens, unless the person has begun something', () => {
  const opened = hydrate(signedIn)
  expect(opened.model).toMatchObject({ conversationId: 'new', lastSyncedSeq: 7, messages: [{ id: 'c1' }] })
  // The id is found in the text of the loaded message and handed on with the conversation.
  expect(opened.asked).toContainEqual([
    'SetAppConversation',
    { conversationId: 'new', knownChildIds: ['ses_0123456789'] },
  ])
  // A draft is enough to keep the page on its new chat. The list is filled all the same, and
  // nothing is asked for.
  const typing = hydrate({ ...signedIn, draft: 'Could you' })
  expect(typing).toMatchObject({ asked: [], model: { conversationId: '', messages: [], conversationsLoading: false } })
  expect(idsOf(typing.model.conversations)).toEqual(['new', 'old'])
  expect(hydrate(local).model.conversationId).toBe('new')
  expect(hydrate(signedIn, { accountId: 'someone else' }).model).toBe(signedIn)
})

test('a page that is loaded again, or started, goes on where something was written', () => {
  const model = { ...signedIn, placeBefore: { conversationId: 'new', turnId: 't' } }
  // The same kind of draft doesn't hold the page back here: with wasHere it returns to its
  // conversation and takes the draft along. placeBefore has then served its purpose and is
  // cleared.
  const typing = hydrate({ ...model, draft: 'help' }, { wasHere: true }).model
  expect(typing).toMatchObject({ conversationId: 'new', draft: 'help', unsent: 'wanted', placeBefore: null })
  // In the meantime the person has gone somewhere, if only to a new chat.
  const chosen = tell(signedIn, AppMsg.StartedNewConversation()).model
  expect(hydrate(chosen).model).toMatchObject({ conversationId: '', messages: [], unsent: 'wanted' })
  // The next person must not be led back to the place of the one who left.
  expect(tell(model, AppMsg.RequestedLogout()).model.placeBefore).toBeNull()
})

test('a turn of this window outlives that the page is loaded again', () => {
  // The flag says whether the reply was still growing when the page came back. If so, the turn
  // goes on under its id; if not, it is over and has to be saved.
  const resume = (streaming: boolean) => {
    const messages = [message('u', 'user', 'Hi'), message('a', 'assistant', 'Hel', { streaming })]
    const result = { accountId: 'acc', conversationId: 'c', messages, resumedTurnId: 't' }
    return tell(signedIn, AppMsg.ConvexHydrated({ result }))
  }
  expect(resume(true).model).toMatchObject({ activeTurnId: 't', streaming: true, messages: [{}, { isPartial: true }] })
  expect(resume(false).asked).toContainEqual(['SaveAppAssistantTurn', expect.objectContaining({ turnId: 't' })])
})

test('a turn that another window has begun can be stopped, but not one of another device', () => {
  const isStreaming = (chatStates: AppModel['chatStates']) => {
    const messages = [message('u', 'user', 'Hi'), message('a', 'assistant', '', { streaming: true })]
    return hydrate({ ...signedIn, chatStates }, { messages }).model.streaming
  }
  // The stored reply streams in both cases. Only the chat state known to this window decides
  // whether the page counts as streaming.
  expect([isStreaming({ new: 'waiting' }), isStreaming({})]).toEqual([true, false])
})

test('only the answer to the newest load counts', () => {
  const select = (model: AppModel, id: string) => tell(model, AppMsg.SelectedConversation({ id })).model
  const load = (model: AppModel, conversationId: string, gen: number, ok = true) => {
    const result = { accountId: 'acc', conversationId, gen, ok, messages: [message('c1', 'user', conversationId)] }
    return tell(model, AppMsg.ConversationLoaded({ result }))
  }
  // Each selection raises the generation, so the load of a carries 1 and that of b carries 2.
  const onB = select(select(signedIn, 'a'), 'b')
  expect(load(onB, 'a', 1).model).toBe(onB)
  const loaded = load(onB, 'b', 2).model
  expect(loaded).toMatchObject({ loadingConversationId: '', messages: [{ text: 'b' }] })
  expect(load(onB, 'b', 2, false).model.toastNotice).toBe('This conversation could not be loaded.')

  const again = tell(loaded, AppMsg.SelectedConversation({ id: 'b' }))
  // Choosing the shown conversation once more refreshes it. The answer says nothing new, so the
  // array of messages stays the same object.
  expect(namesOf(again)).toEqual(['FocusComposer', 'RefreshCloud', 'LoadAppConversation'])
  const refreshed = load(again.model, 'b', 3).model
  expect(refreshed.messages).toBe(loaded.messages)
  // The cloud has told of something newer meanwhile.
  const synced = { ...again.model, lastSyncedSeq: 9 }
  expect(load(synced, 'b', 3).model).toBe(synced)
})

test('what the cloud has of the shown conversation joins it without changing what is there', () => {
  // The same row has the id act-3 here and x in the cloud, so activity can't be matched by id.
  const row = { id: 'act-3', kind: 'command' as const, command: 'ls', running: false }
  const shown = [
    message('msg-1', 'user', 'Hi'),
    message('msg-2', 'assistant', 'Done', { activity: [row], durationMs: 5 }),
  ]
  const model = { ...signedIn, conversationId: 'a', messages: shown, lastSyncedSeq: 5 }
  const stored = [
    message('convex-u', 'user', 'Hi'),
    message('convex-a', 'assistant', 'Done', { activity: [{ ...row, id: 'x' }] }),
  ]
  // The model stands at 5, so the default 6 is news, while the 4 used further down is not.
  const sync = (messages: typeof stored, lastEventSeq = 6, on: AppModel = model) => {
    const snapshot = {
      accountId: 'acc',
      conversationId: 'a',
      lastEventSeq,
      updatedMs: 1,
      messages,
      remoteStreaming: false,
    }
    return tell(on, AppMsg.ConversationSynced({ snapshot })).model
  }
  // Only the number moves on. The page keeps its own ids and the duration, which the cloud's copy
  // lacks.
  expect(sync(stored)).toEqual({ ...model, lastSyncedSeq: 6 })
  const joined = sync([...stored, message('convex-b', 'user', 'From the phone')])
  expect(joined.messages.slice(0, 2)).toEqual(shown)
  expect(idsOf(joined.messages)).toEqual(['msg-1', 'msg-2', 'convex-b'])
  // Of a very long prompt it keeps the beginning.
  const long = { ...model, messages: shown.with(0, message('msg-1', 'user', 'x'.repeat(200_000))) }
  // The first 112,640 of 200,000 characters still count as the same prompt, so the full text isn't
  // replaced by the cut one.
  const cut = stored.with(0, message('convex-u', 'user', 'x'.repeat(112_640)))
  expect(sync(cut, 6, long).messages).toBe(long.messages)
  // Another device has begun a turn, and ended it without a word.
  const begun = sync([...stored, message('convex-c', 'assistant', '', { streaming: true })])
  expect(idsOf(begun.messages)).toEqual(['msg-1', 'msg-2', 'convex-c'])
  // The empty reply is missing from snapshot 7 and held no words, so it goes, and the two messages
  // from before remain.
  expect(sync(stored, 7, begun).messages).toEqual(shown)
  // Older, shorter, or still growing where this page has it all.
  expect(sync(stored, 4)).toBe(model)
  // A snapshot without the first prompt is shorter than what is shown, and is ignored as a whole.
  expect(sync(stored.slice(1))).toBe(model)
  expect(sync([stored[0]!, { ...stored[1]!, text: 'Do', streaming: true }])).toBe(model)
  // This one is as long as what is shown, but it lacks the reply and puts a new prompt first, so
  // it doesn't continue the page's conversation.
  expect(sync([message('convex-b', 'user', 'From the phone'), stored[0]!])).toBe(model)
  // A prompt that was stopped before a word has no reply there. What else was said is news.
  const stopped = [message('msg-3', 'user', 'Wait'), message('msg-4', 'assistant', '', { stopped: true })]
  const answered = [message('msg-5', 'user', 'Go on'), message('msg-6', 'assistant', 'Done')]
  const on = { ...model, messages: [...shown, ...stopped, ...answered] }
  // Both sides have six messages, so counting wouldn't show the difference: the cloud lacks the
  // empty stopped reply and has "Lost" in addition.
  const known = [...stored, message('here-a', 'user', 'Lost'), stopped[0]!, ...answered]
  expect(sync(known, 6, on).messages.map(({ text }) => text)).toContain('Lost')
  // Somebody says the same words again elsewhere.
  expect(sync([...stored, message('convex-b', 'user', 'Hi')]).messages).toHaveLength(3)
  // While a reply streams here the snapshot is not taken, and the number stays at 5, so a later
  // snapshot with 6 is still news.
  expect(sync(stored, 6, { ...model, streaming: true }).lastSyncedSeq).toBe(5)
})

test('what stands in front of the end of a conversation comes when somebody scrolls there', () => {
  // earlier names the message that the shown part begins with, and the load asks for what comes
  // before it.
  const end = { ...local, conversationId: 'c', earlier: 'm3', messages: [message('m3', 'user', 'More')] }
  const { asked } = tell(end, AppMsg.ReachedBeginning())
  expect(asked).toEqual([['LoadEarlierMessages', { conversationId: 'c', before: 'm3', wanted: 0 }]])
  const messages = [message('m1', 'user', 'Hi'), message('m2', 'assistant', 'Hello')]
  const answer = AppMsg.EarlierMessagesLoaded({ conversationId: 'c', before: 'm3', messages, earlier: '' })
  const whole = tell(end, answer).model
  // Two messages were put in front, and messagesInFront counts them.
  expect([idsOf(whole.messages), whole.messagesInFront]).toEqual([['m1', 'm2', 'm3'], 2])
  // The same answer a second time no longer fits, since earlier is now empty. Otherwise m1 and m2
  // would appear twice.
  expect(tell(whole, answer).model).toBe(whole)
})
