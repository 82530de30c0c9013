import { recallHeading } from '#shared/text/prompt-context.ts'

/**
 * The texts that mark a summary of an earlier conversation. Later summaries find the person's goal and rules again by
 * them, so every word counts.
 */
export const checkpointTag = 'conversation-checkpoint'

export const summaryHeadings = {
  goal: '## Active User Goal (Immutable)',
  request: 'Current user request:',
  earlierRequest: 'Before that:',
  constraints: '## User Security & Boundary Constraints (Verbatim)',
  context: '## Compacted Context',
  identifiers: '[Preserved Exact Identifiers & Paths]: ',
  edits: '[Completed Edits (DONE — do not redo)]: ',
  plan: '[Current Plan, by `todowrite`]: ',
  memTrace: '[MemTrace Live State-Consistency Report',
  workingSet: '# Restored Working Set (Post-Compaction)',
  knowledge: recallHeading,
} as const

/** Stands in what a forked subagent knows of its parent. */
export const forkMark = '<fork_child_lineage/>'

export const compactedOpening = '[Compacted earlier conversation context'

export const compactedHeader = (count: number): string => `${compactedOpening} — ${count} earlier messages summarized]`

export const wrapCheckpoint = (summary: string): string => `<${checkpointTag}>\n${summary}\n</${checkpointTag}>`

/** The engine's words, too. A model that reads only of the past would end its work there. */
export const goOnWith = (request: string): string =>
  `You were at work on this when the checkpoint was written. Go on with it:\n\n${request}`

/** Whether a message begins as a checkpoint does, whoever wrote it. */
export const isCheckpoint = (text: string): boolean => text.trimStart().startsWith(`<${checkpointTag}`)

/** What stands inside, also when a checkpoint was put into another one. */
export function stripCheckpointWrapper(text: string): string {
  let inner = text.trim()
  for (let pass = 0; pass < mostWrappers; pass++) {
    const next = inner.replace(opening, '').replace(closing, '').trim()
    if (next === inner) break
    inner = next
  }
  return inner
}

const mostWrappers = 6
const opening = new RegExp(`^<${checkpointTag}(\\s[^>]*)?>`)
const closing = new RegExp(`</${checkpointTag}>$`)

/** Whether a text is a summary of an earlier conversation, and so no words of the person. */
export function isCompactedContextText(text: string): boolean {
  const inner = stripCheckpointWrapper(text)
  return (
    inner.startsWith('[Compacted earlier') ||
    inner.includes(`\n${compactedOpening}`) ||
    inner.includes(`${summaryHeadings.goal}\n`) ||
    inner.includes(`${summaryHeadings.constraints}\n`)
  )
}
