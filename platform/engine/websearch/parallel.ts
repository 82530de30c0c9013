/*
 * Asks Parallel by a POST and joins the excerpts of each hit into one text.
 */
import { Schema } from 'effect'
import { post, reader, resultCount, type SearchService, textLength } from './search-service.ts'

const version = 'search-extract-2025-10-10'

/**
 * Excerpts `a` and `b` become a text of two lines; null or absent ones become an empty text.
 */
const Answer = Schema.Struct({
  results: Schema.Array(
    Schema.Struct({
      title: Schema.optional(Schema.NullOr(Schema.String)),
      url: Schema.String,
      excerpts: Schema.optional(Schema.NullOr(Schema.Array(Schema.String))),
    }),
  ),
})

export const parallel: SearchService = {
  id: 'parallel',
  name: 'Parallel',
  url: 'https://api.parallel.ai/v1beta/search',
  // The query goes out twice, as the objective and as the sole entry of the search queries.
  request: (url, query, key) =>
    post(
      url,
      { 'x-api-key': key, 'parallel-beta': version },
      {
        objective: query,
        search_queries: [query],
        max_results: resultCount,
        excerpts: { max_chars_per_result: textLength },
      },
    ),
  read: reader(Answer, ({ results }) =>
    results.map(({ title, url, excerpts }) => ({ title: title || url, url, text: (excerpts ?? []).join('\n') })),
  ),
}
