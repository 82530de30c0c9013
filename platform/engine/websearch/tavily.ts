/*
 * Asks Tavily by a POST with a bearer key and hands on the `content` of each hit as its text.
 */
import { Schema } from 'effect'
import { post, reader, resultCount, type SearchService } from './search-service.ts'

/**
 * All three fields are required: one hit without a title fails the whole answer.
 */
const Answer = Schema.Struct({
  results: Schema.Array(Schema.Struct({ title: Schema.String, url: Schema.String, content: Schema.String })),
})

export const tavily: SearchService = {
  id: 'tavily',
  name: 'Tavily',
  url: 'https://api.tavily.com/search',
  request: (url, query, key) => post(url, { authorization: `Bearer ${key}` }, { query, max_results: resultCount }),
  read: reader(Answer, ({ results }) => results.map(({ title, url, content }) => ({ title, url, text: content }))),
}
