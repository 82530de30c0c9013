import type { ModelMessage, ModelPart, ModelResult } from '#platform/engine/index.ts'

export interface PruningOptions {
  /** The newest messages of tools stay whole. */
  readonly keepRecentToolMessages?: number
  readonly minPruneChars?: number
}

const mark = '[toolResultPruner:'
const longestPreview = 120

/** Puts a line in the place of long results that are no longer new. Needs no model, and gives the same each time. */
export function toolResultPruner(
  messages: readonly ModelMessage[],
  { keepRecentToolMessages = 3, minPruneChars = 400 }: PruningOptions = {},
): { readonly messages: ModelMessage[]; readonly prunedPartsCount: number } {
  const shortest = Math.max(160, minPruneChars)
  const tools = messages.flatMap(({ role }, index) => (role === 'tool' ? [index] : []))
  const old = new Set(tools.slice(0, -Math.max(1, keepRecentToolMessages)))
  let prunedPartsCount = 0

  const prune = (part: ModelPart, index: number): ModelPart => {
    if (part.type !== 'tool-result') return part
    const text = textOfResult(part.result)
    if (text.length < shortest || text.startsWith(mark)) return part
    prunedPartsCount++
    const preview = text.split(/\r?\n/, 1)[0]!.slice(0, longestPreview)
    const value = `${mark} ${text.length} chars pruned @ msg ${index} · preview: "${preview}"]`
    return { ...part, result: typeof part.result === 'string' ? value : { type: 'text', value } }
  }

  const pruned = messages.map((message, index) =>
    message.role === 'tool' && old.has(index)
      ? { ...message, content: message.content.map((part) => prune(part, index)) }
      : message,
  )
  return { messages: pruned, prunedPartsCount }
}

/** "" for errors, files and data, which stay. */
const textOfResult = (result: ModelResult) =>
  typeof result === 'string' ? result : result.type === 'text' ? result.value : ''
