/*
 * Checks the conversation index through its own methods on real SQLite databases. They are in
 * memory where a test needs nothing but the index itself, and in files below one temporary folder
 * where it reopens, edits or damages what was stored. Chats are built with defaults, written one
 * by one or as a batch, and read back as ranked ids, snippets or listed pages. Each test makes its
 * own index with `using`, which closes it when the test ends, so the tests can run in any order.
 * Those with a file each take another name, since the folder is shared.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterAll, expect, test } from 'vitest'
import { ConversationSearchIndex, type IndexedConversation } from './conversation-search-index.ts'

const root = mkdtempSync(path.join(tmpdir(), 'vantrel-search-'))
afterAll(() => rmSync(root, { recursive: true }))

/**
 * Chats are local, share a folder and have the same age unless a test says otherwise. `more` is
 * spread last and so wins over the defaults.
 */
const chat = (id: string, body: string, more: Partial<IndexedConversation> = {}): IndexedConversation => {
  return { id, source: 'local', workspaceRoot: '/work', title: `Chat ${id}`, body, updatedAt: 1, ...more }
}

/**
 * Keeps the order of the results, so an expectation on it also checks the ranking.
 */
const found = (index: ConversationSearchIndex, query: string, more = {}) =>
  index.search({ query, ...more }).results.map(({ conversationId }) => conversationId)

test('tells how chats have ended to those who can see them', () => {
  using index = new ConversationSearchIndex(':memory:')
  index.upsertBatch([chat('a', 'x'), chat('hers', 'x', { accountId: 'ada' }), chat('away', 'x'), chat('on', 'x')])
  // "lost" was never written to the index, and its ending is kept all the same. "away" drops out
  // below because it is archived, "on" because null clears its ending.
  for (const id of ['a', 'hers', 'away', 'on', 'lost']) index.notes.keepEnding(id, 'failed')
  index.notes.keepEnding('a', 'finished')
  index.notes.keepEnding('on', null)
  index.choose('away', { archived: true })
  expect([...index.notes.endings()]).toEqual([
    ['a', 'finished'],
    ['lost', 'failed'],
  ])
  expect([...index.notes.endings('ada').keys()].sort()).toEqual(['a', 'hers', 'lost'])
})

test('finds conversations by the beginnings of their words, the best first', () => {
  using index = new ConversationSearchIndex(':memory:')
  index.upsertBatch([
    chat('a', 'The parser lives in main/memory and reads "größe".'),
    chat('b', 'We painted the fence.', { title: 'A parser for colours', updatedAt: 3 }),
    chat('c', 'Nothing else.', { source: 'cloud', workspaceRoot: '/other', updatedAt: 2 }),
    chat('ext_claude_1', 'parser'),
  ])
  // "b" has the word in its title, "a" in its body. The subagent's chat holds it too, but stays
  // out until it is asked for.
  expect(found(index, 'pars')).toEqual(['b', 'a'])
  // One chat has to hold every word: "b" has the first two, and no chat has the third.
  expect(found(index, 'parser painted rain')).toEqual([])
  // Signs and words that mean something in a full-text query count as plain text here, so an open
  // bracket or quote raises no error. Case, umlauts and ß are evened out: "Große" finds "größe".
  expect(found(index, 'Parser AND main/mem -- Große*')).toEqual(['a'])
  expect(found(index, '"lives in" (parser')).toEqual(['a'])
  expect(found(index, '"lives\0in" par\0')).toEqual(['a'])
  expect(found(index, 'parser', { includeSubagents: true })).toContain('ext_claude_1')
  expect(index.search({ query: 'fence' }).results[0]?.snippet).toBe('We painted the [fence].')

  // Without a word to look for, the latest come first: "b" with 3, "c" with 2, "a" with 1. The
  // title then stands in for the snippet.
  expect(index.search({ query: ' ?! ' })).toMatchObject({
    normalizedFtsQuery: '',
    count: 3,
    results: [{ conversationId: 'b', rank: 1, snippet: 'A parser for colours' }, { rank: 2 }, { rank: 3 }],
  })
  // A limit of 0 still gives one result.
  expect(found(index, '', { limit: 0 })).toEqual(['b'])
  expect(found(index, '', { source: 'cloud' })).toEqual(['c'])
  // The slash at the end of the folder makes no difference, and "c" from another folder drops out.
  expect(found(index, '', { scope: 'workspace', workspaceRoot: '/work/' })).toEqual(['b', 'a'])
})

