import { listOf } from '#shared/json/fields.ts'
import { flag, number, oneOf, recordReader, text, trimmed } from '#shared/json/readers.ts'

/**
 * Something that was said, without its words: the host still has them. Sealing and storing words takes a moment, in which
 * the page may be left.
 */
export interface LeftWrite {
  readonly said: 'prompt' | 'reply'
  readonly accountId: string
  readonly conversationId: string
  readonly turnId: string
  readonly cwd: string
  readonly model: string
  /** How the turn of a reply has ended. */
  readonly ending: string
  /** Of a prompt: the host may not have got it, and then its last one is another. */
  readonly length: number
  /** The prompt has begun the conversation. */
  readonly isFirst: boolean
  /** The conversation belongs into it. */
  readonly projectId: string
}

const KEY = 'vantrel_left_writes_v1'
const MOST = 20

const readWrite = recordReader<LeftWrite>({
  said: oneOf(['prompt', 'reply'], 'reply'),
  accountId: trimmed(),
  conversationId: trimmed(),
  turnId: trimmed(),
  cwd: text(),
  model: text(),
  ending: text(),
  length: number(),
  isFirst: flag(),
  projectId: trimmed(),
})

/** In the order in which they were said. */
export function readLeftWrites(): readonly LeftWrite[] {
  try {
    return listOf(JSON.parse(localStorage.getItem(KEY) ?? '[]'), readWrite)
  } catch {
    return []
  }
}

/** Call the result once the words are stored. */
export function noteWrite(write: LeftWrite): () => void {
  const others = () => readLeftWrites().filter(({ said, turnId }) => said !== write.said || turnId !== write.turnId)
  keep([...others(), write].slice(-MOST))
  return () => keep(others())
}

function keep(writes: readonly LeftWrite[]) {
  try {
    if (writes.length > 0) localStorage.setItem(KEY, JSON.stringify(writes))
    else localStorage.removeItem(KEY)
  } catch {
    // The page may not store anything.
  }
}
