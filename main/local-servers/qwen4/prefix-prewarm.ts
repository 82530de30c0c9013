import { engineNames, modelFetch } from '#platform/engine/index.ts'
import { normalizeQwen4ReasoningEffort } from '../protocol/qwen4-limits.ts'
import { expectedModel, type ServedModel } from './served-model.ts'

/** How the prompts of the next turn will begin. A server that reads something else does it for nothing. */
export interface PromptOpening {
  readonly system: string
  /** As the person has chosen it. */
  readonly reasoningEffort?: string
  readonly tools?: readonly unknown[]
  /** What will read it. Without it that is Qwen4. */
  readonly model?: ServedModel
}

/** It takes a look at the working folder; undefined as long as nobody knows. */
export type PromptPrefix = PromptOpening | Promise<PromptOpening | undefined>

/** A computer without a graphics card reads a long prompt for about a minute. A turn that begins meanwhile goes first. */
export const readingLimitMs = 120_000

const headers = {
  'content-type': 'application/json',
  'x-vantrel-client': engineNames.clientID,
  'x-vantrel-prewarm': '1',
}
const usualModel = 'qwen4-35b-a3b'
/** Makes a server without a prewarm of its own read the prompt, and next to nothing else. Every make understands it. */
const oneToken = { max_tokens: 1, temperature: 0, stream: true }

/** Lets a server read a beginning ahead of time, and gives its answer. */
export async function prewarmPrefix(root: string, prefix: PromptPrefix, signal: AbortSignal): Promise<Response> {
  const opening = await prefix
  if (!opening) throw new Error('Nobody knows yet how the next prompt begins.')
  const { reasoningEffort, system } = opening
  const { foreign, takesTools } = opening.model ?? expectedModel
  const model = foreign?.name ?? usualModel
  const tools = takesTools ? opening.tools : undefined
  const effort = reasoningEffort === undefined ? undefined : normalizeQwen4ReasoningEffort(reasoningEffort)
  const post = async (path: string, body: object) => {
    const response = await modelFetch(root + path, { method: 'POST', headers, body: JSON.stringify(body), signal })
    // The connection stays open for the turn when the answer was read.
    await response.arrayBuffer()
    return response
  }
  const messages = [{ role: 'system', content: system }]
  if (!foreign) {
    const answer = await post('/v1/prefix/prewarm', { model, reasoning_effort: effort, messages, tools })
    if (![404, 405, 501].includes(answer.status)) return answer
  }
  const question = [...messages, { role: 'user', content: 'Ready.' }]
  return post('/v1/chat/completions', { model, messages: question, tools, ...oneToken })
}
