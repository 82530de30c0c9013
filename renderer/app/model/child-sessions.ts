import type { AppMessage } from './transcript.ts'

/** The sessions of subagents that a transcript names, each once. The host looks for their work. */
export function collectChildSessionIds(messages: readonly AppMessage[]): readonly string[] {
  const ids = new Set<string>()
  for (const { activity, text } of messages) {
    for (const { subagentId, output } of activity) {
      const id = subagentId?.trim() ?? ''
      if (id.startsWith('ses_')) ids.add(id)
      addMentions(ids, output)
    }
    addMentions(ids, text)
  }
  return [...ids]
}

function addMentions(ids: Set<string>, text = '') {
  for (const [id] of text.matchAll(/\bses_[\w-]{8,}\b/g)) ids.add(id)
}
