import { messageOf } from '#shared/text/message-of.ts'
import { AcpProtocolError, errorCodes } from '../../../acp/errors.ts'
import { isAuthRequiredError } from '../cli/sign-in-errors.ts'

/** Whether the agent doesn't know its session any more. Some say so without the protocol's own code for it. */
export function isTransientSessionNotFound(error: unknown): boolean {
  if (error instanceof AcpProtocolError && error.code === errorCodes.resourceNotFound.code) return true
  const text = messageOf(error)
  const isRefusal = isAuthRequiredError(error) || /authentication|unauthorized|api[\s_-]*key/i.test(text)
  return !isRefusal && complaints.some((complaint) => complaint.test(text))
}

const complaints = [
  /\bHTTP\s*404\b/i,
  /\bstatus\s*[:=]?\s*404\b/i,
  /\b404\s+not\s+found\b/i,
  /\b(?:session|conversation|resource)\s+not\s+found\b/i,
  /\bfailed\s+to\s+(?:read|find|load|resume)\s+session\b/i,
]
