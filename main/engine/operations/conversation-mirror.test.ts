import { writeFile } from 'node:fs/promises'
import { Effect } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { conversationArchive } from '../../memory/transcripts/conversation-archive.ts'
import { ConversationSearchIndex } from '../../memory/transcripts/conversation-search-index.ts'
import { startTestHost } from '../engine-host.fixture.ts'
import { startEngine } from '../start.ts'

test('a damaged list is made anew, each conversation in its own account', async () => {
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
  accountId = 'eve'
  await conversationArchive.settled()
  const before = listed('ada')
  expect(before.map(({ id }) => id)).toEqual(['hers', 'free'])

  await host.restart()
  await writeFile(searchDb, 'noise '.repeat(9999))
  await Effect.runPromise(startEngine(host.ctx))
  await host.ctx.allListed
  const titles = (account?: string) => listed(account).map(({ id, title }) => ({ id, title }))
  expect(titles('ada')).toEqual(before.map(({ id, title }) => ({ id, title })))
  expect(titles('eve')).toEqual([{ id: 'free', title: 'Whose am I?' }])
})
