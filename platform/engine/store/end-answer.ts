import type { StoredAnswer } from '../parts.ts'
import type { EngineStore } from './store.ts'

/**
 * Ends an answer that gets no further, in the record and on disk: calls without a result fail with `reason`, and an
 * answer that wasn't complete gets the given finish.
 */
export function endAnswer(
  { transcript, write }: Pick<EngineStore, 'transcript' | 'write'>,
  answer: StoredAnswer,
  { reason, ...end }: Required<Pick<StoredAnswer, 'finish'>> & Pick<StoredAnswer, 'error'> & { reason: string },
): void {
  const completed = Date.now()
  write(() => {
    for (const [index, part] of answer.content.entries()) {
      if (part.type !== 'tool' || part.state.status === 'completed' || part.state.status === 'error') continue
      const input = part.state.status === 'running' ? part.state.input : {}
      part.state = { status: 'error', input, error: { message: reason } }
      part.time.completed = completed
      transcript.savePart(answer, index)
    }
    if (answer.finish) return
    Object.assign(answer, end, { time: { ...answer.time, completed } })
    transcript.saveAnswer(answer)
  })
}
