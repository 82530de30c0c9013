/*
 * Plays a model that does what the prompt says: it writes the listed files one per request, then
 * says it is done. The module has two roles. Imported, it builds such prompts and forks itself
 * with the argument "model"; in that child, the code at the end starts the server and sends its
 * address back.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { type Answer, type ChatRequest, startChatModelPeer } from '#test/peers/chat-model.ts'

export interface WriteOrder {
  readonly name: string
  readonly content: string
}

/** The prompt for which the model writes the files, one after the other. To any other it says "Done." */
export const toWrite = (files: readonly WriteOrder[]) => `Write ${JSON.stringify(files)} now.`

/** It has a process of its own, so that its work isn't counted. */
export async function startObedientModel(): Promise<{ url: string; end: () => void }> {
  const model = fork(import.meta.filename, ['model'])
  const [url] = (await once(model, 'message')) as [string]
  return { url, end: () => void model.kill() }
}

function obey({ body: { messages } }: ChatRequest): Answer {
  const start = messages.findLastIndex(({ role, content }) => role === 'user' && ordersIn(content))
  const orders = ordersIn(messages[start]?.content) ?? []
  // The model keeps no state: tool results since the latest order tell how far it is. With three
  // files and one result, orders[1] is next; with three results there is none left.
  const done = messages.slice(start).filter(({ role }) => role === 'tool').length
  const next = orders[done]
  return next ? [{ call: 'write', input: { path: next.name, content: next.content } }] : ['Done.']
}

function ordersIn(content: unknown): WriteOrder[] | undefined {
  const text = typeof content === 'string' ? content : JSON.stringify(content)
  // Keeps a pasted megabyte from being parsed and searched for orders.
  if (text === undefined || text.length > 10_000) return
  const plain =
    typeof content === 'string'
      ? text
      : JSON.parse(text)
          .map((part: { text?: string }) => part.text)
          .join('')
  const [, orders] = /Write (\[.*\]) now\./s.exec(plain) ?? []
  return orders ? JSON.parse(orders) : undefined
}

if (process.argv[2] === 'model') {
  process.on('disconnect', () => process.exit())
  const { url } = await startChatModelPeer({ aside: obey })
  process.send?.(url)
}
