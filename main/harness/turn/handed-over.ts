import { type EngineSessionMessage, lastRefusal, type ModelMessage, type ModelPart } from '#platform/engine/index.ts'
import { transcriptToMessages } from '#platform/engine/model/transcript-to-messages.ts'
import { withoutRecall } from '#shared/text/prompt-context.ts'
import { longestPrompt } from '../compaction/summary-transcript.ts'
import { typedPrompt } from '../compaction/typed-prompt.ts'
import { messageLength, messageText } from '../core/messages.ts'
import { charactersIn } from '../core/tokens.ts'
import { cutText, truncateMiddle } from '../core/truncate-middle.ts'
import { withoutPreamble } from './fork-context.ts'

/** A prompt of which a summary may drop something that nobody hands over twice. */
export interface HandedOver {
  readonly id: string
  /** With documents. */
  readonly text: string
  /** Pictures and the like. */
  readonly files: readonly AttachedFile[]
  /** Brings documents, or more words than a summary keeps. */
  readonly isLong: boolean
}
type AttachedFile = Extract<ModelPart, { type: 'file' }>

/** A shorter prompt, such as "Go on.", belongs to the task before it. */
const shortPrompt = 80

/**
 * Documents, files and long texts, and the newest task, of which a summary may have no more than the beginning. Files from
 * before the refusal would be refused again, and with them each request.
 */
export function findHandedOver(
  transcript: readonly EngineSessionMessage[],
  refusal = lastRefusal(transcript),
): readonly HandedOver[] {
  const prompts = transcript.flatMap((message, index) => {
    if (message.type !== 'user') return []
    const prompt = readPrompt(message)
    return index < refusal ? { ...prompt, files: [] } : prompt
  })
  const isDropped = ({ files, isLong }: HandedOver) => isLong || files.length > 0
  const newest = prompts.findLast((one) => isDropped(one) || one.text.length > shortPrompt)
  return prompts.filter((one) => isDropped(one) || one === newest)
}

function readPrompt(message: Extract<EngineSessionMessage, { type: 'user' }>): HandedOver {
  const files = transcriptToMessages([message], '').flatMap(({ content }) =>
    typeof content === 'string' ? [] : content.filter((part) => part.type === 'file'),
  )
  const [typed, whole] = [typedPrompt(message.text), withoutRecall(message.text).trim()]
  // Above its task, a subagent reads where it works. No summary tells that.
  const task = withoutPreamble(whole)
  const text = task === whole ? whole.slice(Math.max(0, whole.indexOf(typed))) : task
  return { id: message.id, text, files, isLong: text !== typed || typed.length > longestPrompt }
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
 * What goes on beside a checkpoint. Of long texts the newest takes its room first, then the first one, which often is the
 * specification or the rubric for all that follows. Others go on if there is room for the whole of them. Those that stand
 * behind the checkpoint have taken their part already.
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
  const main = [...endsOf(handedOver.filter(({ isLong }) => isLong)), handedOver.at(-1)]
  const isMain = (one: HandedOver) => main.includes(one)
  // Pictures between them mostly show what is mended by now.
  const pictured = endsOf(handedOver.filter(({ files }) => files.length > 0))
  const newestFirst = replaced.toReversed()
  for (const one of [...newestFirst.filter(isMain), ...newestFirst.filter((other) => !isMain(other))]) {
    const isTold = told.some((text) => text.includes(one.text))
    const text = isTold ? '' : shorten(one.text, roomForTexts, isMain(one))
    const files = (pictured.includes(one) ? one.files : []).filter((file) => {
      roomForFiles -= sizeOfFile(file)
      return roomForFiles >= 0
    })
    isCut ||= !isTold && text !== one.text
    roomForTexts -= Buffer.byteLength(text)
    // A picture without a word would say little.
    if (text || files.length > 0) carried.set(one.id, { ...one, text: text || cutText(one.text, shortPrompt), files })
  }
  const prompts = replaced.flatMap(({ id }) => carried.get(id) ?? [])
  return { prompts, isCut, lostFiles: replaced.flatMap(filesOf).length - prompts.flatMap(filesOf).length }
}

function shorten(text: string, room: number, mayBeCut: boolean): string {
  if (Buffer.byteLength(text) <= room) return text
  return mayBeCut && room >= smallestText ? truncateMiddle(text, charactersIn(text, room)) : ''
}

const endsOf = (prompts: readonly HandedOver[]) => [prompts[0], prompts.at(-1)]
const filesOf = ({ files }: HandedOver) => files
const sizeOfFile = (file: AttachedFile) => messageLength({ role: 'user', content: [file] })
const sum = <Item>(items: readonly Item[], sizeOf: (item: Item) => number) =>
  items.reduce((total, item) => total + sizeOf(item), 0)
