import { list, maybeFlag, maybeText, oneOf, type Reader, recordReader, trimmed } from '../json/readers.ts'

/** A task of the Terminal-Bench catalogue, as the composer suggests it. */
export interface TBenchTaskSummary {
  slug: string
  suite: 'tb4' | 'tb2' | 'custom'
  suiteLabel: string
  category?: string
  difficulty?: string
  description?: string
  hasPrebuiltImage?: boolean
}

/** Reads the catalogue of Terminal-Bench tasks. */
export const decodeTBenchTaskOptions: Reader<readonly TBenchTaskSummary[]> = list((value) => {
  const task = readTask(value)
  return task.slug ? task : null
})

const readTask = recordReader<TBenchTaskSummary>({
  slug: trimmed(),
  suite: oneOf(['tb4', 'tb2', 'custom'], 'custom'),
  suiteLabel: trimmed(),
  category: maybeText,
  difficulty: maybeText,
  description: maybeText,
  hasPrebuiltImage: maybeFlag,
})
