/*
 * Builds the text of two samples, a curl command from the playground's draft and a client script
 * from a model and tier; both get the model's name from `modelOnTier`.
 */
import type { MeshPrivacyTier } from '../../cloud/contract/mesh-records.ts'
import { modelOnTier } from '../completion.ts'
import type { PlaygroundDraft } from '../page-shape.ts'

/** How a person's own programs ask the network. They have the key in `VANTREL_API_KEY`. */

const PROMPT_LENGTH = 64

/** The prompt of the playground, for a command line. */
export function curlSample(address: string, { prompt, temperature, maxTokens, ...name }: PlaygroundDraft): string {
  // The cut comes first, then each line break with the blanks around it becomes one space.
  const content = prompt.slice(0, PROMPT_LENGTH).replace(/\s*\n\s*/g, ' ')
  const body = `{
    "model": ${JSON.stringify(modelOnTier(name))},
    "temperature": ${temperature},
    "max_tokens": ${maxTokens},
    "messages": [{"role": "user", "content": ${JSON.stringify(content)}}]
  }`
  // The body stands in single quotes for the shell, so a quote within it must close, escape and
  // reopen them: `it's` becomes `it'\''s`.
  return `curl ${address}/chat/completions \\
  -H "Authorization: Bearer $VANTREL_API_KEY" \\
  -H "Content-Type: application/json" \\
  -d '${body.replaceAll("'", String.raw`'\''`)}'`
}

export const clientSample = (address: string, model: string, tier: MeshPrivacyTier): string =>
  `import OpenAI from "openai"

const client = new OpenAI({
  apiKey: process.env.VANTREL_API_KEY,
  baseURL: "${address}",
})

const response = await client.chat.completions.create({
  model: "${modelOnTier({ model, tier })}",
  messages: [{ role: "user", content: "Hello mesh" }],
})`
