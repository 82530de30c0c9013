import { numberOf, parseRecord, textOf } from '#shared/json/fields.ts'

/** What a host has given this computer, so that both know each other's requests. */
export interface InferGrant {
  readonly hostId: string
  /** The host's origin. */
  readonly baseUrl: string
  readonly grantId: string
  readonly epoch: number
  readonly expiresAtMs: number
  /** Signs the requests, and is never shown. */
  readonly grantSecretHex: string
  readonly devicePubkey: string
}

/** Who asks for a grant: the id of this computer, and a name for people. */
export interface Device {
  readonly device: string
  readonly label: string
}

interface GrantRequest {
  readonly send: typeof fetch
  readonly signal: AbortSignal
  readonly headers?: Readonly<Record<string, string>>
  /** What has happened when the host says no. */
  readonly refusal: string
}

const lifeMs = 7 * 24 * 60 * 60 * 1000

export async function requestGrant(
  baseUrl: string,
  device: Device,
  { headers, refusal, send, signal }: GrantRequest,
): Promise<InferGrant> {
  const response = await send(`${baseUrl}/v1/infer/grant`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(device),
    signal,
  })
  const reply = await response.text()
  if (!response.ok) throw new Error(`${refusal} (HTTP ${response.status}): ${reply.slice(0, 160)}`)
  const told = parseRecord(reply)
  const [hostId, grantId, grantSecretHex] = [told?.hostId, told?.grantId, told?.grantSecretHex].map(textOf)
  const epoch = numberOf(told?.epoch)
  if (told?.ok !== true || !hostId || !grantId || !grantSecretHex || epoch === undefined) {
    throw new Error(`Malformed /v1/infer/grant reply from ${baseUrl}`)
  }
  const expiresAtMs = numberOf(told.expiresAtMs) ?? Date.now() + lifeMs
  return { hostId, baseUrl, grantId, epoch, expiresAtMs, grantSecretHex, devicePubkey: device.device }
}
