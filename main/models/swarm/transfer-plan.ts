import path from 'node:path'
import type { DriftmarkRepoInfo, InspectedTorrent } from '#shared/contracts/driftmark.ts'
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
  const hasExtension = /\.[a-z\d]{2,12}$/i.test(name)
  return {
    magnet,
    torrentPath,
    webseedUrl,
    pathInRepo,
    sha256: request.sha256 || (inRepo?.sha256.length === 64 ? inRepo.sha256.toLowerCase() : undefined),
    expectedBytes: request.expectedBytes || inTorrent?.bytes || torrent?.totalBytes || 0,
    folderName: sanitizeSwarmPathSegment(repoId?.replace('/', '__') ?? name.replace(/\.[^.]*$/, ''), 'custom'),
    fileName: sanitizeSwarmPathSegment(hasExtension ? name : `${name}.gguf`, 'model.gguf'),
  }
}

const modelFileOf = <File extends { readonly path: string }>(files: readonly File[]) =>
  files.find((file) => MODEL_FILE.test(file.path)) ?? files[0]

const fileUrlOf = ({ repoId, revision }: DriftmarkRepoInfo, file: string) =>
  repositoryFileUrl(repoId, file).replace('/resolve/main/', `/resolve/${encodeURIComponent(revision || 'main')}/`)

/** People copy the address of the page that shows a file. */
function toHuggingFaceResolveUrl(address: string): string {
  const url = URL.parse(address.trim())
  if (!url || url.origin !== URL.parse(repositoryUrl(''))?.origin) return address.trim()
  url.pathname = url.pathname.replace(/^(\/[^/]+\/[^/]+)\/blob\/(?=[^/]+\/.)/, '$1/resolve/')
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

const LONGEST_NAME = 120

function sanitizeSwarmPathSegment(text: string, fallback: string): string {
  const name = text
    .trim()
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
  return name && !/^\.{1,2}$/.test(name) ? name.slice(0, LONGEST_NAME) : fallback
}
