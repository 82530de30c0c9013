import { Data, Predicate } from 'effect'
import type { FailedRequest } from '../parts.ts'

const longestMessage = 500

/** Why there is no answer. */
export class ModelFailure extends Data.TaggedError('FailedRequest')<Omit<FailedRequest, '_tag'>> {}

/** The provider answered with an error status. */
export async function statusFailure(response: Response): Promise<ModelFailure> {
  const { status } = response
  const body = await response.text().catch(() => '')
  const { message, type } = errorRecord(body)
  return new ModelFailure({
    message: message || `HTTP ${status}`,
    status,
    type,
    response: { status, body },
    retryAfterMs: retryAfterMs(response.headers.get('retry-after')),
  })
}

/** The provider reported an error in the middle of an answer, when the status had already said that all is well. */
export function reportedFailure(error: unknown): ModelFailure {
  const { type, code } = Predicate.isObject(error) ? error : {}
  const status = typeof code === 'number' && code >= 400 && code < 600 ? code : undefined
  return new ModelFailure({
    message: wordsOf(error) || 'The provider reported an error without a word.',
    status,
    type: text(type) || text(code),
    // A gateway says there why somebody else has refused.
    response: status === undefined ? undefined : { status, body: JSON.stringify(error) },
  })
}

/** No answer arrived, or it broke off. An abort isn't the network's fault; who aborted reads the message again. */
export function connectionFailure(error: unknown, signal: AbortSignal): ModelFailure {
  return new ModelFailure({ message: describe(error), network: signal.aborted ? undefined : true })
}

export const incompleteStream = () =>
  new ModelFailure({
    message: 'Model stream ended without finish_reason.',
    type: 'incomplete-stream',
    network: true,
  })

/** The provider ended the answer for a reason of its own. */
export const brokenOff = (reason: string) =>
  new ModelFailure({ message: `The provider broke the answer off: ${reason}.`, type: reason, network: true })

/** The provider said something, but not in a way that anybody here understands. */
export const unreadable = (answer: unknown) => {
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer)
  return new ModelFailure({ message: `The model's answer can't be read: ${text.slice(0, 200).toWellFormed()}` })
}

function errorRecord(body: string): { message: string; type?: string } {
  try {
    // Some wrap it in a list.
    const [answer] = [JSON.parse(body)].flat()
    const error = answer?.error ?? answer
    return { message: wordsOf(error), type: text(error?.type) }
  } catch {
    return { message: body.slice(0, longestMessage) }
  }
}

/** The message of an error, or all of it when nobody knows where the message stands. */
function wordsOf(error: unknown): string {
  const message = Predicate.isObject(error) ? error.message : error
  if (typeof message === 'string') return message
  const all = JSON.stringify(error ?? {})
  return /\w/.test(all) ? all.slice(0, longestMessage) : ''
}

/** `fetch` says only "fetch failed" and keeps the reason as its cause. Why a proxy refuses lies one deeper. */
function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  if (error.name === 'AbortError') return String(error)
  const { cause } = error
  if (!(cause instanceof Error)) return error.message
  const [, refusal] = /^Proxy response \((\d+)\)/.exec(cause.cause instanceof Error ? cause.cause.message : '') ?? []
  if (refusal) return `The proxy has refused the connection (HTTP ${refusal}).`
  const reason = cause.message || (cause as NodeJS.ErrnoException).code
  return reason ? `${error.message}: ${reason}` : error.message
}

/** The header holds seconds or a date. */
function retryAfterMs(header: string | null): number | undefined {
  if (!header) return undefined
  const ms = Number.isNaN(Number(header)) ? Date.parse(header) - Date.now() : Number(header) * 1000
  return Number.isNaN(ms) ? undefined : Math.max(0, ms)
}

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
