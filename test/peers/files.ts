import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'

/**
 * A host of large files, such as models or release archives:
 *
 *     const host = await startFilesPeer({ files: { '/org/model/resolve/main/model.gguf': bytes } })
 *     await fetch(`${host.url}/org/model/resolve/main/model.gguf`, { headers: { range: 'bytes=100-' } })
 */
export interface FilesPeerOptions {
  /** By their paths. */
  readonly files: Readonly<Record<string, Uint8Array>>
  /** Only who shows this token gets files. */
  readonly token?: string
  /** What happens to a request instead of the answer that it should get. */
  readonly mishap?: (request: FileRequest) => Mishap | undefined
}

export interface FileRequest {
  readonly path: string
  /** First byte that was asked for, and the last one unless that is the end of the file. */
  readonly start: number
  readonly end?: number
  readonly headers: IncomingHttpHeaders
}

export interface Mishap {
  /** Another status than that of a good answer, without a file. */
  readonly status?: number
  readonly headers?: Readonly<Record<string, string>>
  /** The connection breaks after so many bytes. */
  readonly cutAfter?: number
  /** The whole file comes, whatever part was asked for. */
  readonly ignoresRange?: boolean
}

export async function startFilesPeer({ files, token, mishap }: FilesPeerOptions) {
  const requests: FileRequest[] = []
  const faults: string[] = []
  const server = createServer((request, response) => {
    const path = decodeURI(request.url!.split('?')[0]!)
    const { headers, method } = request
    const [, first = '0', last] = /^bytes=(\d+)-(\d*)$/.exec(headers.range ?? '') ?? []
    const asked: FileRequest = { path, start: Number(first), end: last ? Number(last) : undefined, headers }
    requests.push(asked)
    const { status, headers: extra = {}, cutAfter, ignoresRange } = mishap?.(asked) ?? {}
    if (status) return response.writeHead(status, extra).end()
    const file = files[path]
    if (!file || method !== 'GET') {
      faults.push(`${method} ${request.url}`)
      return response.writeHead(404).end()
    }
    if (token && headers.authorization !== `Bearer ${token}`) return response.writeHead(401).end()
    const isPart = headers.range !== undefined && !ignoresRange
    if (isPart && asked.start >= file.length) {
      return response.writeHead(416, { 'content-range': `bytes */${file.length}` }).end()
    }
    const end = isPart ? Math.min(asked.end ?? file.length - 1, file.length - 1) : file.length - 1
    const bytes = file.subarray(isPart ? asked.start : 0, end + 1)
    const range = { 'content-range': `bytes ${asked.start}-${end}/${file.length}` }
    response.writeHead(isPart ? 206 : 200, { 'content-length': bytes.length, ...(isPart ? range : {}), ...extra })
    if (cutAfter === undefined) response.end(bytes)
    else response.write(bytes.subarray(0, cutAfter), () => response.destroy())
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests: requests as readonly FileRequest[],
    /** Fails when a file was asked for that isn't there. */
    async close() {
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      if (faults.length > 0) throw new Error(`The host doesn't have:\n${faults.join('\n')}`)
    },
  }
}
