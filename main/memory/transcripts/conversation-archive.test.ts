/*
 * Runs the archive against real mirror files and real search databases in a temporary folder, and
 * looks at what is written, found and read back. Most tests share one search database and one
 * archive, whose index stays open between them, so their order matters: several count on `chat/1`
 * from the first test being the one conversation listed. Transcripts come from arrays through
 * `reading`, so a test can add messages or take them back between two saves. The test with damaged
 * pages has a database of its own.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setImmediate, setTimeout } from 'node:timers/promises'
import { afterAll, expect, test } from 'vitest'
import type { AssistantMessage, EngineSessionMessage } from '#platform/engine/index.ts'
import { conversationArchive, readArchivedTranscript } from './conversation-archive.ts'
import { ConversationSearchIndex } from './conversation-search-index.ts'
import { findConversations } from './past-conversations.ts'

const root = mkdtempSync(path.join(tmpdir(), 'vantrel-archive-'))
afterAll(() => rmSync(root, { recursive: true }))
const workspaceRoot = path.join(root, 'my project')
const link = path.join(root, 'link')
mkdirSync(workspaceRoot)
// A second path to the same folder, to show that a conversation gets one mirror whichever path it
// is opened by.
symlinkSync(workspaceRoot, link)

const places = { projectsRoot: path.join(root, 'projects'), searchDbPath: path.join(root, 'search.db') }
const localEncryptionKey = Buffer.alloc(32, 7)

const time = { created: 5 }
const head = { type: 'assistant', agent: 'build', model: { providerID: 'p', id: 'm' }, time, parts: [] } as const
/**
 * A finished call without output. What it gave follows in the transcript as a `tool-result` with
 * the same id.
 */
const call = (id: string, name: string, input: Record<string, unknown>): AssistantMessage['content'][number] => {
  return { type: 'tool', id, name, input, state: { status: 'completed', input, content: [] }, time }
}
const secret = 'sk-abcdefghijklmnop'

/**
 * Makes five lines: the first prompt, the first reply with its two calls, a line for each of the
 * two results, and the last reply. The synthetic message, the reasoning and the empty prompt leave
 * none.
 */
const transcript: EngineSessionMessage[] = [
  { type: 'user', id: '1', text: 'Fix the fence.', time },
  { type: 'synthetic', id: '2', text: 'It rains.', time },
  {
    ...head,
    id: '3',
    content: [
      { type: 'reasoning', text: 'Paint?' },
      { type: 'text', text: 'I look.' },
      call('c1', 'shell', { command: `curl -H ${secret}` }),
      { type: 'tool-result', id: 'c1', name: 'shell', result: { type: 'error', value: 'No such host.' } },
      call('c2', 'write', { filePath: 'fence.txt', content: 'planks '.repeat(200) }),
      { type: 'tool-result', id: 'c2', name: 'write', result: { type: 'text', value: 'Written.' } },
    ],
  },
  { type: 'user', id: '4', text: '', time },
  { ...head, id: '5', content: [{ type: 'text', text: 'It stands.' }] },
]
/** As the engine gives a transcript. */
const reading = (messages: readonly EngineSessionMessage[]) => async (after?: string) => {
  // Without `after` the place is -1, and the slice starts at 0: the whole transcript. After id
  // `3`, at place 2, it starts at 3. An id that is gone throws, and the archive then reads
  // everything anew.
  const place = messages.findIndex(({ id }) => id === after)
  if (after !== undefined && place < 0) throw new Error(`There is no message ${after}.`)
  return messages.slice(place + 1)
}
const conversation = { conversationId: 'chat/1', workspaceRoot, read: reading(transcript), ...places }