test('finds words in the middle of a sentence that has no blanks', () => {
  using index = new ConversationSearchIndex(':memory:')
  index.upsertConversation(chat('a', '今天我们修复了登录页面。 Done.', { title: '設定を更新' }))
  expect(index.search({ query: '登录 done' }).results[0]?.snippet).toBe('今天我们修复了[登录]页面。 [Done].')
  // The two characters count only in their order: reversed, they find nothing.
  expect([found(index, '更新'), found(index, '录登')]).toEqual([['a'], []])
  index.upsertConversation(chat('b', '写一个Python脚本。 Fixed run스크립트.'))
  expect(index.search({ query: '脚本' }).results[0]?.snippet).toBe('写一个Python[脚本]。 Fixed run스크립트.')
  // A change of script inside a word is a border as well, so the part behind "Python" or "run" is
  // found by itself, and so is the whole.
  expect(['python脚本', '스크립트', 'run스크립트'].map((query) => found(index, query))).toEqual([['b'], ['b'], ['b']])
})

test('finds what earlier versions have written', () => {
  const dbPath = path.join(root, 'earlier.db')
  using index = new ConversationSearchIndex(dbPath)
  // The row has to exist first, as the UPDATE below only changes what is there.
  index.upsertConversation(chat('a', ''))
  const database = new DatabaseSync(dbPath)
  // Goes past the index through a second connection, to store a text with blanks between its
  // characters. The first character behind "Python" has none before it, and the query without
  // blanks must still match.
  database.exec("UPDATE conversation_fts SET body = '写 一 个 Python脚 本 run스크립트'")
  database.close()
  expect(['python脚本', 'run스크립트', '一个'].map((query) => found(index, query))).toEqual([['a'], ['a'], ['a']])
})

// The query stands on the left, the text on the right. The pairs cover accents, letter variants,
// composed and decomposed forms, full-width signs, articles joined to a word, and ß against SS in
// both directions.
test.each([
  ['отчет', 'Где отчёт?'],
  ['Отчёт', 'где отчет'],
  ['αναφορα μου', 'Η αναφορά μου'],
  ['احمد', 'كتب أحمد'],
  ['kirmizi kitaplik', 'Kırmızı kitaplık'],
  ['보고서.txt', `Read ${'보고서.txt'.normalize('NFD')}.`],
  ['이력서', '이력서'.normalize('NFD')],
  ['קובץ חדש', 'איפה הקובץ החדש?'],
  ['امر', 'افتح الأمر'],
  ['SCHLOSSSTRASSE', 'Schlossstraße 3'],
  ['Straße', 'STRASSE'],
  ['＂ＡＰＩ　ｋｅｙ＂', 'The API key.'],
])('"%s" looks for "%s"', (query, body) => {
  using index = new ConversationSearchIndex(':memory:')
  index.upsertConversation(chat('a', body))
  expect(found(index, query)).toEqual(['a'])
})

test('a Hebrew word is also found behind "the", after the chats that are named so', () => {
  using index = new ConversationSearchIndex(':memory:')
  const others = Array.from({ length: 9 }, (_, number) => chat(`${number}`, `קובץ ${'הקובץ '.repeat(5)}`))
  const rest = Array.from({ length: 90 }, (_, number) => chat(`x${number}`, 'שלום'))
  // The word stands in 11 of 101 chats: nine that repeat it, "only" with the article before it,
  // and "named" in its title.
  index.upsertBatch([...others, ...rest, chat('only', 'איפה הקובץ?'), chat('named', 'שלום', { title: 'קובץ' })])
  const ids = found(index, 'קובץ', { limit: 25 })
  // The count of 11 also proves that "named" was found, since `indexOf` would give -1 for a
  // missing one, which is below 2 too.
  expect([ids.length, ids.includes('only'), ids.indexOf('named') < 2]).toEqual([11, true, true])
})

