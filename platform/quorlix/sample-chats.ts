/*
 * Builds short chats, with and without tool calls, and pairs each with the texts that its prompt
 * has to show to the model. The chats grow from two common beginnings, one that ends with a
 * question and one that ends with a tool's result.
 */
import type { Conversation } from './chat-request.ts'

/** As varied as tools are: templates pass with simpler ones and fail with those. */
export const sampleTool = {
  type: 'function',
  function: {
    name: 'sample_tool',
    description: 'A tool for samples',
    parameters: {
      type: 'object',
      properties: {
        key: { type: 'string', description: 'A key' },
        places: { type: 'array', items: { type: 'integer' } },
        either: { type: ['string', 'null'], description: 'A text or nothing' },
        any: { anyOf: [{ type: 'string' }, { type: 'object', properties: { items: { type: 'string' } } }] },
      },
      required: ['key'],
    },
  },
}

const says = (role: string, content: string) => ({ role, content })
/**
 * Each key makes one call, and its position ends its id: two keys give 000000000 and 000000001.
 * The arguments are an object, not JSON text.
 */
export const sampleCalls = (...keys: string[]) => ({
  ...says('assistant', ''),
  tool_calls: keys.map((key, at) => ({
    id: `00000000${at}`,
    type: 'function',
    function: { name: sampleTool.function.name, arguments: { key, places: [1] } },
  })),
})
/**
 * The position must be that of the call it answers, or the ids don't match.
 */
const result = (content: string, at = 0) => ({ ...says('tool', content), tool_call_id: `00000000${at}` })

const asked = [says('system', 'My rules'), says('user', 'My question')]
const answered = [...asked, sampleCalls('first value'), result('first result')]
/**
 * In the order of the messages, so the first two are all that the unanswered chat holds.
 */
const seen = ['My rules', 'My question', 'first value', 'first result']

/** Chats, and what the model has to see of each. */
export const sampleChats: readonly (Pick<Conversation, 'messages'> & { readonly needles: readonly string[] })[] = [
  { messages: asked, needles: seen.slice(0, 2) },
  { messages: answered, needles: seen },
  {
    messages: [
      ...asked,
      sampleCalls('first value', 'second value'),
      result('first result'),
      result('second result', 1),
    ],
    needles: [...seen, 'second value', 'second result'],
  },
  // Somebody goes on before there is an answer.
  { messages: [...asked, says('user', 'And this?')], needles: ['My rules', 'My question', 'And this?'] },
  { messages: [...answered, says('user', 'And this?')], needles: ['My rules', 'My question', 'And this?'] },
]
