/*
 * Turns a world into archive bytes and a file name, then gives both to the host if it can export,
 * or else to the browser through a temporary link. A host that fails gives a result with ok false,
 * but an error while the archive is built rejects the promise, since that comes before the try.
 */
import { recordOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { WorldSnapshot } from '../world/model.ts'
import { buildWorldArchive } from './world-archive.ts'
import { getWorldwrightHost } from './worldwright-host.ts'

const EXTENSION = '.gxworld.zip'
/** Browsers begin a download a moment after the click. */
const DOWNLOAD_STARTS_WITHIN_MS = 4000

export interface ExportResult {
  readonly ok: boolean
  readonly method: 'native' | 'browser-download' | 'none'
  readonly error?: string
  readonly cancelled?: boolean
}

/** Hands the world out as a file. The result says whether it was saved. */
export async function exportWorldArchive(snapshot: WorldSnapshot): Promise<ExportResult> {
  return exportArchiveFile(worldArchiveFileName(snapshot), buildWorldArchive(snapshot))
}

export function worldArchiveFileName({ manifest }: WorldSnapshot): string {
  // A run of other characters becomes one hyphen, and hyphens at the ends go: "Ådas  Farm!" gives
  // "-das-Farm-", then "das-Farm". A name like "火星" leaves nothing, so the seed is used.
  const name = manifest.name.replace(/[^\w-]+/g, '-').replace(/^-+|-+$/g, '')
  return (name.slice(0, 40) || manifest.seed) + EXTENSION
}

/** The desktop program asks where to save it; a browser downloads it. */
export async function exportArchiveFile(name: string, bytes: Uint8Array<ArrayBuffer>): Promise<ExportResult> {
  const fileName = name.endsWith(EXTENSION) ? name : name.replace(/\.zip$/i, '') + EXTENSION
  const host = getWorldwrightHost()
  if (host?.exportWorldZip) {
    try {
      // An answer that doesn't mention ok counts as a success; one whose ok is anything but true
      // counts as a failure.
      const { ok = true, error, cancelled } = recordOf(await host.exportWorldZip(fileName, bytes)) ?? {}
      const why = typeof error === 'string' && { error }
      return { ok: ok === true, method: 'native', ...why, ...(cancelled === true && { cancelled }) }
    } catch (error) {
      return { ok: false, method: 'native', error: messageOf(error) }
    }
  }
  if (!globalThis.document) return { ok: false, method: 'none', error: 'Browser download unavailable' }
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([bytes], { type: 'application/zip' }))
  link.download = fileName
  document.body.append(link)
  link.click()
  link.remove()
  setTimeout(() => URL.revokeObjectURL(link.href), DOWNLOAD_STARTS_WITHIN_MS)
  // Here ok means that the download was begun; the page isn't told whether it was finished.
  return { ok: true, method: 'browser-download' }
}
