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
  readonly code = 'agent_exited_before_init'
  override get message() {
    return `[acp:init] ${describeEnd(this)}`
  }
}

interface Refusal {
  readonly errorMessage: string
  readonly data?: unknown
  /** What was asked. */
  readonly method?: string
}

/** One side refuses what the other has asked for. */
export class AcpProtocolError extends Data.TaggedError('AcpProtocolError')<Refusal & { readonly code: number }> {
  override get message() {
    return describeRefusal(`ACP protocol error ${this.code}`, this)
  }
}

/** The person has to sign in first. */
export class AcpAuthRequiredError extends Data.TaggedError('AcpAuthRequiredError')<Refusal> {
  readonly code = errorCodes.authRequired.code
  override get message() {
    return describeRefusal('ACP authentication required', this)
  }
}

/** Whoever has asked has taken it back. */
export class AcpCancelledError extends Data.TaggedError('AcpCancelledError')<Refusal> {
  readonly code = errorCodes.cancelled.code
  override get message() {
    return describeRefusal('ACP request cancelled', this)
  }
}

type AcpRefusal = AcpProtocolError | AcpAuthRequiredError | AcpCancelledError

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
  { message, ...more }: { readonly data?: unknown; readonly message?: string; readonly method?: string } = {},
): AcpRefusal {
  const { code, text } = errorCodes[name]
  return acpErrorFromJsonRpc({ code, message: message ?? text, data: more.data }, more.method)
}

/** What an error response means. `method` is what was asked. */
export function acpErrorFromJsonRpc({ code, data, message: errorMessage }: JsonRpcError, method?: string): AcpRefusal {
  const refusal = { errorMessage, data, method }
  if (code === errorCodes.authRequired.code) return new AcpAuthRequiredError(refusal)
  if (code === errorCodes.cancelled.code) return new AcpCancelledError(refusal)
  return new AcpProtocolError({ code, ...refusal })
}

/** What the other side hears of a failure. */
export function toJsonRpcErrorObject(error: unknown): JsonRpcError {
  if (!isRefusal(error)) return { code: errorCodes.internalError.code, message: messageOf(error) }
  const { code, data, errorMessage: message } = error
  return { code, message, ...(data !== undefined && { data }) }
}

const isRefusal = (error: unknown): error is AcpRefusal =>
  [AcpProtocolError, AcpAuthRequiredError, AcpCancelledError].some((kind) => error instanceof kind)

const describeRefusal = (title: string, { errorMessage, method }: Refusal): string =>
  `${title}${method ? ` (${method})` : ''}: ${errorMessage}`

function describeEnd({ detail, exitCode, signal, stderr }: ProcessEnd): string {
  const end = signal ? ` (signal ${signal})` : exitCode === undefined ? '' : ` (exit ${exitCode})`
  const said = stderr?.trim()
  return detail + end + (said ? `\n${said}` : '')
}
