import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'

/**
 * The live voice service: makes tokens for those who have the key, and holds one conversation with each. With
 * `tokenPrefix` it's a gateway, which speaks in another way.
 *
 *     const service = await startLiveVoicePeer({ apiKey: 'key', answer: () => [say('Hello.'), tone()] })
 *     vi.stubEnv('VANTREL_VOICE_ORIGIN', service.url)
 */
export interface LiveVoiceOptions {
  readonly apiKey: string
  /** Of a gateway's tokens. */
  readonly tokenPrefix?: string
  /** What it says to a message of the client, the setup included. */
  readonly answer?: (message: ClientMessage) => readonly object[]
}

/** One of the first four has a value, or `type` when a gateway is spoken with. */
export type ClientMessage = Readonly<Record<string, unknown>> & {
  readonly setup?: { readonly model: string; readonly tools: readonly object[]; readonly sessionResumption?: object }
  readonly realtimeInput?: {
    readonly text?: string
    readonly audio?: { readonly data: string; readonly mimeType: string }
  }
  readonly toolResponse?: { readonly functionResponses: readonly { readonly id: string; readonly response: object }[] }
  readonly clientContent?: { readonly turns: readonly { readonly parts: readonly { readonly text: string }[] }[] }
  readonly type?: string
  readonly item?: { readonly type: string; readonly text?: string; readonly callId?: string; readonly output?: string }
}

export async function startLiveVoicePeer({ answer = () => [], apiKey, tokenPrefix }: LiveVoiceOptions) {
  const tokens = new Set<string>()
  const received: ClientMessage[] = []
  const faults: string[] = []
  let made = 0
  let current: WebSocket | undefined

  const server = createServer(async (request, response) => {
    const refuse = (status: number, message: string) =>
      response
        .writeHead(status, { 'content-type': 'application/json' })
        .end(JSON.stringify({ error: { code: status, message } }))
    if (request.method !== 'POST' || request.url !== '/v1beta/auth_tokens')
      return refuse(404, 'There is no such method.')
    if (request.headers['x-goog-api-key'] !== apiKey) return refuse(403, 'API key not valid.')
    const wanted = JSON.parse(Buffer.concat(await Array.fromAsync(request)).toString())
    const isShort = Date.parse(wanted.newSessionExpireTime) < Date.parse(wanted.expireTime)
    if (wanted.uses !== 1 || !isShort) return refuse(400, 'A token is for one conversation.')
    const name = `${tokenPrefix ?? 'auth_tokens/'}${++made}`
    tokens.add(name)
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ name }))
  })

  /** Whether the client has come to the right place, with a token that is good, or with the key itself. */
  const isAllowed = (address: string, protocols: string): boolean => {
    const { pathname, searchParams } = new URL(address, 'http://host')
    if (tokenPrefix) {
      const [version, auth = ''] = protocols.split(/, ?/)
      const isPlace = pathname === '/v4/ai/realtime-model' && searchParams.has('ai-model-id')
      return isPlace && version === 'ai-gateway-realtime.v1' && tokens.delete(auth.replace('ai-gateway-auth.', ''))
    }
    const method = pathname.replace('/ws/google.ai.generativelanguage.v1beta.GenerativeService.', '')
    if (method === 'BidiGenerateContent') return searchParams.get('key') === apiKey
    return method === 'BidiGenerateContentConstrained' && tokens.delete(searchParams.get('access_token') ?? '')
  }

  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket, request) => {
    const isGood = isAllowed(request.url!, request.headers['sec-websocket-protocol'] ?? '')
    if (!isGood) return socket.close(1008, 'Invalid token')
    current = socket
    let isSetUp = false
    socket.on('message', (data) => {
      const message: ClientMessage = JSON.parse(String(data))
      const isOpening = tokenPrefix ? message.type === 'session-update' : 'setup' in message
      if (isOpening === isSetUp) faults.push(`out of order: ${Object.keys(message)}`)
      const { audio } = message.realtimeInput ?? {}
      if (audio && audio.mimeType !== 'audio/pcm;rate=16000') faults.push(`sound of another kind: ${audio.mimeType}`)
      received.push(message)
      if (isOpening) tell(tokenPrefix ? { type: 'session-updated' } : { setupComplete: {} })
      isSetUp = true
      for (const said of answer(message)) tell(said)
    })
  })
  // The real one sends its messages as bytes, a gateway as text.
  const tell = (message: object) => {
    const json = JSON.stringify(message)
    current?.send(tokenPrefix ? json : Buffer.from(json))
  }

  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    received: received as readonly ClientMessage[],
    /** Says something that nobody has asked for. */
    tell,
    /** Fails when the client broke the protocol. */
    async close() {
      for (const socket of sockets.clients) socket.terminate()
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      if (faults.length > 0) throw new Error(faults.join('\n'))
    },
  }
}

export const say = (text: string) => ({ serverContent: { outputTranscription: { text } } })
export const turnEnds = { serverContent: { turnComplete: true } }

/** A tenth of a second of sound. */
export function tone(): object {
  const samples = Int16Array.from({ length: 2400 }, (_, index) => 8000 * Math.sin(index / 9))
  const data = Buffer.from(samples.buffer).toString('base64')
  return { serverContent: { modelTurn: { parts: [{ inlineData: { mimeType: 'audio/pcm;rate=24000', data } }] } } }
}
