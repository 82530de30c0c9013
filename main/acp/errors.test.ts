/*
 * Checks that an error response turns into the error class its code calls for, and back again with
 * the same code, message and data.
 */
import { expect, test } from 'vitest'
import { acpErrorFromJsonRpc, toJsonRpcErrorObject } from './errors.ts'

test.each([
  [-32000, 'AcpAuthRequiredError', 'ACP authentication required (session/new): No.'],
  [-32800, 'AcpCancelledError', 'ACP request cancelled (session/new): No.'],
  [-32601, 'AcpProtocolError', 'ACP protocol error -32601 (session/new): No.'],
])('an error response with the code %i is an %s, and goes back as it came', (code, tag, message) => {
  const response = { code, message: 'No.', data: { why: 1 } }
  const error = acpErrorFromJsonRpc(response, 'session/new')
  expect(error).toMatchObject({ _tag: tag, message })
  // The bare "No." comes back because the way out reads `errorMessage`, not `message` with its
  // title and method.
  expect(toJsonRpcErrorObject(error)).toEqual(response)
})