test('of another device a title is known first, then the text, which goes with the account', () => {
  using index = new ConversationSearchIndex(':memory:')
  const told = (body: string, title: string) => index.upsertBatch([chat('c', body, { source: 'cloud', title })])
  expect([told('', 'Fence'), told('', 'Fence')]).toMatchObject([{ reindexedCount: 1 }, { reindexedCount: 0 }])
  // The second call brings a new title and an empty text. The empty text doesn't erase the known
  // one: "green" is still found afterwards, together with "gate".
  expect([told('Painted green.', 'Fence'), told('', 'Gate')]).toMatchObject([
    { reindexedCount: 1 },
    { reindexedCount: 1 },
  ])
  expect([found(index, 'gate green'), found(index, 'fence')]).toEqual([['c'], []])

  expect(index.continueConversation('c', { body: 'Here.', row: 1 })).toBe('unknown')
  index.upsertConversation(chat('d', 'Blue.', { transcriptPath: '/d.jsonl' }))
  expect(index.withoutOwn([{ id: 'c' }, { id: 'd' }])).toEqual([{ id: 'c' }])
  // The ids are those that stay, and `since` spares what is older. "c" has the time 1, so it stays
  // when it is named, and also with `since` 2; it goes with `since` 1 once it isn't named. "d" is
  // local and stays.
  index.forgetCloudConversations({ ids: ['c'], since: 0 })
  index.forgetCloudConversations({ ids: [], since: 2 })
  expect(found(index, 'green')).toEqual(['c'])
  index.forgetCloudConversations({ ids: ['d'], since: 1 })
  expect([found(index, 'green'), found(index, 'blue')]).toEqual([[], ['d']])
})

test('what was said on other devices is wanted as long as it is not known, and listed with its account', () => {
  using index = new ConversationSearchIndex(':memory:')
  const tell = (id: string, updatedAt: number, body = '') => {
    index.upsertBatch([chat(id, body, { source: 'cloud', updatedAt })])
    return index.withoutText(['phone', 'laptop', 'here'])
  }
  index.upsertConversation(chat('here', 'One.', { updatedAt: 2 }))
  // The latest come first. "here" is never wanted, because it is a local chat with its text.
  expect([tell('phone', 1), tell('laptop', 3)]).toEqual([['phone'], ['laptop', 'phone']])
  expect([tell('laptop', 3, 'Two.'), tell('laptop', 3)]).toEqual([['phone'], ['phone']])
  // It goes on while its text is read.
  expect([tell('laptop', 4), tell('laptop', 3, 'Two, three.')]).toEqual(Array(2).fill(['laptop', 'phone']))
  // The text from time 3 can be searched although the chat is already at 4. It stays wanted until
  // a text of time 4 arrives.
  expect([found(index, 'three'), tell('laptop', 4, 'Four.')]).toEqual([['laptop'], ['phone']])

  const listed = (accountId: string, withCloud: boolean) =>
    index.listLocalConversations(accountId, { withCloud }).conversations.map((one) => [one.id, one.accountId])
  const local = [['here', undefined]]
  expect([listed('ada', false), listed('', true)]).toEqual([local, local])
  // The cloud chats were written without an account and take that of whoever lists them. By time,
  // the local one with 2 stands between 4 and 1.
  expect(listed('ada', true)).toEqual([['laptop', 'ada'], ...local, ['phone', 'ada']])
})

test('only new content is written', () => {
  using index = new ConversationSearchIndex(':memory:')
  expect(index.upsertConversation(chat('a', 'One.'))).toMatchObject({ reindexed: true, reindexCount: 1 })
  // A later time alone is no new content: nothing is written, and the listed time stays 1.
  const same = chat('a', 'One.', { updatedAt: 9 })
  expect(index.upsertConversation(same)).toMatchObject({ reindexed: false, reindexCount: 1 })
  expect(index.listLocalConversations().conversations).toMatchObject([{ updatedMs: 1 }])
  expect(index.upsertConversation(chat('a', 'Two.'))).toMatchObject({ reindexed: true, reindexCount: 2 })
  expect([found(index, 'one'), found(index, 'two')]).toEqual([[], ['a']])

  const faulty = chat('c', '', { source: 'elsewhere' as 'local' })
  // The batch is written as a whole or not at all: "b" comes before the faulty chat and is still
  // not kept.
  expect(() => index.upsertBatch([chat('b', 'Three.'), faulty])).toThrow()
  expect(found(index, '')).toEqual(['a'])
})

