/*
 * Checks how large the fixed beginning of a prompt is for a local model, at several sizes of
 * context window. One app and one scripted model serve all sizes: each round sets the size,
 * submits a prompt in a new conversation and reads the request that reached the model. A value
 * over its limit is reported beside it and doesn't fail the run.
 */
import path from 'node:path'
import { launchApp } from '#platform/shell/testing.ts'
import type { ShellPage } from '#platform/shell/types.ts'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import type { Figure } from './figure.ts'

const script = path.join(import.meta.dirname, '../main/program/entry/main.ts')
const charactersOfToken = 4
/** By the size of the model's window. */
const limits = new Map([
  [8192, 1500],
  [32_768, 2500],
  [65_536, 2700],
])

/** Rules and tools, which a model on this computer reads before the first prompt of a conversation. */
export async function measureLocalPrompt(): Promise<Figure[]> {
  const model = await startChatModelPeer({ answers: Array.from(limits, () => ['Hello.']) })
  const app = await launchApp({ script, env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  try {
    const { page } = await app.firstWindow()
    const figures: Figure[] = []
    for (const [contextTokens, limit] of limits) {
      await askAnew(page, contextTokens)
      // Requests are counted from 1 and each round adds one figure, so the second round reads
      // request 2. This holds as long as a prompt causes a single request.
      const { messages, tools } = (await model.request(figures.length + 1)).body
      // The user's text is left out. With 4 characters to a token, 6,000 characters count as 1,500
      // tokens.
      const characters = JSON.stringify([messages.filter(({ role }) => role === 'system'), tools]).length
      figures.push({
        what: `Beginning of a local prompt, ${contextTokens}`,
        unit: 'tokens',
        value: characters / charactersOfToken,
        reference: { what: 'at most', value: limit },
      })
    }
    return figures
  } finally {
    await app.close()
    await model.close()
  }
}

const askAnew = (page: ShellPage, contextTokens: number) =>
  page.run(`(async () => {
    await VantrelDesktop.ide.invoke('ideSetPrefs', { localModelQwen4ContextTokens: ${contextTokens} })
    await new Promise((resolve) => {
      VantrelDesktop.agent.onEvent(({ kind }) => kind === 'ended' && resolve())
      VantrelDesktop.agent.postMessage({ method: 'submit', conversationId: 'of ${contextTokens}', text: 'Plan the roof of the shed' })
    })
  })()`)
