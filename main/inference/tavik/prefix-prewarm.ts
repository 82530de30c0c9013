/*
 * Sends the beginning of a conversation to the server ahead of time. It is only a help, so an
 * empty prefix, a refusal and a failure all come back as false instead of an error.
 */
import type { JsonRecord } from '#shared/json/fields.ts'
import { resolveQwen4EndpointUrls } from '../../exec/routing/endpoint-urls.ts'
import type { Destination } from './destination.ts'

const timeLimitMs = 1500

/**
 * Lets the server read how a conversation begins and keep it for others that begin the same way. False when it hasn't,
 * for whatever reason.
 */
export async function postPrefixPrewarm(
  { baseUrl, policy, route }: Destination,
  prefix: { readonly messages: readonly JsonRecord[]; readonly tools: unknown; readonly reasoningEffort: string },
): Promise<boolean> {
  const { messages, tools, reasoningEffort } = prefix
  if (messages.length === 0) return false
  try {
    const url = resolveQwen4EndpointUrls(baseUrl, policy).prefixPrewarmUrl
    const hasTools = Array.isArray(tools) && tools.length > 0
    const body = JSON.stringify({
      model: 'qwen4-35b-a3b',
      reasoning_effort: reasoningEffort,
      messages,
      ...(hasTools && { tools }),
    })
    // The signature is made over the very string that is sent. Serializing the body a second time
    // after this could make the two differ.
    const signed = await route?.signRequest?.('POST', '/v1/prefix-prewarm', body)
    const response = await (route?.fetchImpl ?? fetch)(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...signed?.headers },
      body,
      signal: AbortSignal.timeout(timeLimitMs),
    })
    // Only the status counts. Cancelling the unread body lets go of the connection.
    await response.body?.cancel()
    return response.ok
  } catch {
    // The time limit of 1500 ms ends up here too, as does a failed signature.
    return false
  }
}
