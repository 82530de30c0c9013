/*
 * Fetches just the beginning of a model file over HTTP and decides from its header whether a
 * download makes sense. The address is checked first, then `look` fetches and parses, and
 * `refusalOf` weighs the result against the machine. Steps up to the parsed header refuse by
 * throwing a `ProbeError`, which the entry function turns into a result, while `refusalOf` returns
 * its refusal. One deadline spans both possible requests.
 */
import { repositoryUrl } from '../catalogue/hugging-face.ts'
import type { GgufErrorCode } from './header.ts'
import { normalizeHfToken } from './hugging-face-token.ts'
import { type GgufInspection, type GgufParseResult, parseGgufHeader } from './inspection.ts'

export interface GgufProbeOptions {
  readonly hfToken?: string | null
  readonly fetchFn?: typeof fetch
  /**
   * For both requests together, not for each.
   */
  readonly timeoutMs?: number
  /**
   * An empty or absent list lets every architecture through.
   */
  readonly supportedArchitectures?: readonly string[]
  readonly freeDiskBytes?: number
  /** What has to stay free besides the file. */
  readonly diskHeadroomBytes?: number
}

export type HfGgufPreflightResult =
  | {
      readonly ok: true
      readonly url: string
      /**
       * Null when the server didn't tell a usable size; the disk is then not checked.
       */
      readonly totalBytes: number | null
      readonly rangeRequestsUsed: 1 | 2
      readonly inspection: GgufInspection
    }
  | ({ readonly ok: false; readonly url: string } & Refusal)

/**
 * Which optional fields are there depends on the step that refused: a bad address has none, a bad
 * status has `httpStatus`, and the checks after parsing have the inspection.
 */
interface Refusal {
  readonly refusalCode:
    | 'invalid_url'
    | 'gated_repo_token_required'
    | 'not_found'
    | 'http_error'
    | 'network_timeout'
    | 'invalid_gguf_header'
    | 'wrong_artifact_kind'
    | 'unsupported_architecture'
    | 'insufficient_disk_space'
  readonly message: string
  readonly httpStatus?: number
  readonly totalBytes?: number | null
  readonly ggufErrorCode?: GgufErrorCode | 'io_error'
  readonly inspection?: GgufInspection
  readonly freeDiskBytes?: number
  readonly requiredDiskBytes?: number
}

/**
 * The first request asks for 2 MiB, the second for 16 MiB.
 */
const [FIRST_BYTES, MOST_BYTES] = [2_097_152, 16_777_216]
const [LEAST_BUDGET_MS, LEAST_REQUEST_MS] = [250, 100]

/** Looks at the beginning of a model file on a server, to refuse a download before it starts. Never throws. */
export async function probeHuggingFaceGguf(
  given: string,
  options: GgufProbeOptions = {},
): Promise<HfGgufPreflightResult> {
  try {
    const found = await look(readUrl(given), options)
    const refusal = refusalOf(found, options)
    return refusal ? { ok: false, url: given, ...refusal } : { ok: true, url: given, ...found }
  } catch (error) {
    // The refusal inside has all the details and is spread into the result. Other errors go on to
    // the caller.
    if (error instanceof ProbeError) return { ok: false, url: given, ...error.refusal }
    throw error
  }
}

class ProbeError extends Error {
  readonly refusal: Refusal

  constructor(refusal: Refusal) {
    super(refusal.message)
    this.refusal = refusal
  }
}

function readUrl(given: string): URL {
  const url = URL.parse(given.trim())
  // Makes the error without throwing it, so that `throw` stands at the call and TypeScript knows
  // that `url` isn't null afterwards.
  const fail = (message: string) => new ProbeError({ refusalCode: 'invalid_url', message })
  if (!url) throw fail('Invalid GGUF URL.')
  if (/^https?:$/.test(url.protocol)) return url
  throw fail('Hugging Face GGUF URL must use https:// (or http:// for local mirrors).')
}

