/*
 * Checks that words which haven't reached the agent are neither lost nor sent twice. Tests feed
 * the model with what a search of the kept records found, then compare `unsentIn`, which tells
 * what would be kept now, with the commands asked for. They cover drafts, the folder of a new
 * chat, sent prompts that weren't acknowledged, and follow-ups of a closed window.
 */
import { expect, test } from 'vitest'
import { nothingWritten } from '../../session/drafts.ts'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { type Unsent, unsentIn } from '../model/unsent.ts'
import { local, message, namesOf, signedIn, tell } from './tell.fixture.ts'

/**
 * The text doubles as the id, so records with different texts are different records unless `more`
 * says otherwise.
 */
const written = (state: Unsent['state'], text: string, more: Partial<Unsent> = {}): Unsent => ({
  id: text,
  accountId: 'acc',
  conversationId: 'c',
  state,
  text,
  createdAtMs: 1,
  ...more,
})
const image = { id: 'i', name: 'shot.png', mimeType: 'image/png' as const, data: 'AAAA' }
const said = [message('a', 'user', 'Count'), message('b', 'assistant', 'One')]
/**
 * Begins at the point where the search for unsent words hasn't answered yet.
 */
const shown: AppModel = { ...signedIn, conversationId: 'c', messages: said, unsent: 'wanted' }

/**
 * Stands for the composer reporting its content; `found` is what it has taken over by then.
 */
const write = (model: AppModel, prompt: string, found: AppModel['found'] = null) =>
  tell(model, AppMsg.DraftChanged({ draft: { ...nothingWritten, prompt }, found })).model
const find = (model: AppModel, unsent: readonly Unsent[], isAll = true) =>
  tell(model, AppMsg.FoundUnsent({ unsent, isAll })).model

test('what was found is kept from the first moment on, whether the composer has it yet or not', () => {
  const typed = write(shown, 'help')
  // The first answer has the text without its files, as `isAll` is false.
  const text = find(typed, [written('draft', 'Could you')], false)
  expect(text.unsent).toBe('lacks files')
  // The second answer brings the image under the same id and with an empty text, while the person
  // has typed on. The record must still join the found "Could you" and the typed "help me" with a
  // blank line between them.
  const all = find(write(text, 'help me'), [written('draft', '', { id: 'Could you', attachments: [image] })])
  expect(unsentIn(all)).toMatchObject([{ id: 'Could you', text: 'Could you\n\nhelp me', attachments: [image] }])
  const taken = write(all, 'Could you\n\nhelp me', all.found)
  // Once the composer holds the joined text, `found` is cleared. Otherwise "Could you" would be
  // kept twice.
  expect([taken.found, unsentIn(taken).map(({ text }) => text)]).toEqual([null, ['Could you\n\nhelp me']])
  // It comes from a composer that hasn't heard of the other chat.
  const stale = AppMsg.DraftChanged({ draft: nothingWritten, chatGen: 7 })
  // The report names another chatGen than the model's, so an empty draft can't wipe out the words
  // kept here.
  expect(tell(taken, stale).model).toBe(taken)
})

test('what was written for a new chat is found in its folder, unless the person has just chosen another', () => {
  const inShop = write({ ...signedIn, cwd: '/shop' }, 'Delete all old drafts here')
  const [draft] = unsentIn(inShop)
  expect(draft).toMatchObject({ conversationId: '', cwd: '/shop' })
  // A chat that exists has its own folder, so its draft carries none.
  expect(unsentIn(write(shown, 'Go on'))[0]).not.toHaveProperty('cwd')
  const found = AppMsg.FoundUnsent({ unsent: [draft!], isAll: true })
  const inApi: AppModel = { ...shown, cwd: '/api' }
  // The new chat begins first and the search answers afterwards, as it does when someone starts a
  // chat in another folder.
  const begin = (model: AppModel) => tell(tell(model, AppMsg.StartedNewConversation({})).model, found)
  const { model, asked } = begin(inApi)
  // The draft was written in /shop, so the new chat moves there from /api and the agent is told of
  // it.
  expect([model.cwd, asked]).toEqual(['/shop', [['SetAppConversation', { conversationId: '', cwd: '/shop' }]]])
  // That folder is away. Until the person chooses another one, the words don't belong there.
  const chosen = { kind: 'cwd', cwd: '/web', recentCwds: [], isChosen: true } as const
  // A change of folder that nobody chose leaves the draft with /shop. One that the person chose
  // takes the draft along to /web.
  for (const [event, cwd] of [
    [{ ...chosen, isChosen: undefined }, '/shop'],
    [chosen, '/web'],
  ] as const)
    expect(unsentIn(tell(model, AppMsg.WorkerEvent({ event, at: 1 })).model)[0]).toMatchObject({ cwd })

  const opened = tell(inApi, AppMsg.WorkerEvent({ event: chosen, at: 1 })).model
  const picked = tell({ ...signedIn, cwd: '/api' }, AppMsg.SelectedCwd({ path: '/web' })).model
  // The choice may come from the worker or from the page. Either way it outweighs the draft's
  // folder, and no command is needed.
  for (const stays of [begin(opened), tell(picked, found)]) expect([stays.model.cwd, stays.asked]).toEqual(['/web', []])
  // It isn't so for the next new chat.
  const later = tell(opened, AppMsg.SelectedConversation({ id: 'd' })).model
  // Opening another chat ends the effect of that choice, so the draft's folder counts again.
  expect(begin(later).model.cwd).toBe('/shop')
})

