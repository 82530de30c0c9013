/*
 * Describes Exa to the shared search code: a query becomes a POST with the key in `x-api-key`, and
 * the decoded answer becomes a list of results.
 */
import { Schema } from 'effect'
import { post, reader, resultCount, type SearchService, textLength } from './search-service.ts'

/**
 * Title and text may be absent or null: the URL then serves as title, and the text is empty.
 */
const Answer = Schema.Struct({
  results: Schema.Array(
    Schema.Struct({
      title: Schema.optional(Schema.NullOr(Schema.String)),
      url: Schema.String,
      text: Schema.optional(Schema.NullOr(Schema.String)),
    }),
  ),
})

export const exa: SearchService = {
  id: 'exa',
  name: 'Exa',
  url: 'https://api.exa.ai/search',
  request: (url, query, key) =>
    post(
      url,
      { 'x-api-key': key },
      { query, numResults: resultCount, contents: { text: { maxCharacters: textLength } } },
    ),
  read: reader(Answer, ({ results }) =>
    results.map(({ title, url, text }) => ({ title: title || url, url, text: text ?? '' })),
  ),
}
