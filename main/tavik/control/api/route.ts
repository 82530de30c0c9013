import type { ControlOperations } from '../operations.ts'
import type { ControlRequest } from './exchange.ts'

/** Answers one kind of request. Names that begin with a colon in its path stand for one segment. */
export interface Route {
  readonly method: 'GET' | 'POST' | 'PATCH' | 'DELETE'
  readonly path: string
  readonly answer: (operations: ControlOperations, request: ControlRequest, id: string) => Promise<object> | object
}

/** An answer that isn't what the client wanted. */
export class Refusal extends Error {
  readonly status: number
  readonly body: object

  constructor(status: number, error: string, body: object = { ok: false, error }) {
    super(error)
    this.status = status
    this.body = body
  }
}

/** The segment that the route leaves open, or "" when there is none. */
export function matchPath(pattern: string, path: string): string | undefined {
  const [expected, given] = [pattern.split('/'), path.split('/')]
  const fits = expected.every((part, index) => (part.startsWith(':') ? given[index] : part === given[index]))
  if (!fits || expected.length !== given.length) return undefined
  return decodeURIComponent(given[expected.findIndex((part) => part.startsWith(':'))] ?? '')
}