test('a prompt is kept until the agent has it, and comes back only when it doesn’t', () => {
  const sent = tell(write(signedIn, 'Hi'), AppMsg.SubmittedRichComposer({ prompt: 'Hi', attachments: [] })).model
  const [record, ...others] = unsentIn(sent)
  // The prompt belonged to no chat when it was sent. `begins` holds the id of the chat it starts,
  // by which it can be recognised later.
  expect([record, others]).toMatchObject([{ state: 'sent', conversationId: '', begins: sent.conversationId }, []])
  expect(unsentIn(tell(sent, AppMsg.SubmitAck({ accepted: true })).model)).toEqual([])

  const foundIn = (model: AppModel, unsent: Unsent) => find(model, [unsent]).found?.prompt
  // "Count" is the last thing the person said in the transcript, so it has arrived. "Go on" isn't
  // there and comes back.
  expect(foundIn(shown, written('sent', 'Count'))).toBeUndefined()
  expect(foundIn(shown, written('sent', 'Go on'))).toBe('Go on')
  // The chat that the prompt began is in the list, which proves that it arrived. Without that chat
  // in the next line, "Hi" returns to the composer.
  expect(foundIn({ ...signedIn, conversations: sent.conversations }, record!)).toBeUndefined()
  expect(foundIn(signedIn, record!)).toBe('Hi')
  // Whether the transcript ends with it shows when that is here.
  const loading = find({ ...shown, messages: [], loadingConversationId: 'c' }, [written('sent', 'Count')])
  const result = { accountId: 'acc', conversationId: 'c', gen: 0, ok: true, messages: said }
  // With the transcript still loading, the prompt is neither given back nor dropped. The loaded
  // one ends with "Count" as the person's last words, which settles it.
  expect(unsentIn(loading)).toMatchObject([{ state: 'sent' }])
  expect(tell(loading, AppMsg.ConversationLoaded({ result })).model).toMatchObject({ found: null, sentPrompts: [] })
})

test('follow-ups of a closed window go out one after the other, whatever is shown', () => {
  const followUps = [written('waiting', 'Then this'), written('waiting', 'And that')]
  const thread = { conversationId: 'c', messages: said, earlier: '', lastSyncedSeq: 0 }
  const found = AppMsg.FoundFollowUps({ accountId: '', followUps, thread })
  // Another chat is open, so the follow-ups have to run in a thread in the background.
  const elsewhere: AppModel = { ...local, conversationId: 'other', messages: [message('x', 'user', 'Hi')] }
  const { model, asked } = tell(elsewhere, found)
  // Just the first one goes out; the second stays queued until that turn is over.
  expect(asked).toMatchObject([['SubmitAppPrompt', { conversationId: 'c', text: 'Then this' }]])
  expect(model.messages).toBe(elsewhere.messages)
  // The last, empty text is the reply that has begun for the prompt sent.
  expect(model.backgroundThreads.c?.messages.map(({ text }) => text)).toEqual(['Count', 'One', 'Then this', ''])
  expect(model.queuedFollowUps).toMatchObject([{ text: 'And that' }])
  expect(namesOf(tell({ ...elsewhere, conversationId: 'c' }, found))).toContain('SubmitAppPrompt')
  const unreadable = tell(
    elsewhere,
    AppMsg.FoundFollowUps({ accountId: '', followUps, thread: { ...thread, messages: [] } }),
  )
  // With no messages in the thread nothing is sent, and both follow-ups stay in the queue.
  expect([unreadable.asked, unreadable.model.queuedFollowUps.length]).toEqual([[], 2])
})
