import type { Answer, ChatRequest } from './chat-model.ts'

/**
 * What a model says that does as it is told: it repeats a word, reads the file that a prompt names and says a value of it,
 * or solves the practice task of `tbench.fixture.ts`. Goes into `aside` of a chat-model peer.
 */
export function answerHelpfully({ body: { messages } }: ChatRequest): Answer {
  const asked = textOf(messages.findLast(({ role }) => role === 'user'))
  const hasActed = messages.at(-1).role === 'tool'
  if (asked.includes('answer.txt')) {
    return hasActed ? ['Done.'] : [{ call: 'shell', input: { command: 'echo done > answer.txt' } }]
  }
  const [, word] = /Reply with (?:exactly:|the single word) ([\w-]+)/.exec(asked) ?? []
  if (word) return [word]
  const [, name] = /the exact (?:value of )?([A-Z_]+)/.exec(asked) ?? []
  if (!name) return ['READY']
  const [, file] = /Read (\S+) /.exec(asked) ?? []
  if (file && !hasActed) return [{ call: 'read', input: { path: file } }]
  const value = new RegExp(`${name}=([\\w-]+)`).exec(messages.map(textOf).join('\n'))?.[1]
  return [value ?? 'It is not there.']
}

const textOf = (message: ChatRequest['body']['messages'][number] | undefined): string =>
  JSON.stringify(message?.content)