test('what a person has set about a conversation outlives its next turns', () => {
  const dbPath = path.join(root, 'new', 'search.db')
  using index = new ConversationSearchIndex(dbPath)
  // Chosen before the chat is in the index, and it applies once the chat arrives.
  index.choose('a', { title: 'Fence', pinned: true })
  index.upsertBatch([chat('a', 'One.'), chat('b', 'One.', { updatedAt: 2 }), chat('c', 'One.')])
  index.choose('b', { title: 'Garden' })
  // A blank title leaves the earlier one in place, and the pin isn't touched either.
  index.choose('a', { title: ' ', archived: false })
  index.choose('c', { archived: true })
  index.upsertBatch([chat('a', 'Two.'), chat('b', 'Two.', { updatedAt: 3 }), chat('c', 'Two.')])

  using next = new ConversationSearchIndex(dbPath)
  expect(next.listLocalConversations().conversations).toEqual([
    { id: 'b', title: 'Garden', workspace: '/work', updatedMs: 3 },
    { id: 'a', title: 'Fence', workspace: '/work', updatedMs: 1, pinned: true },
  ])
  expect(found(next, 'garden')).toEqual(['b'])
  next.bringBack(['c', 'unknown'])
  expect(next.listLocalConversations().conversations.map(({ id }) => id)).toEqual(['b', 'a', 'c'])
  // The folder holds the database and the files that SQLite keeps beside it while it is open. The
  // index has made the folder itself, and each file may be read and written by its owner alone.
  const modes = readdirSync(path.dirname(dbPath)).map((name) => statSync(path.join(dbPath, '..', name)).mode & 0o777)
  expect(modes).toEqual([0o600, 0o600, 0o600])
})

test('the oldest of thousands of conversations is listed and found, also an archived one', () => {
  using index = new ConversationSearchIndex(':memory:')
  const chats = Array.from({ length: 1000 }, (_, number) =>
    chat(`${number}`, `Word${number}s.`, { updatedAt: number >> 1 }),
  )
  index.upsertBatch(chats)
  index.choose('1', { pinned: true })
  index.choose('2', { archived: true })
  const listed: string[] = []
  let page = index.listLocalConversations()
  expect(page.conversations.at(-1)).toMatchObject({ id: '1', pinned: true })
  for (;;) {
    listed.push(...page.conversations.map(({ id }) => id))
    if (!page.hasMore) break
    // Goes on from the last chat that isn't pinned. The pinned "1" ends the first page although it
    // is among the oldest, so going on from it would pass over nearly all the others.
    page = index.listLocalConversations('', { after: page.conversations.findLast(({ pinned }) => !pinned)! })
  }
  expect(new Set(listed).size).toBe(999)
  // 1000 chats less the archived one. The same number in the set and in the list means that none
  // is missing and none came twice, the pinned one included.
  expect(listed).toHaveLength(999)
  expect(index.findLocalConversations('word2s')).toMatchObject([{ id: '2', archived: true, excerpt: '[Word2s].' }])
})

test('what began in an account is listed for nobody else', () => {
  using index = new ConversationSearchIndex(':memory:')
  index.upsertBatch([chat('a', 'One.', { accountId: 'ada' }), chat('b', 'One.')])
  // The first write settles whose a chat is: "a" stays with its account when none is given, and
  // "b" stays open to everybody when one is named later.
  index.upsertBatch([chat('a', 'Two.'), chat('b', 'Two.', { accountId: 'ada' })])
  const listed = (accountId?: string) => index.listLocalConversations(accountId).conversations.map(({ id }) => id)
  expect([listed(), listed('eve'), listed('ada').sort()]).toEqual([['b'], ['b'], ['a', 'b']])
  for (const query of ['two', '']) {
    const seen = [undefined, 'eve', 'ada'].map((accountId) => found(index, query, { accountId }).sort())
    expect(seen).toEqual([['b'], ['b'], ['a', 'b']])
  }
})

test('chats of other devices are found with their account, and keep the folder that was sent', () => {
  using index = new ConversationSearchIndex(':memory:')
  const phone = chat('phone', 'Painted.', { source: 'cloud', workspaceRoot: '' })
  const laptop = chat('laptop', 'Painted.', { source: 'cloud', workspaceRoot: String.raw`C:\shop` })
  index.upsertBatch([phone, laptop])
  expect(index.findLocalConversations('painted')).toEqual([])
  expect(index.findLocalConversations('painted', 'ada')).toMatchObject([{ accountId: 'ada' }, { accountId: 'ada' }])
  expect(index.placeOf('phone')).toEqual({ folder: '', isForeign: true })
  expect(index.placeOf('laptop')).toEqual({ folder: String.raw`C:\shop`, isForeign: true })
  // Same title and text, but the new folder is taken over all the same.
  index.upsertConversation({ ...laptop, workspaceRoot: '/home/ada/shop' })
  expect(index.placeOf('laptop')?.folder).toBe('/home/ada/shop')
})

