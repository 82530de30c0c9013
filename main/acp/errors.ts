import { Data } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'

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

/** What one side can say to a request that it refuses, and how it says so if it has nothing better to tell. */
export const errorCodes = {
  parseError: { code: -32700, text: 'Parse error' },
  invalidRequest: { code: -32600, text: 'Invalid request' },
  methodNotFound: { code: -32601, text: 'Method not found' },
  invalidParams: { code: -32602, text: 'Invalid params' },
  internalError: { code: -32603, text: 'Internal error' },
  authRequired: { code: -32000, text: 'Authentication required' },
  resourceNotFound: { code: -32002, text: 'Resource not found' },
  /** With `{ requested, supported }` as its data. */
  unsupportedProtocolVersion: { code: -32022, text: 'Unsupported protocol version' },
  cancelled: { code: -32800, text: 'Request cancelled' },
  resourceLimitExceeded: { code: -33000, text: 'Binding resource limit exceeded' },
  serverUnavailable: { code: -33001, text: 'Server registration unavailable' },
  backendFailed: { code: -33002, text: 'Backend or transport failed without a valid MCP outcome' },
} as const

export function protocolError(
  name: keyof typeof errorCodes,
  { data, message, method }: { readonly data?: unknown; readonly message?: string; readonly method?: string } = {},
): AcpProtocolError {
  const { code, text } = errorCodes[name]
  return new AcpProtocolError({ code, errorMessage: message ?? text, data, method })
}

/** What the other side hears of a failure. */
export function toJsonRpcErrorObject(error: unknown): JsonRpcError {
  if (!(error instanceof AcpProtocolError)) return { code: errorCodes.internalError.code, message: messageOf(error) }
  const { code, data, errorMessage: message } = error
  return { code, message, ...(data !== undefined && { data }) }
}

const titles: Readonly<Record<number, string>> = {
  [errorCodes.authRequired.code]: 'ACP authentication required',
  [errorCodes.cancelled.code]: 'ACP request cancelled',
}

function describeEnd({ detail, exitCode, signal, stderr }: ProcessEnd): string {
  const end = signal ? ` (signal ${signal})` : exitCode === undefined ? '' : ` (exit ${exitCode})`
  const said = stderr?.trim()
  return detail + end + (said ? `\n${said}` : '')
}
