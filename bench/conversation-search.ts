import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { ConversationSearchIndex } from '#main/memory/transcripts/conversation-search-index.ts'
import { type Figure, median } from './figure.ts'

const conversations = 10_000
const wordsOfEach = 400
const rounds = 15
const query = 'word7 word31'

/** A search in many earlier conversations, beside what the database alone needs to find and sort them. */
export async function measureConversationSearch(): Promise<Figure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), 'search-bench-'))
  const file = path.join(folder, 'search.db')
  using index = new ConversationSearchIndex(file)
  using database = new DatabaseSync(file)
  index.upsertBatch(Array.from({ length: conversations }, (_, number) => conversation(number)))
  const { normalizedFtsQuery } = index.search({ query })
  const bare = database.prepare(
    'SELECT rowid FROM conversation_fts WHERE conversation_fts MATCH ? ORDER BY rank LIMIT 10',
  )

  // Both take turns, so that the machine is equally busy.
  const times = Array.from({ length: rounds }, () => [
    timeOf(() => index.search({ query })),
    timeOf(() => bare.all(normalizedFtsQuery)),
  ])
  await rm(folder, { recursive: true })
  const [value = 0, reference = 0] = [0, 1].map((reader) => median(times.map((turn) => turn[reader]!)))
  return [{ what: 'Search in 10,000 conversations', value, reference: { what: 'the bare query', value: reference } }]
}

function timeOf(run: () => unknown): number {
  const start = performance.now()
  run()
  return performance.now() - start
}

/** Some words are in nearly every conversation, others are rare. The same in each run. */
function conversation(number: number) {
  const word = (place: number) => `word${((number * 7919 + place * place * 31) % 997) % (1 + (place % 997))}`
  const body = Array.from({ length: wordsOfEach }, (_, place) => word(place)).join(' ')
  return { id: String(number), source: 'local', workspaceRoot: '/', title: word(99), body, updatedAt: number } as const
}
