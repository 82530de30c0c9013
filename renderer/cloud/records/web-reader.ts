/*
 * Declares the shapes of requests to read pages or search the web, of the answers, and of what a
 * call cost. Nothing here fetches a page or merges the two spellings of a name; that is left to
 * the code that uses the schemas. The mark `untrustedSource` admits only `true`, so a record that
 * says `false` doesn't pass. Both responses carry that mark and one billing record.
 */
import { Schema } from 'effect'
import { flag, number, text, texts } from '#shared/json/schemas.ts'

/** Web pages that the cloud reads and finds. Their texts come from strangers. */

const untrusted = Schema.Literal(true)

/** Five ways to explain a page. */
export const FivePerspectives = Schema.Struct({
  title: text,
  url: text,
  origin: text,
  untrustedSource: untrusted,
  suggestedVisualTool: Schema.Literal('html_render'),
  perspectives: Schema.Array(
    Schema.Struct({
      id: Schema.Literals(['eli5', 'executive_brief', 'technical_breakdown', 'critical_review', 'interactive_visual']),
      title: text,
      focus: text,
      promptHint: text,
    }),
  ),
})
export interface FivePerspectives extends Schema.Schema.Type<typeof FivePerspectives> {}

/**
 * The mark is optional here, unlike in a search result or a response, so its absence says nothing
 * about where the text came from. The bare `text` entry is a field of that name that uses the
 * imported schema.
 */
export const WebReaderDocument = Schema.Struct({
  /** As it was asked for. */
  url: text,
  finalUrl: text,
  origin: text,
  title: text,
  contentType: text,
  sourceKind: Schema.Literals(['exa', 'html', 'arxiv', 'pdf', 'text']),
  text,
  excerpt: text,
  charCount: Schema.optional(number),
  truncated: Schema.optional(flag),
  publishedDate: Schema.optional(text),
  author: Schema.optional(text),
  arxivId: Schema.optional(text),
  untrustedSource: Schema.optional(untrusted),
  fetchedAtMs: number,
  fivePerspectives: Schema.optional(FivePerspectives),
})
export interface WebReaderDocument extends Schema.Schema.Type<typeof WebReaderDocument> {}

/** Money is in millionths of a US dollar, the markup in hundredths of a percent. */
export const WebReaderBilling = Schema.Struct({
  model: Schema.Literals(['exa/search', 'exa/contents', 'direct/html', 'direct/pdf']),
  provider: Schema.Literals(['exa', 'direct']),
  upstreamUsdMicros: number,
  retailUsdMicros: number,
  markupBps: number,
})
/**
 * In these units an `upstreamUsdMicros` of 5,000 is half a cent and a `markupBps` of 2,000 is 20
 * percent. The schema doesn't check that the three numbers agree.
 */
export interface WebReaderBilling extends Schema.Schema.Type<typeof WebReaderBilling> {}

// Agents write requests, too, and spell the names in either way.

export const WebContentsRequest = Schema.Struct({
  url: Schema.optional(text),
  urls: Schema.optional(texts),
  maxCharacters: Schema.optional(number),
  max_characters: Schema.optional(number),
  preferDirect: Schema.optional(flag),
  prefer_direct: Schema.optional(flag),
  explain5Ways: Schema.optional(flag),
  explain_5_ways: Schema.optional(flag),
})
/**
 * No field is required, so an empty record passes, and so does one whose two spellings disagree.
 * The code that handles a request has to settle which one wins and whether a page was named at
 * all.
 */
export interface WebContentsRequest extends Schema.Schema.Type<typeof WebContentsRequest> {}

/**
 * The billing covers the call as a whole, not each document.
 */
export const WebContentsResponse = Schema.Struct({
  documents: Schema.Array(WebReaderDocument),
  billing: WebReaderBilling,
  untrustedSource: untrusted,
  fetchedAtMs: number,
})
export interface WebContentsResponse extends Schema.Schema.Type<typeof WebContentsResponse> {}

/**
 * Only `query` is required. `type`, `category` and the dates are plain texts, so an unknown word
 * or a malformed date passes here.
 */
export const WebSearchRequest = Schema.Struct({
  query: text,
  numResults: Schema.optional(number),
  num_results: Schema.optional(number),
  type: Schema.optional(text),
  category: Schema.optional(text),
  allowedDomains: Schema.optional(texts),
  allowed_domains: Schema.optional(texts),
  include_domains: Schema.optional(texts),
  blockedDomains: Schema.optional(texts),
  blocked_domains: Schema.optional(texts),
  exclude_domains: Schema.optional(texts),
  startPublishedDate: Schema.optional(text),
  start_published_date: Schema.optional(text),
  endPublishedDate: Schema.optional(text),
  end_published_date: Schema.optional(text),
  highlights: Schema.optional(flag),
  maxCharacters: Schema.optional(number),
  max_characters: Schema.optional(number),
})
export interface WebSearchRequest extends Schema.Schema.Type<typeof WebSearchRequest> {}

/**
 * Each result must carry the mark itself and so keeps it when taken out of the list. `text` and
 * `highlights` are optional, so a result may have no content of the page.
 */
export const WebSearchResponse = Schema.Struct({
  query: text,
  results: Schema.Array(
    Schema.Struct({
      title: text,
      url: text,
      origin: text,
      publishedDate: Schema.optional(text),
      author: Schema.optional(text),
      highlights: Schema.optional(texts),
      text: Schema.optional(text),
      untrustedSource: untrusted,
      fetchedAtMs: number,
    }),
  ),
  searchTimeMs: number,
  billing: WebReaderBilling,
  untrustedSource: untrusted,
  fetchedAtMs: number,
})
export interface WebSearchResponse extends Schema.Schema.Type<typeof WebSearchResponse> {}
