/*
 * Passes a query to the search provider and lists the results as numbered text. Permission comes
 * first, so a refused query never reaches the provider, and a provider's failure becomes a refusal
 * with its message.
 */
import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition, WebSearchAnswer } from '../contract/plugin.ts'
import type { EngineParts } from '../parts.ts'
import { refusal } from './refusal.ts'

const Input = Schema.Struct({ query: Schema.String })

export const websearchTool = ({
  permission,
  websearch,
}: Pick<EngineParts, 'permission' | 'websearch'>): ToolDefinition => ({
  name: 'websearch',
  description: 'Searches the web.',
  options: { readOnly: true },
  input: Input,
  execute: Effect.fnUntraced(function* ({ query }: typeof Input.Type, { sessionID }: ToolContext) {
    yield* permission.assert({ sessionID, action: 'websearch', resources: [query], save: ['*'] })
    const { results } = yield* Effect.mapError(websearch.search(query), (error) => refusal(messageOf(error)))
    // Without results the joined text is empty, and the sentence takes its place.
    return { content: results.map(show).join('\n\n') || `Nothing was found for "${query}".` }
  }),
})

/**
 * Counts from 1, and leaves out an empty `url` or `text` instead of showing a blank line.
 */
const show = ({ title, url, text }: WebSearchAnswer['results'][number], index: number) =>
  [`${index + 1}. ${title}`, url, text].filter(Boolean).join('\n')

/** Providers of plugins may fail with anything. */
const messageOf = (error: unknown) =>
  (error as { message?: string } | undefined)?.message || `The search failed: ${error}`
