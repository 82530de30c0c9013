/*
 * Feeds the sidebar's handlers a model and a message through `tell`, then checks the next model
 * and the commands that were asked for, each a pair of name and arguments. Some steps lead on from
 * there: a synced list is followed by a prompt, an archived chat by its undo message, a search by
 * its answer and the opening of a hit. So the tests also hold the sidebar to what the start of a
 * turn does with its entries. Where `toBe` stands in place of `toEqual`, the very same object has
 * to come back, because nothing has changed.
 */
import { expect, test } from 'vitest'
import { type ConversationSummary, toldSince } from '../../cloud/sync/conversation-summaries.ts'
import { type AppModel, initAppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { idsOf, local, message, namesOf, signedIn, summary, tell } from './tell.fixture.ts'

/** The cloud has it. */
const kept = (id: string, updatedMs: number, more: Partial<ConversationSummary> = {}) =>
  summary(id, updatedMs, { accountId: 'acc', ...more })

// Five known entries meet lists of different length. `rows` is how many the cloud counted, which
// may be more than the conversations it passes on, and `toldSince` makes of it the time from which
// the list is complete.
test('the list of the cloud takes the place of the shown one', () => {
  const known = [kept('new', 9), kept('archived', 8), kept('shown', 5), kept('running', 4), kept('old', 1)]
  const running = { conversationId: 'running' } as AppModel['backgroundThreads'][string]
  const model = { ...signedIn, conversations: known, conversationId: 'shown', backgroundThreads: { running } }
  const sync = (conversations: readonly ConversationSummary[], rows = conversations.length) => {
    const since = toldSince(conversations, rows)
    return tell(model, AppMsg.ConversationsSynced({ accountId: 'acc', conversations, since })).model
  }
  // The cloud says 7 for `new`, but 9 is known here, and the later time wins. `shown` stays
  // because it is open and `running` because it is among the background threads. `archived` and
  // `old` go: a list this short has left nothing out.
  const renamed = sync([kept('new', 7, { title: 'Renamed' })]).conversations
  expect(renamed.map(({ title, updatedMs }) => [title, updatedMs])).toEqual([
    ['Renamed', 9],
    ['shown', 5],
    ['running', 4],
  ])
  // A list of 50 may have left out what is older, also when some of them aren't shown.
  const newest = Array.from({ length: 49 }, (_, index) => kept(`c${index}`, 100 - index))
  // The 49 newest have the times 100 down to 52, so all known entries are older than what the list
  // covers and stay. The pinned one has time 0 and sorts behind even `old` with its 1.
  const full = sync([kept('pinned', 0, { pinned: true }), ...newest])
  expect(idsOf(full.conversations.slice(49))).toEqual(['new', 'archived', 'shown', 'running', 'old', 'pinned'])
  expect(idsOf(sync(newest, 50).conversations)).toContain('old')
  // An equal list gives back the array that was there.
  expect(sync(known).conversations).toBe(known)
})

// With `since` at 0 no entry is too old for the list, so `here` and `beside` stay only because
// they have no account.
test('what was begun without an account stays in the list after a login, and is changed on this computer', () => {
  const conversations = [kept('cloud', 9), summary('here', 8), summary('beside', 7)]
  const synced = AppMsg.ConversationsSynced({ accountId: 'acc', conversations: [kept('cloud', 9)], since: 0 })
  const { model } = tell({ ...signedIn, conversations }, synced)
  expect(model.conversations).toBe(conversations)

  // The empty `accountId` sends the change to the host, although somebody is signed in.
  const host = { accountId: '', id: 'here' }
  const pinned = tell(model, AppMsg.ToggledPinConversation({ id: 'here' }))
  expect(pinned.asked[0]).toEqual(['UpdateAppConversationMeta', { ...host, pinned: true }])
  // The list is empty here, so the entry is taken from the search results.
  const found = { ...model, conversations: [], foundConversations: [{ ...summary('here', 8), excerpt: '' }] }
  const archived = tell(found, AppMsg.ArchivedConversation({ id: 'here' }))
  expect(archived.asked[0]).toEqual(['UpdateAppConversationMeta', { ...host, archived: true }])
  // Other windows hear of it from the host.
  const renamed = tell(model, AppMsg.ConversationChanged({ id: 'here', title: 'Roof' })).model
  expect(renamed.conversations[1]?.title).toBe('Roof')
})

// The sync sets `isArchived`, and the next prompt reads it to save `archived: false`. The shown
// chat has the time 5: a list without it since 0 means it was archived, one since 8 may just have
// left it out.
test('a chat that was archived elsewhere is listed again once somebody writes in it', () => {
  const model = { ...signedIn, conversationId: 'a', lastSyncedSeq: 2, conversations: [kept('a', 5)] }
  const writtenAfter = (conversations: readonly ConversationSummary[], since = 0) => {
    const synced = tell(model, AppMsg.ConversationsSynced({ accountId: 'acc', conversations, since })).model
    return tell(synced, AppMsg.SubmittedRichComposer({ prompt: 'Hi', attachments: [] })).asked
  }
  const change = ['UpdateAppConversationMeta', expect.objectContaining({ id: 'a', archived: false })]
  expect(writtenAfter([kept('b', 9)])).toContainEqual(change)
  expect(writtenAfter([kept('a', 5)])).not.toContainEqual(change)
  expect(writtenAfter([kept('b', 9)], 8)).not.toContainEqual(change)
})

// The chat still streams when it is archived, so its turn goes on as a background thread. The
// saved change is the first command, before those of leaving the chat.
test('archiving the shown conversation leaves it as a new chat does', () => {
  const running = { ...signedIn, conversationId: 'a', streaming: true, conversations: [kept('a', 1)] }
  const archived = tell(running, AppMsg.ArchivedConversation({ id: 'a' }))
  expect(archived.model).toMatchObject({ conversationId: '', streaming: false, conversations: [] })
  expect(archived.model.backgroundThreads.a).toMatchObject({ streaming: true })
  expect(archived.asked[0]).toMatchObject(['UpdateAppConversationMeta', { accountId: 'acc', id: 'a', archived: true }])

  // The undo is a message that the toast carries. It opens the chat again, and the running turn
  // comes back from the background.
  const undone = tell(archived.model, archived.model.toastUndo!)
  expect(undone.model).toMatchObject({ conversationId: 'a', streaming: true, conversations: [{ id: 'a' }] })
  expect(undone.model.toastNotice).toBeNull()
  expect(undone.asked[0]).toMatchObject(['UpdateAppConversationMeta', { accountId: 'acc', id: 'a', archived: false }])
  // A draft counts as something begun, so the undo lists the chat without opening it.
  const busy = { ...archived.model, draft: 'Something else' }
  expect(tell(busy, archived.model.toastUndo!).model.conversationId).toBe('')

  const failed = tell(archived.model, AppMsg.SidebarMetaSettled({ accountId: 'acc', ok: false }))
  expect(failed.model.toastNotice).toBe('The change could not be saved.')
})

// `ownerId` names the account that has to hear of the change later. An entry without an account
// has none.
test("what is done to an account's conversation without the cloud concerns the account, too", () => {
  const conversations = [summary('a', 2, { accountId: 'ada' }), summary('b', 1)]
  const model = { ...local, conversations, messages: [message('m', 'user', 'Hello')] }
  const pin = (id: string) => tell(model, AppMsg.ToggledPinConversation({ id })).asked[0]
  expect(pin('a')).toEqual(['UpdateAppConversationMeta', { accountId: '', ownerId: 'ada', id: 'a', pinned: true }])
  expect(pin('b')).toEqual(['UpdateAppConversationMeta', { accountId: '', id: 'b', pinned: true }])
  // A change saved under no account settles quietly while there is still none. After a login to
  // `acc` the two differ, and the cloud is asked again.
  const settled = AppMsg.SidebarMetaSettled({ accountId: '', ok: true })
  expect([namesOf(tell(model, settled)), namesOf(tell(signedIn, settled))]).toEqual([[], ['RefreshCloud']])

  // The earlier message matters: a conversation is only partly here when something was said before
  // and the new prompt goes elsewhere. That holds for `a`, which has an account, and not for `b`.
  const say = (conversationId: string) =>
    tell({ ...model, conversationId, draft: 'Hi' }, AppMsg.Submit()).asked.filter(([name]) => name === 'NotePartlyHere')
  expect(say('a')).toEqual([['NotePartlyHere', { conversationId: 'a', accountId: 'ada' }]])
  expect(say('b')).toEqual([])
  // The account lists what somebody takes into it as it was.
  const taken = { ...signedIn, conversations: [summary('b', 1, { pinned: true })], conversationId: 'b', draft: 'Hi' }
  // Sending the prompt gives the entry its account, so the pin is saved under `acc` and no longer
  // under the empty one.
  const pinned = { accountId: 'acc', ownerId: 'acc', id: 'b', pinned: true }
  expect(tell(taken, AppMsg.Submit()).asked).toContainEqual(['UpdateAppConversationMeta', pinned])
})

test('a search finds archived conversations too, and opening one brings it back', () => {
  const searching = tell(
    { ...local, conversations: [summary('new', 9)] },
    AppMsg.UpdatedSidebarSearch({ value: 'old ' }),
  )
  expect(searching.asked).toEqual([['SearchConversations', { query: 'old' }]])
  // The query was sent without its trailing space, and the answer has to carry the same trimmed
  // text. The late answer to `ol` changes nothing.
  const found = [{ ...summary('a', 1), archived: true, excerpt: 'an [old] one' }]
  const answered = tell(searching.model, AppMsg.ConversationsFound({ query: 'old', found })).model
  expect(tell(answered, AppMsg.ConversationsFound({ query: 'ol', found: [] })).model).toBe(answered)

  const opened = tell(answered, AppMsg.SelectedConversation({ id: 'a' }))
  // The hit joins the list by its time, without `archived` and `excerpt`, which only search
  // results have.
  expect(opened.model.conversations).toEqual([summary('new', 9), summary('a', 1)])
  expect(opened.asked).toContainEqual(['UpdateAppConversationMeta', { accountId: '', id: 'a', archived: false }])
  expect(opened.model.foundConversations[0]?.archived).toBeUndefined()
})

test('the list follows what is changed in another window', () => {
  // The open conversation isn't taken away when another window archives it. An unknown id has no
  // entry to change, so the newest are listed again.
  const model = { ...local, conversationId: 'open', conversations: [summary('a', 3), summary('open', 2)] }
  const hear = (change: { id: string; title?: string; pinned?: boolean; archived?: boolean }) =>
    tell(model, AppMsg.ConversationChanged(change))
  expect(hear({ id: 'a', title: 'Named' }).model.conversations[0]).toEqual(summary('a', 3, { title: 'Named' }))
  expect(idsOf(hear({ id: 'a', archived: true }).model.conversations)).toEqual(['open'])
  expect(hear({ id: 'open', archived: true }).model).toBe(model)
  expect(namesOf(hear({ id: 'fork', title: 'Fork' }))).toEqual(['ListNewestConversations'])
})

test('the list goes on where the host has more, before the person gets to its end', () => {
  // Ten are revealed with each click, and the host is asked once fewer than twenty remain: 50 asks
  // for nothing, 19 does.
  const listedUntil = { id: 'b', updatedMs: 2 }
  const model = { ...local, conversations: [summary('a', 3), summary('b', 2)], listedUntil }
  expect(tell(model, AppMsg.ClickedLoadMoreConversations({ remaining: 50 })).asked).toEqual([])
  const { asked } = tell(model, AppMsg.ClickedLoadMoreConversations({ remaining: 19 }))
  expect(asked).toEqual([['ListMoreConversations', { accountId: '', after: listedUntil }]])
  const more = { accountId: '', conversations: [summary('c', 1)], listedUntil: null }
  const listed = tell(model, AppMsg.MoreConversationsListed(more)).model
  expect([idsOf(listed.conversations), listed.listedUntil]).toEqual([['a', 'b', 'c'], null])

  // A cloud that lists all it has doesn't end the list: the host has more that was begun without the account.
  const newest = { accountId: 'acc', conversations: [], isBeginning: true as const, listedUntil }
  // The two answers may arrive in either order, and the host's mark has to survive both.
  const result = { accountId: 'acc', conversationId: '', messages: [], conversations: [] }
  const told = [AppMsg.MoreConversationsListed(newest), AppMsg.ConvexHydrated({ result })]
  for (const order of [told, told.toReversed()])
    expect(order.reduce((next, message) => tell(next, message).model, signedIn).listedUntil).toEqual(listedUntil)
})

// Two columns leave room for the sidebar, three for the chat info as well. Going 2, 1, 2, 3 closes
// the chat info, then the sidebar, and opens them in reverse.
test('a window that was narrow for a moment opens only what it has closed itself', () => {
  const resize = (model: AppModel, ...widths: number[]) =>
    widths.reduce((next, columns) => tell(next, AppMsg.ChangedColumns({ columns })).model, model)
  const panels = ({ chatInfoOpen, sidebarOpen }: AppModel) => [sidebarOpen, chatInfoOpen]
  const open = { ...local, sidebarOpen: true, chatInfoOpen: true }
  expect([resize(open, 2), resize(open, 2, 1), resize(open, 2, 1, 2, 3)].map(panels)).toEqual([
    [true, false],
    [false, false],
    [true, true],
  ])
  // What the person had closed stays closed at any width.
  expect(panels(resize({ ...open, sidebarOpen: false, chatInfoOpen: false }, 1, 3))).toEqual([false, false])
  // A window that starts narrow counts its panels as closed by the width, so they open once there
  // is room.
  const startedNarrow = initAppModel({ desktop: true, narrow: () => true })
  expect(panels(resize(startedNarrow, 1, 3))).toEqual([true, true])
})
