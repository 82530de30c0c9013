import { open, rm, stat } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { messageOf } from '#shared/text/message-of.ts'
import { ModelDownloadError } from './errors.ts'
import type { FileFetch } from './file-fetch.ts'
import { Speed } from './speed.ts'

export interface Patience {
  /** For the whole file, whatever goes wrong. */
  readonly maxRetries: number
  /** Before the first new try; each later one waits that much longer. */
  readonly retryDelayMs: number
  readonly progressIntervalMs: number
}

const RETRIED_STATUSES = [429, 500, 502, 503, 504]

/** Fetches what a part file still lacks from the file's web address. */
export async function downloadRangeToPartFile(request: FileFetch, patience: Patience): Promise<void> {
  const { file, signal, variantId } = request
  const { downloadURL: url, expectedBytes, fileName, partPath } = file
  const speed = new Speed(await lengthOf(partPath))
  const tell = (downloadedBytes: number, isLast: boolean) => {
    const bytesPerSec = speed.look(downloadedBytes, isLast ? 0 : patience.progressIntervalMs)
    if (bytesPerSec !== null) request.onProgress({ downloadedBytes, bytesPerSec, source: 'huggingface' })
  }
  let retries = 0
  /** Fails once there were enough tries. */
  const retry = async (message: string, { status, delayed = true }: { status?: number; delayed?: boolean } = {}) => {
    retries++
    if (retries > patience.maxRetries) throw new ModelDownloadError({ variantId, url, status, message })
    if (delayed) await wait(patience.retryDelayMs * retries, null, { signal })
  }

  for (;;) {
    signal.throwIfAborted()
    const held = await lengthOf(partPath)
    if (expectedBytes > 0 && held === expectedBytes) return
    if (expectedBytes > 0 && held > expectedBytes) {
      await rm(partPath, { force: true })
      continue
    }
    let response: Response
    try {
      response = await fetch(url, { headers: headersOf(request, held), signal })
    } catch (error) {
      signal.throwIfAborted()
      await retry(`Network error downloading ${fileName}: ${reasonOf(error)}`)
      continue
    }
    const { status } = response
    if (status !== 200 && status !== 206) {
      await response.body?.cancel()
      if (status === 416) {
        await rm(partPath, { force: true })
        await retry(`HTTP 416 Range Not Satisfiable for ${fileName}.`, { status, delayed: false })
      } else if (RETRIED_STATUSES.includes(status)) {
        const message = `Download failed for ${fileName} after ${patience.maxRetries} retries (HTTP ${status}).`
        await retry(message, { status })
      } else throw new ModelDownloadError({ variantId, url, status, message: refusalText(status, fileName) })
      continue
    }
    // Who sends the whole file has not heard from where it should go on.
    const start = status === 206 ? held : 0
    speed.restartAt(start)
    try {
      await append(response, { start, held }, partPath, tell)
    } catch (error) {
      signal.throwIfAborted()
      // A full disk doesn't get better by itself.
      if ((error as NodeJS.ErrnoException).code === 'ENOSPC') throw error
      await retry(`Stream interrupted downloading ${fileName}: ${reasonOf(error)}`)
      continue
    }
    if (expectedBytes === 0) return
    const received = await lengthOf(partPath)
    if (received !== expectedBytes) {
      const fault = received < expectedBytes ? 'truncated' : 'too long'
      await retry(`Download ${fault} for ${fileName}: received ${received} of ${expectedBytes} bytes.`)
    }
  }
}

function headersOf({ lastByte, token }: FileFetch, held: number): Record<string, string> {
  return {
    // Offsets are those of the file only when nothing packs it for the way.
    'Accept-Encoding': 'identity',
    ...((held > 0 || lastByte !== null) && { Range: `bytes=${held}-${lastByte ?? ''}` }),
    ...(token !== null && { Authorization: `Bearer ${token}` }),
  }
}

const refusalText = (status: number, fileName: string) =>
  status === 401 || status === 403
    ? `Access denied (HTTP ${status}) for ${fileName}. Check your Hugging Face token.`
    : `Unexpected HTTP ${status} while downloading ${fileName}.`

/** What is here already stays: a host may send the whole file again, or some other page in its place. */
async function append(
  { body }: Response,
  { held, start }: { readonly held: number; readonly start: number },
  partPath: string,
  tell: (bytes: number, isLast: boolean) => void,
): Promise<void> {
  if (!body) throw new Error('The answer is empty.')
  const part = await open(partPath, 'a')
  let bytes = start
  try {
    for await (const chunk of body) {
      for (let at = Math.max(0, held - bytes); at < chunk.length; ) at += (await part.write(chunk, at)).bytesWritten
      bytes += chunk.length
      tell(bytes, false)
    }
    await part.sync()
  } finally {
    await part.close()
  }
  tell(bytes, true)
}

/** 0 when there is no such file. */
export const lengthOf = (file: string): Promise<number> =>
  stat(file).then(
    ({ size }) => size,
    () => 0,
  )

/** Of a failed request only the cause says why. */
const reasonOf = (error: unknown) => messageOf((error as Error).cause ?? error)
