import type { IncomingMessage, ServerResponse } from 'node:http'

export const largestBody = 8 * 2 ** 20

/** Null when it is too large. */
export async function readBody(request: IncomingMessage): Promise<Buffer | null> {
  const chunks: Buffer[] = []
  let size = Number(request.headers['content-length'] ?? 0)
  if (size > largestBody) return drop(request)
  size = 0
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length
    if (size > largestBody) return drop(request)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** Who is still sending wouldn't see the answer. */
function drop(request: IncomingMessage): null {
  request.resume()
  return null
}

export function bearerToken({ headers }: IncomingMessage): string | undefined {
  const { authorization = '' } = headers
  return authorization.startsWith('Bearer ') ? authorization.slice('Bearer '.length).trim() || undefined : undefined
}

/** Does nothing when an answer has begun. */
export function answerJson(response: ServerResponse, status: number, body: object): void {
  if (response.headersSent) return
  response.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' })
  response.end(JSON.stringify(body))
}

export function answerEmpty(response: ServerResponse, status: number): void {
  response.writeHead(status).end()
}
