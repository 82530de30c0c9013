import { hash } from 'node:crypto'
import path from 'node:path'
import type { DriftmarkRepoInfo, InspectedTorrent } from '#shared/contracts/driftmark.ts'
import { parseRecord } from '#shared/json/fields.ts'
import { count, list, maybeText, recordReader, text } from '#shared/json/readers.ts'
import { repositoryFileUrl, repositoryUrl } from '../catalogue/hugging-face.ts'

/** What a person has named: a magnet link, a torrent file, a repository or an address, and what they know of the file. */
export interface SwarmTransferRequest {
  readonly magnet?: string
  readonly torrentPath?: string
  /** `org/name` */
  readonly repoId?: string
  readonly webseedUrl?: string
  /** Of the wanted file, where there are several. */
  readonly pathInRepo?: string
  readonly sha256?: string
  readonly expectedBytes?: number
  readonly displayName?: string
}

/** One file to fetch, and where to. */
export interface TransferPlan {
  readonly magnet?: string
  readonly torrentPath?: string
  readonly webseedUrl?: string
  readonly pathInRepo?: string
  readonly sha256?: string
  readonly expectedBytes: number
  /** Below the models folder. */
  readonly folderName: string
  readonly fileName: string
}

interface KeptTransfer {
  readonly plan: TransferPlan
  /** 0 when not known yet. */
  readonly totalBytes: number
}

const readKept = recordReader<KeptTransfer>({
  plan: recordReader<TransferPlan>({
    magnet: maybeText,
    torrentPath: maybeText,
    webseedUrl: maybeText,
    pathInRepo: maybeText,
    sha256: maybeText,
    expectedBytes: count,
    folderName: text(),
    fileName: text(),
  }),
  totalBytes: count,
})

/** Reads the list of downloads that the program's last run has left. */
export const readKeptTransfers = (kept: string | null): readonly KeptTransfer[] =>
  list(readKept)(parseRecord(kept ?? '')?.transfers).filter(({ plan }) => plan.folderName && plan.fileName)

export interface TransferSources {
  readonly torrent?: InspectedTorrent
  readonly repo?: DriftmarkRepoInfo
}

const MODEL_FILE = /\.(gguf|safetensors|bin|onnx)$/i

/** Works out what is missing from what the torrent file and the repository say. */
export function planTransfer(request: SwarmTransferRequest, { repo, torrent }: TransferSources): TransferPlan {
  const { displayName, repoId, torrentPath } = request
  const pathInRepo =
    request.pathInRepo || modelFileOf(torrent?.files ?? [])?.path || modelFileOf(repo?.files ?? [])?.path
  const inTorrent = torrent?.files.find((file) => file.path === pathInRepo)
  const inRepo = repo?.files.find((file) => file.path === pathInRepo)
  const magnet = request.magnet || repo?.magnet
  const given = request.webseedUrl && withFile(toHuggingFaceResolveUrl(request.webseedUrl), pathInRepo)
  const webseedUrl = given || (repo && pathInRepo ? fileUrlOf(repo, pathInRepo) : undefined)

  const name =
    displayName ||
    (pathInRepo && path.basename(pathInRepo)) ||
    torrent?.name ||
    (magnet && magnetDisplayName(magnet)) ||
    (webseedUrl && path.basename(URL.parse(webseedUrl)?.pathname ?? '')) ||
    'swarm-download.gguf'
  const hasExtension = fileEnding.test(name)
  return {
    magnet,
    torrentPath,
    webseedUrl,
    pathInRepo,
    sha256: request.sha256 || (inRepo?.sha256.length === 64 ? inRepo.sha256.toLowerCase() : undefined),
    expectedBytes: request.expectedBytes || inTorrent?.bytes || torrent?.totalBytes || 0,
    folderName: folderNameOf(name, { repoId, torrent, magnet, webseedUrl, pathInRepo }),
    fileName: sanitizeSwarmPathSegment(hasExtension ? name : `${name}.gguf`, 'model'),
  }
}

const modelFileOf = <File extends { readonly path: string }>(files: readonly File[]) =>
  files.find((file) => MODEL_FILE.test(file.path)) ?? files[0]

