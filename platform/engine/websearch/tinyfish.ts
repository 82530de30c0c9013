/*
 * Asks TinyFish by a GET with the query in the address and the key in a header.
 */
import { Schema } from 'effect'
import { reader, resultCount, type SearchService } from './search-service.ts'

const Answer = Schema.Struct({
  results: Schema.Array(Schema.Struct({ title: Schema.String, url: Schema.String, snippet: Schema.String })),
})

export const tinyfish: SearchService = {
  id: 'tinyfish',
  name: 'TinyFish',
  url: 'https://api.search.tinyfish.ai',
  // No count is sent along, so `read` cuts the list to `resultCount` itself.
  request: (url, query, key) =>
    new Request(`${url}?${new URLSearchParams({ query })}`, { headers: { 'x-api-key': key } }),
  read: reader(Answer, ({ results }) =>
    results.slice(0, resultCount).map(({ title, url, snippet }) => ({ title, url, text: snippet })),
  ),
}
