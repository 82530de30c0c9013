import type { ContextChip } from '#shared/contracts/composer-payload.ts'
import type { HistoryPosition, PromptHistoryEntry } from '../model.ts'

export interface HistoryStep {
  readonly prompt: string
  readonly chips: readonly ContextChip[]
  /** Null behind the newest entry: the walk is over. */
  readonly position: HistoryPosition | null
}

/** Walks through the prompts that were sent, as in a shell; null where there is no way on. */
export function stepPromptHistory(
  direction: 'backward' | 'forward',
  entries: readonly PromptHistoryEntry[],
  position: HistoryPosition | null,
  prompt: string,
): HistoryStep | null {
  const here = findPlace(entries, position, prompt)
  // A draft is never overwritten.
  if (here < 0 && (direction === 'forward' || prompt.trim() !== '')) return null
  if (direction === 'forward' && here === entries.length - 1) return { prompt: '', chips: [], position: null }
  const target = entries[direction === 'forward' ? here + 1 : (here < 0 ? entries.length : here) - 1]
  return target
    ? { prompt: target.prompt, chips: target.chips, position: { entryId: target.id, recalled: target.prompt } }
    : null
}

/** −1 when the prompt isn't a recalled one, also when it was edited since. */
function findPlace(entries: readonly PromptHistoryEntry[], position: HistoryPosition | null, prompt: string): number {
  if (!position || prompt !== position.recalled) return -1
  const place = entries.findIndex(({ id }) => id === position.entryId)
  return place >= 0 ? place : entries.findLastIndex((entry) => entry.prompt === position.recalled)
}
