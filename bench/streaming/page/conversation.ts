/*
 * Makes up conversations of any length from fixed texts, so that each run has the same content to
 * draw. Questions and answers alternate, and each answer carries the same four activities under
 * ids of its own. The answer's text is also exported by itself, for use as a streamed reply.
 */
import type { ActivityItem, ChatMessage } from '#shared/contracts/chat-session.ts'

const prompt = 'How do I keep the list in order when a row is renamed, and what becomes of the selection?'

/**
 * Holds a list, a link, a code block, a table and inline marks, so drawing it takes more than
 * plain paragraphs would.
 */
export const answer = `Sort it by the key that **doesn't** change:

1. give every row an \`id\`
2. sort by \`id\`, then by name
3. keep the [selection](https://example.com) by \`id\`

\`\`\`ts
export function sortRows(rows: readonly Row[]): readonly Row[] {
  return rows.toSorted((a, b) => a.id - b.id || a.name.localeCompare(b.name)) // by name last
}
\`\`\`

| Before | After |
|---|---|
| \`sort(byName)\` | \`sortRows(rows)\` |
| the selection jumps | it *stays* where it was |

The order then survives a new name. Rows that come in later stand at the end, since their \`id\` is higher than any that
was there before, and nobody has to tell the list about it.`

const diff = `diff --git a/src/rows.ts b/src/rows.ts
--- a/src/rows.ts
+++ b/src/rows.ts
@@ -1,4 +1,5 @@
 import type { Row } from './row.ts'
-export const sortRows = (rows) => rows.sort(byName)
+export function sortRows(rows) {
+  return rows.toSorted(byId)
+}
`

/**
 * The caller passes the index of the message, which no other message has, so the ids stay unique
 * throughout the conversation.
 */
const activityOf = (turn: number): readonly ActivityItem[] => [
  {
    id: `${turn}-thought`,
    kind: 'thought',
    text: '**Where the order is made**\n\nI look for the sort.',
    running: false,
  },
  { id: `${turn}-view`, kind: 'view', path: 'src/rows.ts', found: true, running: false },
  { id: `${turn}-edit`, kind: 'command', command: 'Edit src/rows.ts', output: diff, exit: 0, running: false },
  { id: `${turn}-test`, kind: 'command', command: 'npm test', output: 'All pass.\n', exit: 0, running: false },
]

/** A conversation as the main process gives it: questions, and long answers with work before them. */
export const longConversation = (messages: number): readonly ChatMessage[] =>
  Array.from({ length: messages }, (_, index) => {
    // A question and its answer share a turn: messages 2 and 3 both get 1.
    const message = {
      id: `message-${index}`,
      turn: index >> 1,
      thinking: '',
      tools: [],
      ending: null,
      streaming: false,
    }
    // Even indexes ask and odd ones answer, so an even length ends with an answer. The index at
    // the end of each text keeps any two messages from being equal.
    return index % 2 === 0
      ? { ...message, role: 'user', text: `${prompt} (${index})` }
      : {
          ...message,
          role: 'assistant',
          text: `${answer}\n\n(${index})`,
          activity: activityOf(index),
          durationMs: 65_000,
        }
  })
