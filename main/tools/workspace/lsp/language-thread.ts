import { type MessagePort, parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '#shared/text/message-of.ts'
import { LanguageService } from './code-answers.ts'
import type { CodeAnswers, CodeQuestion, CodeWishes } from './language-results.ts'
import { runningCheckers } from './vesk-checks.ts'

/** What the manager asks of this thread. */
export interface Asked<Question extends CodeQuestion = CodeQuestion> {
  readonly question: Question
  readonly cwd: string
  readonly wish: CodeWishes[Question]
  /** Not 0 when nobody waits any more. */
  readonly cancelled: Int32Array
  readonly reply: MessagePort
}

export type Answered<Question extends CodeQuestion> =
  { readonly value: CodeAnswers[Question] } | { readonly failure: string }

/** Shared with the manager, which can look at any time: how many projects are open, and how many checkers run. */
const counts: Int32Array = workerData

const service = new LanguageService(() => Atomics.store(counts, 1, runningCheckers.size))

parentPort?.on('message', async (asked: Asked | 'end') => {
  if (asked === 'end') {
    for (const checker of runningCheckers) checker.kill('SIGKILL')
    process.exit()
  }
  const { cancelled, cwd, question, reply, wish } = asked
  if (Atomics.load(cancelled, 0) === 0) {
    const answer = await service.answer(question, cwd, wish, cancelled).then(
      (value) => ({ value }),
      (error) => ({ failure: messageOf(error) }),
    )
    Atomics.store(counts, 0, service.projectCount)
    reply.postMessage(answer satisfies Answered<CodeQuestion>)
  }
  reply.close()
})
