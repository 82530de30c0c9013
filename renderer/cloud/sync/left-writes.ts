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
  /** How the turn of a reply has ended. Empty while it runs: if the program ends meanwhile, nobody else says so. */
  readonly ending: string
  /** Of the prompt, unless the turn has ended: the host may not have got it, and then its last one is another. */
  readonly length: number
  /** The prompt has begun the conversation. */
  readonly isFirst: boolean
  /** The conversation belongs into it. */
  readonly projectId: string
  /** The page that has it in hand. */
  readonly page: string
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
  page: trimmed(),
})

/** This page, with a lock of its name that it holds until it is left or its person signs out. */
let own: { readonly page: string; readonly letGo: () => void } | undefined

function hold() {
  const page = `vantrel/page:${crypto.randomUUID()}`
  const { promise, resolve: letGo } = Promise.withResolvers<void>()
  void navigator.locks.request(page, () => promise)
  return { page, letGo }
}

/** Whether a page still sees to it itself. */
export async function isInHand({ page }: LeftWrite): Promise<boolean> {
  const { held = [] } = await navigator.locks.query()
  return page === own?.page || held.some(({ name }) => name === page)
}

/** Somebody signs out. When they are back, they find what was cut off as after a new start. */
export function leaveWrites(): void {
  own?.letGo()
  own = undefined
}

/** In the order in which they were said. */
export function readLeftWrites(): readonly LeftWrite[] {
  try {
    return listOf(JSON.parse(localStorage.getItem(KEY) ?? '[]'), readWrite)
  } catch {
    return []
  }
}

/** Call the result once the words are stored. */
export function noteWrite(said: Omit<LeftWrite, 'page'>): () => void {
  own ??= hold()
  const write = { ...said, page: own.page }
  // Prompts that were said before an answer came get one together, below the last of them.
  const isAnsweredWith = (left: LeftWrite) =>
    isOpen(write) && isOpen(left) && left.conversationId === write.conversationId
  const others = readLeftWrites().filter((left) => !isSame(left, write) && !isAnsweredWith(left))
  keep([...others, write].slice(-MOST))
  return () => forgetWrite(write)
}

/** Another turn may have begun in its conversation. */
export const forgetWrite = (write: LeftWrite): void => keep(readLeftWrites().filter((left) => !isSame(left, write)))

const isOpen = ({ ending, said }: LeftWrite) => said === 'reply' && !ending
const isSame = (a: LeftWrite, b: LeftWrite) => a.said === b.said && a.turnId === b.turnId

function keep(writes: readonly LeftWrite[]) {
  try {
    if (writes.length > 0) localStorage.setItem(KEY, JSON.stringify(writes))
    else localStorage.removeItem(KEY)
  } catch {
    // The page may not store anything.
  }
}