const fileUrlOf = ({ repoId, revision }: DriftmarkRepoInfo, file: string) =>
  repositoryFileUrl(repoId, file).replace('/resolve/main/', `/resolve/${encodeURIComponent(revision || 'main')}/`)

const isHuggingFaceAddress = ({ origin }: URL) => origin === URL.parse(repositoryUrl(''))?.origin

/** People copy the address of the page that shows a file. */
function toHuggingFaceResolveUrl(address: string): string {
  const url = URL.parse(address.trim())
  if (!url || !isHuggingFaceAddress(url)) return address.trim()
  url.pathname = url.pathname.replace(/^((?:\/[^/]+){2,}?)\/blob\/(?=[^/]+\/.)/, '$1/resolve/')
  return url.href
}

/** Some servers of whole repositories want to hear which file. */
function withFile(address: string, file: string | undefined): string {
  const url = URL.parse(address)
  const place = address.replace(/\/+$/, '')
  const needsFile = file && url?.pathname.startsWith('/api/ws/') && !place.endsWith(`/${file}`)
  return needsFile ? `${place}/${file}` : address
}

/** Some links name the folder, too. */
const magnetDisplayName = (magnet: string) =>
  path.basename(new URLSearchParams(magnet.replace(/^magnet:\?/i, '')).get('dn')?.trim() ?? '') || undefined

interface Source extends Pick<TransferPlan, 'magnet' | 'webseedUrl' | 'pathInRepo'> {
  readonly repoId?: string
  readonly torrent?: InspectedTorrent
}

/** Tells where the file comes from: many models call theirs `model.gguf`. */
function folderNameOf(name: string, { magnet, pathInRepo = '', repoId, torrent, webseedUrl = '' }: Source): string {
  const place = repoId ? path.posix.join(repoId, path.posix.dirname(pathInRepo)) : placeInRepository(webseedUrl)
  const readable = place.replaceAll('/', '__')
  if (readable && Buffer.byteLength(readable) <= LONGEST_NAME) return sanitizeSwarmPathSegment(readable, 'custom')
  const hashes = torrent?.btmh || torrent?.btih || (magnet && topicsOf(magnet))
  const source = hashes ? `${hashes} ${pathInRepo}` : place || withoutLogin(webseedUrl)
  const label = sanitizeSwarmPathSegment(name.replace(/\.[^.]*$/, ''), 'custom')
  return `${label}-${hash('sha256', source).slice(0, 8)}`
}

/** `org/name`, with a branch and folders if the file has them. Empty for other addresses. */
function placeInRepository(address: string): string {
  const url = URL.parse(address)
  const [, repository, revision, folders = ''] =
    (url && isHuggingFaceAddress(url) && /^\/(.+?)\/resolve\/([^/]+)((?:\/[^/]+)*)\/[^/]+$/.exec(url.pathname)) || []
  return repository ? path.posix.join(repository, revision === 'main' ? '' : revision!, folders) : ''
}

/** What a magnet link names, whatever it says of trackers and peers. */
const topicsOf = (magnet: string) =>
  new URLSearchParams(magnet.replace(/^magnet:\?/i, '')).getAll('xt').join().toLowerCase() || magnet

/** Who has a new password means the same file. */
function withoutLogin(address: string): string {
  const url = URL.parse(address)
  return url ? url.origin + url.pathname + url.search : address
}

/** In bytes, as file systems count. */
const LONGEST_NAME = 120
const fileEnding = /\.[a-z\d]{2,12}$/i

/** Of a name in any script. What is too long loses its last letters, but not its ending. */
function sanitizeSwarmPathSegment(text: string, fallback: string): string {
  const name = text.trim().replace(/[^\p{L}\p{M}\p{N}_.-]+/gu, '-')
  const [ending = ''] = fileEnding.exec(name) ?? []
  // Whatever begins with a full stop is hidden.
  const stem = name.slice(0, name.length - ending.length).replace(/^[.-]+|-+$/g, '')
  return (cutToBytes(stem, LONGEST_NAME - ending.length) || fallback) + ending
}

const cutToBytes = (text: string, most: number) =>
  Buffer.from(text)
    .subarray(0, most)
    .toString()
    .replace(/\uFFFD$/, '')
