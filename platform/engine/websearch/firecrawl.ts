/*
 * Asks Firecrawl by a POST with a bearer key and turns the hits under `data.web` into the common
 * results.
 */
import { Schema } from 'effect'
import { post, reader, resultCount, type SearchService } from './search-service.ts'

/**
 * An answer without `web` still decodes and gives no results, but a null there or as a title makes
 * decoding throw.
 */
const Answer = Schema.Struct({
  data: Schema.Struct({
    web: Schema.optional(
      Schema.Array(
        Schema.Struct({
          title: Schema.optional(Schema.String),
          url: Schema.String,
          description: Schema.optional(Schema.String),
        }),
      ),
    ),
  }),
})

export const firecrawl: SearchService = {
  id: 'firecrawl',
  name: 'Firecrawl',
  url: 'https://api.firecrawl.dev/v2/search',
  request: (url, query, key) => post(url, { authorization: `Bearer ${key}` }, { query, limit: resultCount }),
  read: reader(Answer, ({ data }) =>
    (data.web ?? []).map(({ title, url, description }) => ({ title: title || url, url, text: description ?? '' })),
  ),
}
