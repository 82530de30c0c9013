import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'

/**
 * The live voice service: makes tokens for those who have the key, and holds one conversation with each.
 *
 *     const service = await startLiveVoicePeer({ apiKey: 'key', answer: () => [say('Hello.'), tone()] })
 *     vi.stubEnv('VANTREL_VOICE_ORIGIN', service.url)
 */
export interface LiveVoiceOptions {
  readonly apiKey: string
  /** What it says to a message of the client, the setup included. */
  readonly answer?: (message: ClientMessage) => readonly object[]
}

/** One of these has a value. */
export type ClientMessage = Readonly<Record<string, unknown>> & {
  readonly setup?: { readonly model: string; readonly tools: readonly object[] }
  readonly realtimeInput?: {
    readonly text?: string
    readonly audio?: { readonly data: string; readonly mimeType: string }
  }
  readonly toolResponse?: { readonly functionResponses: readonly { readonly id: string; readonly response: object }[] }
  readonly clientContent?: { readonly turns: readonly { readonly parts: readonly { readonly text: string }[] }[] }
}

export async function startLiveVoicePeer({ apiKey, answer = () => [] }: LiveVoiceOptions) {
  const tokens = new Set<string>()
  const received: ClientMessage[] = []
  const faults: string[] = []
  let made = 0
  let current: WebSocket | undefined

  const server = createServer(async (request, response) => {
    const refuse = (status: number, text: string) => response.writeHead(status).end(text)
    if (request.method !== 'POST' || request.url !== '/v1beta/auth_tokens')
      return refuse(404, 'There is no such method.')
    if (request.headers['x-goog-api-key'] !== apiKey) return refuse(403, 'API key not valid.')
    const wanted = JSON.parse(Buffer.concat(await Array.fromAsync(request)).toString())
    const isShort = Date.parse(wanted.newSessionExpireTime) < Date.parse(wanted.expireTime)
    if (wanted.uses !== 1 || !isShort) return refuse(400, 'A token is for one conversation.')
    const name = `auth_tokens/${++made}`
    tokens.add(name)
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ name }))
  })

  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket, request) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://host')
    const isMethod = pathname.endsWith('.v1beta.GenerativeService.BidiGenerateContentConstrained')
    if (!isMethod || !tokens.delete(searchParams.get('access_token') ?? '')) return socket.close(1008, 'Invalid token')
    current = socket
    let isSetUp = false
    socket.on('message', (data) => {
      const message: ClientMessage = JSON.parse(String(data))
      if (!isSetUp !== 'setup' in message) faults.push(`out of order: ${Object.keys(message)}`)
      const { audio } = message.realtimeInput ?? {}
      if (audio && audio.mimeType !== 'audio/pcm;rate=16000') faults.push(`sound of another kind: ${audio.mimeType}`)
      received.push(message)
      if (message.setup) tell({ setupComplete: {} })
      isSetUp = true
      for (const said of answer(message)) tell(said)
    })
  })
  // The real one sends its messages as bytes.
  const tell = (message: object) => current?.send(Buffer.from(JSON.stringify(message)))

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
