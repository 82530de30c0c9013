import { Data } from 'effect'

/** What an error response says. */
export interface JsonRpcError {
  readonly code: number
  readonly message: string
  readonly data?: unknown
}

interface ProcessEnd {
  readonly detail: string
  readonly exitCode?: number
  readonly signal?: string
  /** The end of what the program has said in its error output. */
  readonly stderr?: string
  readonly cause?: unknown
}

/** The agent's program can't be started or talked to, or has ended. */
export class AcpTransportError extends Data.TaggedError('AcpTransportError')<
  ProcessEnd & { readonly operation: 'spawn' | 'read' | 'send' | 'encode' | 'process' | 'exit' | 'request' | 'notify' }
> {
  override get message() {
    return `[acp:stdio] ${this.operation}: ${describeEnd(this)}`
  }
}

/** The agent's program has ended before it was ready. */
export class AcpAgentExitedBeforeInitError extends Data.TaggedError('AcpAgentExitedBeforeInitError')<ProcessEnd> {
  override get message() {
    return `[acp:init] ${describeEnd(this)}`
  }
}

/** One side refuses what the other has asked for. */
export class AcpProtocolError extends Data.TaggedError('AcpProtocolError')<{
  readonly code: number
  readonly errorMessage: string
  readonly data?: unknown
  /** What was asked. */
  readonly method?: string
}> {
  override get message() {
    const title = titles[this.code] ?? `ACP protocol error ${this.code}`
    return `${title}${this.method ? ` (${this.method})` : ''}: ${this.errorMessage}`
  }
}

/** The agent hasn't answered in time. */
export class AcpTimeoutError extends Data.TaggedError('AcpTimeoutError')<{
  readonly method: string
  readonly timeoutMs: number
}> {
  override get message() {
    return `ACP operation for '${this.method}' timed out after ${this.timeoutMs}ms`
  }
}

export const errorCodes = {
  invalidRequest: -32600,
  methodNotFound: -32601,
  internalError: -32603,
  authRequired: -32000,
  resourceNotFound: -32002,
  cancelled: -32800,
} as const

const titles: Readonly<Record<number, string>> = {
  [errorCodes.authRequired]: 'ACP authentication required',
  [errorCodes.cancelled]: 'ACP request cancelled',
}

function describeEnd({ detail, exitCode, signal, stderr }: ProcessEnd): string {
  const end = signal ? ` (signal ${signal})` : exitCode === undefined ? '' : ` (exit ${exitCode})`
  const said = stderr?.trim()
  return detail + end + (said ? `\n${said}` : '')
}