const mirrors = () =>
  readdirSync(places.projectsRoot, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.jsonl'))

test('what was said and done is kept as lines, and found again', async () => {
  await conversationArchive.save(conversation)
  const [mirror = ''] = mirrors()
  expect(mirror).toMatch(/^my_project-[0-9a-f]{10}\/transcripts\/chat_1\.jsonl$/)
  const text = readFileSync(path.join(places.projectsRoot, mirror), 'utf8')
  const rows = text.trimEnd().split('\n')
  expect(rows).toHaveLength(5)
  expect(rows[0]).toBe('{"seq":1,"role":"user","text":"Fix the fence.","timestampMs":5}')
  const calls = JSON.parse(rows[1]!).toolCalls
  expect(calls[0]).toEqual({ name: 'shell', argsSummary: '{"command":"curl -H [REDACTED_SECRET]"}' })
  // The arguments hold 1,400 characters of planks alone, and are cut.
  expect(calls[1].argsSummary).toHaveLength(600)
  expect(rows[2]).toBe(
    '{"seq":3,"role":"tool","text":"No such host.","toolName":"shell","isError":true,"timestampMs":5}',
  )

  using index = new ConversationSearchIndex(places.searchDbPath)
  // One word is from the arguments of a call, the other from the result of another call: both are
  // searched, and needn't stand in the same line.
  const [hit] = index.search({ query: 'planks host' }).results
  expect(hit).toMatchObject({
    conversationId: 'chat/1',
    title: 'Fix the fence.',
    transcriptPath: path.join(places.projectsRoot, mirror),
  })
})

test('with a key the mirror is sealed, and opens for who has it', async () => {
  // The same conversation as before, by way of the link and now with a key. The changed key makes
  // the archive write the whole mirror again instead of adding to the plain one.
  await conversationArchive.save({ ...conversation, workspaceRoot: link, localEncryptionKey })
  const text = readFileSync(path.join(places.projectsRoot, mirrors()[0]!), 'utf8')
  expect(mirrors()).toHaveLength(1)
  expect(text).not.toMatch(/fence|shell|host/)
  expect(() => readArchivedTranscript('chat/1', places)).toThrow()

  const input = { command: 'curl -H [REDACTED_SECRET]' }
  // The lines of the results are joined to their calls again, so three messages come back. The
  // file path of `write` is still read from its arguments, although they were cut.
  const opened = readArchivedTranscript('chat/1', { ...places, localEncryptionKey })
  expect(opened).toMatchObject([
    { type: 'user', text: 'Fix the fence.' },
    {
      type: 'assistant',
      content: [
        { type: 'text', text: 'I look.' },
        { name: 'shell', state: { status: 'error', input, error: { message: 'No such host.' } } },
        {
          name: 'write',
          state: { status: 'completed', input: { filePath: 'fence.txt' }, content: [{ text: 'Written.' }] },
        },
      ],
    },
    { type: 'assistant', parts: [{ text: 'It stands.' }] },
  ])
  expect(readArchivedTranscript('unknown', places)).toEqual([])
})

test('the mirror of a chat that has moved moves along, and is not taken for another one behind a link', async () => {
  const moving = { ...conversation, conversationId: 'moving' }
  const kept = () => mirrors().filter((name) => name.endsWith('moving.jsonl'))
  await conversationArchive.save(moving)
  const before = kept()
  await conversationArchive.save({ ...moving, workspaceRoot: root })
  // One mirror is left, and it isn't at the former path.
  expect([kept().length, kept()]).toEqual([1, expect.not.arrayContaining(before)])

  const linked = path.join(root, 'linked projects')
  symlinkSync(places.projectsRoot, linked)
  // The mirror's path has changed by name, but leads to the same file. If the paths were compared
  // as text, the archive would remove as the former mirror what it has just written.
  await conversationArchive.save({ ...moving, workspaceRoot: root, projectsRoot: linked })
  expect(kept()).toHaveLength(1)
  // Empties the conversation, which takes it off the list: the next test expects a single one
  // there.
  await conversationArchive.save({ ...moving, workspaceRoot: root, read: reading([]) })
})

test('the work of subagents is kept, and not searched', async () => {
  await conversationArchive.save({ ...conversation, subagentId: 'ses_2' })
  expect(mirrors()).toContainEqual(expect.stringMatching(/transcripts\/subagents\/ses_2\.jsonl$/))
  using index = new ConversationSearchIndex(places.searchDbPath)
  expect(index.listLocalConversations().conversations).toHaveLength(1)
})

test('a turn writes what it adds', async () => {
  // `reads` notes after which message each save asked to read on.
  const [messages, reads]: [EngineSessionMessage[], (string | undefined)[]] = [[], []]
  const read = (after?: string) => {
    reads.push(after)
    return reading(messages)(after)
  }
  const growing = { ...conversation, conversationId: 'growing', localEncryptionKey, read }
  // Each turn adds three messages. The `idle` one comes last, so its id is where the next save
  // goes on.
  const ask = async (number: number) => {
    const said = { type: 'text', text: `Reply${number}.` } as const
    messages.push({ type: 'user', id: `u${number}`, text: `Prompt${number}.`, time })
    messages.push({ ...head, id: `a${number}`, content: [said] })
    messages.push({ type: 'idle', id: `i${number}`, outcome: 'succeeded', time })
    await conversationArchive.save(growing)
  }
  // Gives the text of prompts and `false` for replies, whose text is in their content.
  const kept = () => readArchivedTranscript('growing', growing).map((message) => 'text' in message && message.text)
  const found = (query: string) => {
    using index = new ConversationSearchIndex(places.searchDbPath)
    return index.search({ query }).results.map(({ conversationId }) => conversationId)
  }

  for (let number = 1; number <= 9; number++) await ask(number)
  // The first save knows nothing yet and reads from the start. The others ask just for what came
  // after the turn before.
  expect(reads).toEqual([undefined, 'i1', 'i2', 'i3', 'i4', 'i5', 'i6', 'i7', 'i8'])
  expect(kept().filter(Boolean)).toEqual(messages.flatMap((message) => (message.type === 'user' ? [message.text] : [])))
  // Words of the first and the last turn find the conversation together, though they were written
  // by different saves. The second query has a word that this conversation lacks.
  expect([found('prompt9 reply1'), found('reply9 rain')]).toEqual([['growing'], []])

  messages.splice(15) // taken back, up to the fifth turn
  // The last message known to the archive, `i9`, was taken back. So the whole transcript is read
  // and written again, and six turns give twelve messages.
  await ask(6)
  expect(kept()).toHaveLength(12)
  expect(found('prompt9')).toEqual([])

  messages.splice(0) // all of it
  await conversationArchive.save(growing)
  // The empty query lists what is left, and that is `chat/1` alone.
  expect([kept(), found('prompt1'), found('')]).toEqual([[], [], ['chat/1']])
})

test('whichever page of the list is damaged, what is said next is on it, and the old ones come back', async () => {
  const searchDbPath = path.join(root, 'damaged', 'search.db')
  const pageSize = 4096
  const ids = ['one', 'two', 'three']
  const heron: EngineSessionMessage = { type: 'user', id: 'h', text: 'A heron.', time }
  const chat = (id: string, ...more: EngineSessionMessage[]) => {
    // About 8,000 characters for each chat, so that the database gets enough pages to make the
    // loop below worthwhile.
    const text = `The ${id} bird. ${'Much is said of it. '.repeat(400)}`
    const said = [
      { type: 'user', id: 'u', text, time } as const,
      { type: 'idle', id: 'i', outcome: 'succeeded', time } as const,
    ]
    return { ...conversation, conversationId: id, searchDbPath, read: reading([...said, ...more]) }
  }
  const found = (query: string) => findConversations(searchDbPath, { query }).results.map((one) => one.conversationId)
  for (const id of ids) await conversationArchive.save(chat(id))
  await conversationArchive.save(chat('one', heron)) // which waits to be searched
  // Also closes the index, before its file is read as a whole.
  await conversationArchive.settled()
  const whole = readFileSync(searchDbPath)
  expect(whole.length).toBeGreaterThan(20 * pageSize)

  for (let start = 0; start < whole.length; start += pageSize) {
    // The whole folder goes, so that nothing SQLite may have left beside the database is combined
    // with the fresh copy.
    rmSync(path.dirname(searchDbPath), { recursive: true })
    mkdirSync(path.dirname(searchDbPath))
    writeFileSync(searchDbPath, whole)
    conversationArchive.isListed('one', searchDbPath) // opens it
    // Spoils one page in the file that the archive has open, so the damage is met in the middle of
    // its work and not at opening.
    writeFileSync(searchDbPath, Buffer.from(whole).fill('noise', start, start + pageSize))
    await conversationArchive.save(chat('two', heron))
    const page = `page ${start / pageSize + 1}`
    expect(conversationArchive.isListed('two', searchDbPath), page).toBe(true)
    found('bird') // looks at pages that saving doesn't need
    // Chats that were lost with the damaged page are saved again, as their transcripts are still
    // there.
    for (const id of ids)
      if (!conversationArchive.isListed(id, searchDbPath)) await conversationArchive.save(chat(id, heron))
    await conversationArchive.settled()
    expect([found('heron').includes('two'), found('bird').toSorted()], page).toEqual([true, ids.toSorted()])
  }
})

test('nobody waits while somebody else writes to the index', async () => {
  using writer = new DatabaseSync(places.searchDbPath)
  // Takes the write lock at once and holds it until the commit below.
  writer.exec('BEGIN IMMEDIATE')
  // Neither is awaited yet: they can't finish before the lock is released.
  const kept = conversationArchive.keepEnding('busy', 'failed', places.searchDbPath)
  const saved = conversationArchive.save({ ...conversation, conversationId: 'busy' })
  const start = performance.now()
  await setTimeout(100)
  // If this process itself waited for the lock, the timer of 100 ms would come late.
  expect(performance.now() - start).toBeLessThan(1000)
  writer.exec('COMMIT')
  await Promise.all([saved, kept])
  expect(readArchivedTranscript('busy', places)).toHaveLength(3)
  using index = new ConversationSearchIndex(places.searchDbPath)
  expect([...index.notes.endings()]).toEqual([['busy', 'failed']])
})

test('a long conversation holds nobody up, and its last state stays', async () => {
  const long = { ...conversation, conversationId: 'long', localEncryptionKey }
  // More than a million characters, far above the length from which saving goes to a thread.
  const words = Array.from({ length: 200_000 }, (_, index) => `word${index % 999}`).join(' ')
  const said: EngineSessionMessage = { type: 'user', id: '6', text: words, time }
  let isSaved = false
  const saved = Promise.all([
    conversationArchive.save({ ...long, read: reading([said]) }),
    setImmediate().then(() => conversationArchive.save({ ...long, read: reading(transcript.slice(0, 1)) })),
  ]).then(() => {
    isSaved = true
  })
  let turns = 0
  // Counts how often the event loop comes round during the saves. If the long text were handled in
  // this process, there would be few turns.
  while (!isSaved) {
    await setImmediate()
    turns++
  }
  await saved
  expect(turns).toBeGreaterThan(10)
  expect(readArchivedTranscript('long', { ...places, localEncryptionKey })).toMatchObject([{ text: 'Fix the fence.' }])
  // Nothing can be written below a path that isn't a folder, and the caller has to hear of it.
  await expect(
    conversationArchive.save({ ...long, read: reading([said]), projectsRoot: '/dev/null' }),
  ).rejects.toThrow()
})
