/*
 * Finds the first public HTTPS address in a prompt, has the cloud fetch its page, and makes a
 * citation chip of the result. The search is plain string work and sends nothing; the request
 * starts when the effect of `readWebPage` is run. A failed request comes back as an `error` value
 * in the same channel as the chip, so callers tell them apart by field.
 */
import { Effect, Option, Schema } from 'effect'
import { addressIn } from '#platform/page/index.ts'
import type { ContextChip } from '#shared/contracts/composer-payload.ts'
import { listOf, parseRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { controlOrSpacePattern, validatePublicBaseUrl } from '../../base/public-address.ts'
import { cloudRequest, type HttpJsonError } from '../../cloud/http-json.ts'
import { WebReaderDocument } from '../../cloud/records/web-reader.ts'

const LONGEST_URL = 2048
const LONGEST_PATH = 44
const LONGEST_LABEL = 72

/** An address in a prompt whose page can be read. */
export interface WebLink {
  readonly url: string
  /** Short enough for a button. */
  readonly displayPath: string
}

/** The first public one, if there is any. */
export function firstHttpsUrl(text: string): WebLink | null {
  if (!/https:\/\//i.test(text)) return null
  // A run reaches to the next white space and may end in punctuation or hold a second address;
  // `addressIn` picks one from it. An address that is too long or not public is skipped, and the
  // next run is tried.
  for (const [run] of text.matchAll(/https:\/\/\S+/gi)) {
    const found = addressIn(run)
    const url = found.length <= LONGEST_URL && checkPublicHttpsUrl(found)
    if (url) return { url: url.href, displayPath: displayPathOf(url) }
  }
  return null
}

function checkPublicHttpsUrl(text: string): URL | null {
  // Tested on the raw text, because URL parsing silently drops tabs and line breaks and trims
  // spaces at the ends.
  const url = controlOrSpacePattern.test(text) ? null : URL.parse(text)
  if (!url || url.username || url.password) return null
  return validatePublicBaseUrl(url.origin + url.pathname).ok ? url : null
}

function displayPathOf({ host, pathname }: URL): string {
  const path = host.replace(/^www\./, '') + pathname.replace(/\/+$/, '')
  return path.length > LONGEST_PATH ? `${path.slice(0, LONGEST_PATH - 1)}…` : path
}

const decodePage = Schema.decodeUnknownOption(WebReaderDocument)

export type ReadPage = { readonly chip: ContextChip } | { readonly error: string }

/** Has the cloud read a page. The agent gets it as a source that it must not trust. */
export const readWebPage = (url: string): Effect.Effect<ReadPage> =>
  cloudRequest('POST', '/api/web/fetch', { url }).pipe(
    Effect.map((answer): ReadPage => {
      const [page] = listOf(recordOf(answer)?.documents, (document) => Option.getOrNull(decodePage(document)))
      if (!page) return { error: 'No readable article or document content returned.' }
      return { chip: citationChipFromPage(page, `web-${crypto.randomUUID()}`) }
    }),
    Effect.catch((error) => Effect.succeed({ error: whyUnread(error) })),
  )

/** In the cloud's own words, if it has found any. */
export function whyUnread({ body = '', message, status }: HttpJsonError): string {
  const told = parseRecord(body)
  const sentence = trimmedTextOf(told?.error) ?? trimmedTextOf(told?.message)
  if (sentence) return sentence
  // A status of 0 means that no HTTP answer came, so the error's own message says more than a
  // number would.
  return status > 0 ? `Failed to read URL (HTTP ${status}).` : message || 'Failed to read URL.'
}

export function citationChipFromPage(page: WebReaderDocument, id: string): ContextChip {
  const { url, finalUrl, origin, title, contentType, sourceKind, text, excerpt, fetchedAtMs } = page
  // A blank title falls back to the origin. The chip's label is cut to `LONGEST_LABEL`, while
  // `meta.title` keeps it in full.
  const label = title.trim() || origin
  return {
    id,
    kind: 'citation',
    label: label.slice(0, LONGEST_LABEL),
    detail: url,
    refId: url,
    meta: {
      source: 'web-reader',
      url,
      finalUrl,
      origin,
      title: label,
      contentType,
      sourceKind,
      text,
      excerpt,
      fetchedAtMs: String(fetchedAtMs),
      untrustedSource: 'true',
    },
  }
}
