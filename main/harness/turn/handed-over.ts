import type { EngineSessionMessage, ModelMessage, ModelPart } from '#platform/engine/index.ts'
import { transcriptToMessages } from '#platform/engine/model/transcript-to-messages.ts'
import { withoutRecall } from '#shared/text/prompt-context.ts'
import { longestPrompt } from '../compaction/summary-transcript.ts'
import { typedPrompt } from '../compaction/typed-prompt.ts'
import { messageLength, messageText } from '../core/messages.ts'
import { charactersIn } from '../core/tokens.ts'
import { cutText, truncateMiddle } from '../core/truncate-middle.ts'

/** A prompt of which a summary would drop something that nobody hands over twice. */
export interface HandedOver {
  readonly id: string
  readonly typed: string
  /** With documents. */
  readonly text: string
  /** Pictures and the like. */
  readonly files: readonly AttachedFile[]
  /** Says what is to be done, such as "Grade these essays by my rubric". Others bring what it is done with. */
  readonly isTask: boolean
}
type AttachedFile = Extract<ModelPart, { type: 'file' }>

/** A shorter prompt, such as "Go on." or "This is Ayşe's", belongs to the task before it. */
const shortPrompt = 80

/** Documents, files and long texts, and the newest task, of which a summary may have no more than the beginning. */
export function findHandedOver(transcript: readonly EngineSessionMessage[]): readonly HandedOver[] {
  const found: HandedOver[] = []
  for (const message of transcript) {
    if (message.type !== 'user') continue
    const files = transcriptToMessages([message], '').flatMap(({ content }) =>
      typeof content === 'string' ? [] : content.filter((part) => part.type === 'file'),
    )
    const [typed, text] = [typedPrompt(message.text), withoutRecall(message.text).trim()]
    const isLong = typed.length > shortPrompt
    if (isLong || files.length > 0 || text !== typed) {
      found.push({ id: message.id, typed, text, files, isTask: isLong || found.length === 0 })
    }
  }
  const isDropped = ({ files, text, typed }: HandedOver) =>
    files.length > 0 || text !== typed || typed.length > longestPrompt
  return found.filter((one) => one === found.at(-1) || isDropped(one))
}

/** In bytes for each token that the window holds, which are about four: an eighth for texts, a quarter for files. */
const [shareOfTexts, shareOfFiles] = [0.5, 1]
/** In bytes. With less room, no text is shortened to fit. */
const smallestText = 400

export interface Carried {
  /** In their order, as far as there is room. */
  readonly prompts: readonly HandedOver[]
  /** Some text was shortened or left out. */
  readonly isCut: boolean
  readonly lostFiles: number
}

/**
 * What goes on beside a checkpoint: of the prompts that it replaces first the newest, then the tasks, then the others. Those
 * that stand behind it take their part of the room.
 */
export function carryOn(
  handedOver: readonly HandedOver[],
  checkpoint: string,
  standing: readonly ModelMessage[],
  contextTokens: number,
): Carried {
  const ids = new Set(standing.map(({ id }) => id))
  const kept = handedOver.filter(({ id }) => ids.has(id))
  const replaced = handedOver.filter(({ id }) => !ids.has(id))
  const told = [checkpoint, ...standing.map(messageText)]
  let roomForTexts = contextTokens * shareOfTexts - sum(kept, ({ text }) => Buffer.byteLength(text))
  let roomForFiles = contextTokens * shareOfFiles - sum(kept.flatMap(filesOf), sizeOfFile)
  let isCut = false

  const carried = new Map<string, HandedOver>()
  const weightOf = (one: HandedOver) => (one === handedOver.at(-1) ? 2 : one.isTask ? 1 : 0)
  for (const one of replaced.toReversed().toSorted((a, b) => weightOf(b) - weightOf(a))) {
    const isTold = told.some((text) => text.includes(one.text))
    const text = isTold ? '' : shorten(one.text, roomForTexts, weightOf(one) > 0)
    const files = one.files.filter((file) => {
      roomForFiles -= sizeOfFile(file)
      return roomForFiles >= 0
    })
    isCut ||= !isTold && text !== one.text
    roomForTexts -= Buffer.byteLength(text)
    // A picture without a word would say little.
    if (text || files.length > 0) carried.set(one.id, { ...one, text: text || cutText(one.typed, shortPrompt), files })
  }
  const prompts = replaced.flatMap(({ id }) => carried.get(id) ?? [])
  return { prompts, isCut, lostFiles: replaced.flatMap(filesOf).length - prompts.flatMap(filesOf).length }
}

function shorten(text: string, room: number, mayBeCut: boolean): string {
  if (Buffer.byteLength(text) <= room) return text
  return mayBeCut && room >= smallestText ? truncateMiddle(text, charactersIn(text, room)) : ''
}

const filesOf = ({ files }: HandedOver) => files
const sizeOfFile = (file: AttachedFile) => messageLength({ role: 'user', content: [file] })
const sum = <Item>(items: readonly Item[], sizeOf: (item: Item) => number) =>
  items.reduce((total, item) => total + sizeOf(item), 0)