test('a database of an earlier version learns which conversations are those of subagents', () => {
  const dbPath = path.join(root, 'old.db')
  const old = new DatabaseSync(dbPath)
  old.exec(`
    CREATE TABLE conversations (
      fts_rowid INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT NOT NULL UNIQUE, source TEXT NOT NULL,
      workspace_root TEXT NOT NULL, title TEXT NOT NULL, branch TEXT NOT NULL DEFAULT '',
      transcript_path TEXT NOT NULL DEFAULT '', updated_at INTEGER NOT NULL, content_fingerprint TEXT NOT NULL,
      reindex_count INTEGER NOT NULL DEFAULT 1
    );
    INSERT INTO conversations (id, source, workspace_root, title, transcript_path, updated_at, content_fingerprint)
    VALUES ('a', 'local', '/work', 'A', '/x/a.jsonl', 1, ''), ('b', 'local', '/work', 'B', '/x/subagents/b.jsonl', 1, '')
  `)
  old.close()
  using index = new ConversationSearchIndex(dbPath)
  expect(index.listLocalConversations().conversations.map(({ id }) => id)).toEqual(['a'])
})

test('a list can be read when the disk is full', () => {
  const dbPath = path.join(root, 'full.db')
  const before = new ConversationSearchIndex(dbPath)
  before.upsertConversation(chat('a', 'One.'))
  // Closing removes the side files. Otherwise a file could stand where the next line makes a
  // folder, and that would fail.
  before.close()
  mkdirSync(`${dbPath}-shm`) // so that SQLite can't make it
  using index = new ConversationSearchIndex(dbPath)
  expect(index.listLocalConversations().conversations).toHaveLength(1)
})

test.each([
  ['whole', 0],
  ['later', 4096], // its first page tells that all is well
])('a damaged database is put aside, and new conversations are found again (%s)', (name, start) => {
  const dbPath = path.join(root, `${name}.db`)
  new ConversationSearchIndex(dbPath).close()
  const content = readFileSync(dbPath)
  // Repeats the text from `start` to the end. From 0 the header is lost too; from 4096 the first
  // page stays whole, so the damage shows only further on.
  writeFileSync(dbPath, content.fill('no database', start))
  using index = new ConversationSearchIndex(dbPath)
  index.upsertConversation(chat('a', 'One.'))
  expect(found(index, 'one')).toEqual(['a'])
  expect(readdirSync(root)).toContainEqual(expect.stringContaining(`${name}.db.damaged-`))
})

test('what people have set survives the damage of other pages', () => {
  const dbPath = path.join(root, 'partly.db')
  const before = new ConversationSearchIndex(dbPath)
  before.upsertBatch([chat('a', 'One.', { accountId: 'ada' }), chat('b', 'One.')])
  before.choose('b', { title: 'Mine', pinned: true })
  expect(before.lacksOlder).toBe(true)
  before.noteOlderAreThere()
  before.close()
  const database = new DatabaseSync(dbPath)
  // Pages are counted from 1, so page 5 would be the bytes from 16384 up to 20480. Just the first
  // page of this one table is overwritten, and the other tables stay readable.
  const { page } = database.prepare("SELECT rootpage AS page FROM sqlite_master WHERE name = 'conversations'").get()!
  database.close()
  const content = readFileSync(dbPath)
  writeFileSync(dbPath, content.fill('noise', (Number(page) - 1) * 4096, Number(page) * 4096))

  using index = new ConversationSearchIndex(dbPath)
  // The conversations are gone, so older ones are lacking again, although that had been noted as
  // done.
  expect([index.lacksOlder, index.listLocalConversations('ada').conversations]).toEqual([true, []])
  // Written without an account this time. "a" is still hidden from "eve" below, so its account was
  // kept, like the title and the pin of "b".
  index.upsertBatch([chat('a', 'One.'), chat('b', 'One.')])
  expect(index.listLocalConversations('eve').conversations).toMatchObject([{ id: 'b', title: 'Mine', pinned: true }])
})