interface Beginning {
  readonly bytes: Buffer
  readonly totalBytes: number | null
  readonly httpStatus: number
}

async function look(url: URL, options: GgufProbeOptions) {
  const { fetchFn = fetch, timeoutMs = 10_000 } = options
  const headers = authorization(url, options.hfToken)
  const budgetMs = Math.max(LEAST_BUDGET_MS, timeoutMs)
  // Measured on a clock that changes to the system time don't move.
  const endMs = performance.now() + budgetMs
  const request = async (count: number): Promise<Beginning> => {
    // The second request gets what the first has left: after 7000 of 10000 ms, 3000 remain. After
    // 9950 ms it still gets 100, so the whole may run slightly over the budget.
    const signal = AbortSignal.timeout(Math.max(LEAST_REQUEST_MS, Math.ceil(endMs - performance.now())))
    try {
      // The `await` is needed for failures while reading the body to reach the `catch` below.
      // Range ends are inclusive, hence `count - 1`.
      return await readBeginning(
        await fetchFn(url, { headers: { ...headers, Range: `bytes=0-${count - 1}` }, signal }),
        count,
      )
    } catch (error) {
      // A refusal by status comes from `readBeginning` and must keep its code instead of becoming
      // a network error.
      if (error instanceof ProbeError) throw error
      const reason = (error as Error).message
      const isLate = signal.aborted || /abort/i.test(reason)
      throw new ProbeError(
        isLate
          ? { refusalCode: 'network_timeout', message: `Hugging Face preflight timed out after ${budgetMs} ms.` }
          : { refusalCode: 'http_error', message: `Preflight network error: ${reason}` },
      )
    }
  }
  const parse = ({ bytes, totalBytes }: Beginning) =>
    parseGgufHeader(bytes, { path: url.pathname, totalFileBytes: totalBytes })

  let beginning = await request(FIRST_BYTES)
  let parsed: GgufParseResult = parse(beginning)
  let rangeRequestsUsed: 1 | 2 = 1
  // A file of unknown size is assumed to go on. If the whole file has arrived already, a longer
  // request couldn't complete the header.
  const goesOn = (beginning.totalBytes ?? Number.POSITIVE_INFINITY) > beginning.bytes.length
  if (!parsed.ok && parsed.errorCode === 'truncated_header' && goesOn) {
    // Starts again at byte 0, because the parser needs the header from its beginning.
    const longer = await request(MOST_BYTES)
    // The second answer may lack the size that the first one told.
    beginning = { ...longer, totalBytes: longer.totalBytes ?? beginning.totalBytes }
    parsed = parse(beginning)
    rangeRequestsUsed = 2
  }
  const { totalBytes, httpStatus } = beginning
  if (parsed.ok) return { totalBytes, rangeRequestsUsed, inspection: parsed.inspection }
  const { errorCode: ggufErrorCode, message } = parsed
  throw new ProbeError({ refusalCode: 'invalid_gguf_header', message, httpStatus, totalBytes, ggufErrorCode })
}

/** A token is a password: no other host may see it, and nobody on the way there. */
function authorization(url: URL, token: string | null | undefined): Record<string, string> {
  // Offsets are those of the file only when nothing packs it for the way.
  const headers = { 'Accept-Encoding': 'identity' }
  if (!token) return headers
  try {
    const value = `Bearer ${normalizeHfToken(token)}`
    // An origin is scheme, host and port together, so plain http to the same host gets no token
    // either. The token is normalized before this test, so one that fails there is refused for
    // other hosts too.
    return url.origin === new URL(repositoryUrl('')).origin ? { ...headers, Authorization: value } : headers
  } catch (error) {
    throw new ProbeError({ refusalCode: 'gated_repo_token_required', message: (error as Error).message })
  }
}

