import { Effect } from 'effect'
import type { EngineApi, EngineError } from '#platform/engine/index.ts'
import type { RecallEntry } from '#shared/ipc/events.ts'
import { cloudHistoryTitle, typedPrompt } from '../../harness/compaction/typed-prompt.ts'
import { answerText, isAnswer, readTranscript } from '../events/transcript.ts'

/**
 * Tells a session what it doesn't know yet of a conversation that also goes on elsewhere: at first all of it, later what was
 * said there between its own turns and since. What stands before the first exchange that it knows was left out before.
 */
export const tellRecall = Effect.fnUntraced(function* (
  engine: EngineApi,
  sessionID: string,
  recall: readonly RecallEntry[],
): Effect.fn.Return<void, EngineError> {
  const transcript = yield* readTranscript(engine, sessionID)
  const prompts = new Set(transcript.flatMap((message) => (message.type === 'user' && typedPrompt(message.text)) || []))
  const answers = transcript.filter(isAnswer).map(answerText)
  const told = transcript.flatMap((message) =>
    message.type === 'synthetic' && message.text.startsWith(cloudHistoryTitle) ? message.text : [],
  )
  // People say "Go on" more than once, so the answer counts, too.
  const isFromHere = ({ task, reply }: RecallEntry) =>
    prompts.has(typedPrompt(task)) && (!reply.trim() || answers.some((answer) => answer.includes(reply.trim())))
  const wasTold = (entry: RecallEntry) => {
    const text = wordsOf(entry) || picturesOf(entry)
    return told.some((words) => words.includes(text))
  }
  const isKnown = (entry: RecallEntry) => isFromHere(entry) || wasTold(entry)
  const news = recall.slice(Math.max(0, recall.findIndex(isKnown))).filter((entry) => !isKnown(entry))
  const text = news.flatMap((entry) => [wordsOf(entry), picturesOf(entry)].filter(Boolean)).join('\n\n')
  if (text) yield* engine.sessions.synthetic({ sessionID, text: `${cloudHistoryTitle}\n\n${text}`, resume: false })
})

const wordsOf = ({ task, reply }: RecallEntry) =>
  [task.trim() && `User: ${task.trim()}`, reply.trim() && `Assistant: ${reply.trim()}`].filter(Boolean).join('\n\n')

/** Apart from the words, by which an exchange is known again. */
const picturesOf = ({ pictures = [] }: RecallEntry) =>
  pictures.length > 0
    ? `(The user has shown pictures there: ${pictures.join(', ')}. You haven't seen them. Ask the user for them if you need them.)`
    : ''
