import { open } from 'node:fs/promises'
import { extname } from 'node:path'

const text = (type: string) => `${type}; charset=utf-8`

const contentTypes: Record<string, string> = {
  '.avif': 'image/avif',
  '.css': text('text/css'),
  '.flac': 'audio/flac',
  '.gif': 'image/gif',
  '.glb': 'model/gltf-binary',
  '.gltf': 'model/gltf+json',
  '.html': text('text/html'),
  '.ico': 'image/x-icon',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.js': text('text/javascript'),
  '.json': text('application/json'),
  '.m4a': 'audio/mp4',
  '.map': text('application/json'),
  '.md': text('text/markdown'),
  '.mjs': text('text/javascript'),
  '.mov': 'video/quicktime',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.otf': 'font/otf',
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.txt': text('text/plain'),
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webm': 'video/webm',
  '.webmanifest': text('application/manifest+json'),
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.xml': text('application/xml'),
}

/** A range without an end is answered in pieces of this size; players ask for the next one by themselves. */
const pieceLength = 4 * 1024 * 1024

/** A file as a response, or the part of it that a `Range` header names. Fails when there is no such file. */
export async function fetchFile(path: string, range?: string | null): Promise<Response> {
  const file = await open(path)
  try {
    const info = await file.stat()
    if (!info.isFile()) throw new Error(`${path} is not a file.`)
    const headers = {
      'accept-ranges': 'bytes',
      'content-type': contentTypes[extname(path).toLowerCase()] ?? 'application/octet-stream',
    }

    const part = range ? readRange(range, info.size) : 'whole'
    if (part === 'none') {
      return new Response(null, { status: 416, headers: { ...headers, 'content-range': `bytes */${info.size}` } })
    }
    const { start, end } = part === 'whole' ? { start: 0, end: info.size - 1 } : part
    const bytes = new Uint8Array(end - start + 1)
    let length = 0
    while (length < bytes.length) {
      const { bytesRead } = await file.read(bytes, length, bytes.length - length, start + length)
      if (bytesRead === 0) break // it has become shorter
      length += bytesRead
    }
    const body = bytes.subarray(0, length)
    const contentLength = { 'content-length': String(length) }
    if (part === 'whole') return new Response(body, { headers: { ...headers, ...contentLength } })
    const contentRange = { 'content-range': `bytes ${start}-${start + length - 1}/${info.size}` }
    return new Response(body, { status: 206, headers: { ...headers, ...contentLength, ...contentRange } })
  } finally {
    await file.close()
  }
}

/** The first and last byte. Forms that name no single range count as a wish for the whole file. */
function readRange(range: string, size: number): { start: number; end: number } | 'whole' | 'none' {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(range.trim()) ?? []
  if (first === undefined || last === undefined || (first === '' && last === '')) return 'whole'
  if (first === '')
    return size > 0 && Number(last) > 0 ? { start: Math.max(0, size - Number(last)), end: size - 1 } : 'none'
  const start = Number(first)
  const end = Math.min(last === '' ? start + pieceLength - 1 : Number(last), size - 1)
  if (last !== '' && Number(last) < start) return 'whole'
  return start < size ? { start, end } : 'none'
}