async function readBeginning(response: Response, count: number): Promise<Beginning> {
  const { status: httpStatus } = response
  // A server that ignores `Range` answers 200 with the whole file; `readResponsePrefix` then stops
  // early.
  if (httpStatus !== 200 && httpStatus !== 206) {
    // The body of a refused answer isn't read, so it's cancelled to release the connection.
    await response.body?.cancel()
    throw new ProbeError({ ...refusalByStatus(httpStatus), httpStatus })
  }
  return { bytes: await readResponsePrefix(response, count), totalBytes: totalOf(response), httpStatus }
}

function refusalByStatus(status: number): Refusal {
  if (status === 401 || status === 403) {
    const message = `This Hugging Face repository is gated or private (HTTP ${status}). Configure a valid Hugging Face read token to download this model.`
    return { refusalCode: 'gated_repo_token_required', message }
  }
  if (status === 404) {
    return { refusalCode: 'not_found', message: 'GGUF file not found at the specified URL (HTTP 404).' }
  }
  return { refusalCode: 'http_error', message: `Preflight HTTP request failed with status ${status}.` }
}

function totalOf({ headers, status }: Response): number | null {
  const [, ranged] = /^bytes \d+-\d+\/(\d+)$/.exec(headers.get('content-range') ?? '') ?? []
  // In order of preference. `bytes 0-2097151/5000000000` tells 5000000000, whereas the
  // `content-length` of a partial answer is only that of the part, and so counts for a 200 alone.
  const told = [ranged, headers.get('x-linked-size'), status === 200 ? headers.get('content-length') : null]
  const total = told.find((text) => text && /^\d+$/.test(text) && Number.isSafeInteger(Number(text)))
  return total ? Number(total) : null
}

/** At most the first `count` bytes of an answer. The rest isn't sent. */
export async function readResponsePrefix(response: Response, count: number): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let length = 0
  // Leaving the loop hangs up.
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk)
    length += chunk.length
    if (length >= count) break
  }
  // Chunks are kept whole, so the last may reach past `count`. An answer without a body gives an
  // empty buffer.
  return Buffer.concat(chunks).subarray(0, count)
}

const GIB = 1024 ** 3

function refusalOf(
  { inspection, totalBytes }: { inspection: GgufInspection; totalBytes: number | null },
  { supportedArchitectures = [], freeDiskBytes = 0, diskHeadroomBytes = 0 }: GgufProbeOptions,
): Refusal | undefined {
  // The first reason found is the one told: the kind of file, then the architecture, then the
  // disk.
  const { refusalReason, architecture } = inspection
  if (refusalReason) return { refusalCode: 'wrong_artifact_kind', message: refusalReason, totalBytes, inspection }

  const name = architecture ?? 'unknown'
  // Case doesn't matter. A file without an architecture matches nothing, so any list given refuses
  // it.
  const isKnown = supportedArchitectures.some((known) => known.toLowerCase() === architecture?.toLowerCase())
  if (supportedArchitectures.length > 0 && !isKnown) {
    const supported = supportedArchitectures.join(', ')
    const message = `Architecture '${name}' is not supported by this Quorlix runtime (supported: ${supported}).`
    return { refusalCode: 'unsupported_architecture', message, totalBytes, inspection }
  }

  const requiredDiskBytes = (totalBytes ?? 0) + Math.max(0, diskHeadroomBytes)
  // A figure of 0 is that of a disk which couldn't be asked.
  if (totalBytes === null || freeDiskBytes <= 0 || freeDiskBytes >= requiredDiskBytes) return
  // A file of 4 GiB with 2 GiB of headroom and 5 GiB free is refused with "need 6.00" and "only
  // 5.00".
  const [need, free] = [requiredDiskBytes, freeDiskBytes].map((bytes) => (bytes / GIB).toFixed(2))
  const message = `Insufficient free disk space: need ${need} GiB (weights + headroom), only ${free} GiB available.`
  return { refusalCode: 'insufficient_disk_space', message, totalBytes, inspection, freeDiskBytes, requiredDiskBytes }
}
