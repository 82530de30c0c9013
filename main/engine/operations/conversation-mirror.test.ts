/*
 * Runs whole turns on a test host with the real conversation archive, then opens the search
 * database separately to see what was written there. The tests cover a turn cut off by a restart,
 * a database overwritten with noise, and a conversation that moves into an account. Part of the
 * writing goes on after a turn has ended, which is why some tests settle or poll before they
 * compare.
 */
import { writeFile } from 'node:fs/promises'
import { Effect } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { conversationArchive } from '../../memory/transcripts/conversation-archive.ts'
import { ConversationSearchIndex } from '../../memory/transcripts/conversation-search-index.ts'
import { heard, startTestHost } from '../engine-host.fixture.ts'
import { startEngine } from '../start.ts'
import { takeIntoAccount } from '../take-into-account.ts'
import { sendPrompt } from '../turns/send-prompt.ts'

test('a conversation whose turn is cut off by the end of the program is the newest on the list, and is found', async () => {
  // Never settles, so the third answer can't finish and the restart falls in the middle of its
  // turn.
  const forEver = new Promise(() => {})
  const host = await startTestHost({
    answers: [['One.'], ['Two.'], ['A heron', { until: forEver }]],
    host: { archive: conversationArchive },
  })
  onTestFinished(() => host.close())
  await host.ask('First', { conversationId: 'old' })
  await host.ask('Second', { conversationId: 'new' })
  // Listening begins before the prompt is sent, or the reply could slip by unheard.
  const answering = heard(host.ctx, 'reply')
  await Effect.runPromise(sendPrompt(host.ctx, 'Which bird?', { conversationId: 'old' }))
  await answering
  await host.restart()
  using index = new ConversationSearchIndex(host.ctx.paths.searchDb)
  // `old` was begun first but leads the list, because its unfinished turn is the latest activity.
  expect(index.listLocalConversations().conversations.map(({ id }) => id)).toEqual(['old', 'new'])
  index.indexTails()
  // The word occurs only in the answer that was cut off, so this fails if partial text is lost.
  expect(index.findLocalConversations('heron')).toMatchObject([{ id: 'old' }])
})

test('a damaged list is made anew, each conversation in its own account', async () => {
  // The host reads this through a getter, so each assignment holds for what comes after it.
  let accountId: string | undefined
  const host = await startTestHost({
    answers: [['One.'], ['Two.'], ['Three.']],
    host: { archive: conversationArchive, getAccountId: () => accountId },
  })
  onTestFinished(() => host.close())
  const searchDb = host.ctx.paths.searchDb!
  const listed = (account?: string) => {
    using index = new ConversationSearchIndex(searchDb)
    return index.listLocalConversations(account).conversations
  }
  await host.ask('Whose am I?', { conversationId: 'free' })
  accountId = 'ada'
  await host.ask('Who am I?', { conversationId: 'hers' })
  await host.ask('Still me?', { conversationId: 'hers' })
  // The list is made anew while `eve` is current, which must not hand her the conversation of
  // `ada`.
  accountId = 'eve'
  await conversationArchive.settled()
  const before = listed('ada')
  expect(before.map(({ id }) => id)).toEqual(['hers', 'free'])

  await host.restart()
  await writeFile(searchDb, 'noise '.repeat(9999))
  await Effect.runPromise(startEngine(host.ctx))
  // The list is filled again apart from the start of the engine; read earlier, it could still lack
  // conversations.
  await host.ctx.allListed
  const titles = (account?: string) => listed(account).map(({ id, title }) => ({ id, title }))
  expect(titles('ada')).toEqual(before.map(({ id, title }) => ({ id, title })))
  // A conversation without an account is listed for both, whereas `hers` is listed for `ada`
  // alone.
  expect(titles('eve')).toEqual([{ id: 'free', title: 'Whose am I?' }])
})

test('a list that is damaged while the program runs has all conversations again at once', async () => {
  const host = await startTestHost({
    answers: [['One.'], ['Two.'], ['Three.']],
    host: { archive: conversationArchive, getAccountId: () => 'ada' },
  })
  onTestFinished(() => host.close())
  const searchDb = host.ctx.paths.searchDb!
  await host.ask('First', { conversationId: 'old' })
  await host.ask('Second', { conversationId: 'other' })
  await conversationArchive.settled()

  await writeFile(searchDb, 'noise '.repeat(9999))
  // This turn touches only `new`, yet `old` and `other` must come back as well, without a restart.
  await host.ask('Third', { conversationId: 'new' })
  const listed = () => {
    using index = new ConversationSearchIndex(searchDb)
    return index.listLocalConversations('ada').conversations.map(({ id }) => id)
  }
  await expect.poll(listed).toEqual(['new', 'other', 'old'])
})

test('a conversation of nobody goes into an account with its subagents', async () => {
  const host = await startTestHost({
    answers: [
      [{ call: 'subagent', input: { agent: 'general', description: 'Look', prompt: 'Look' } }],
      ['I wait.'],
      ['He has looked.'],
    ],
    // Gives the subagent an answer of its own, so that it doesn't use up one of the three meant
    // for the conversation.
    aside: ({ body }) => (body.messages[1].content.startsWith('You are a subagent') ? ['A heron.'] : undefined),
    host: { archive: conversationArchive },
  })
  onTestFinished(() => host.close())
  // The second end is that of the turn which the subagent's report sets off.
  const wokenUp = heard(host.ctx, 'ended', 2)
  await host.ask('Which bird?', { conversationId: 'free' })
  await wokenUp
  const engine = await Effect.runPromise(startEngine(host.ctx))
  await Effect.runPromise(takeIntoAccount(host.ctx, engine, 'free', 'ada'))
  const ofOthers = () => {
    using index = new ConversationSearchIndex(host.ctx.paths.searchDb)
    return index.notes.ofOthers('eve').sort()
  }
  // Seen from `eve`, the conversation and its subagents now belong to somebody else. The
  // comparison relies on `free` sorting before the subagents' keys.
  await expect.poll(ofOthers).toEqual(['free', ...host.ctx.subagents.keys()])
})
