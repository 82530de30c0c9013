import type { Conversation } from './chat-request.ts'
import type { ChatTemplate } from './chat-template.ts'

/** How a family of models marks what isn't meant for the person. */
export interface AnswerMarks {
  /** Around a thought. */
  readonly thinking: string
  readonly thought: string
  /** With these a call begins. None for a model that writes calls as the program reads them. */
  readonly calls: readonly string[]
  /** They stand around words and say nothing. */
  readonly empty: readonly string[]
}

const thoughtMarks = [
  ['[THINK]', '[/THINK]'],
  ['<|channel|>analysis<|message|>', '<|end|>'],
  ['<|channel>thought', '<channel|>'],
] as const

/** Some models name a channel for everything that they say. The beginning of a turn may stand before it, or in the prompt. */
const channels = {
  calls: ['<|start|>assistant to=', '<|start|>assistant<|channel|>commentary to=', '<|channel|>commentary to='],
  empty: ['final', 'commentary']
    .flatMap((name) => [`<|start|>assistant<|channel|>${name}<|message|>`, `<|channel|>${name}<|message|>`])
    .concat('<|end|>'),
}

const sampleTool = 'sample_tool'
const sampleCall = { id: '000000001', type: 'function', function: { name: sampleTool, arguments: { key: 'value' } } }
const asked = [{ role: 'user', content: 'Hello' }]
/** One in which the model calls a tool. */
export const sampleConversation: Conversation = {
  messages: [...asked, { role: 'assistant', content: '', tool_calls: [sampleCall] }],
  tools: [{ type: 'function', function: { name: sampleTool, description: '', parameters: {} } }],
  settings: {},
}

export function readMarks(template: ChatTemplate): AnswerMarks {
  const { source } = template
  const [thinking, thought] = thoughtMarks.find(([mark]) => source.includes(mark)) ?? ['<think>', '</think>']
  const hasChannels = source.includes('<|channel|>')
  const call = callMark(template, thought)
  return {
    thinking,
    thought,
    calls: [...(call ? [call] : []), ...(hasChannels ? channels.calls : [])],
    empty: [...(hasChannels ? channels.empty : []), ...(source.includes('<|python_tag|>') ? ['<|python_tag|>'] : [])],
  }
}

/** Lets the template write a call: what stands before the tool's name begins with the mark. */
function callMark(template: ChatTemplate, thought: string): string | undefined {
  try {
    const prompt = template.render({ ...sampleConversation, messages: asked })
    const called = template.render(sampleConversation, false)
    let start = 0
    while (start < prompt.length && prompt[start] === called[start]) start++
    const name = called.indexOf(sampleTool, start)
    if (name < 0) return
    // Both may go on with a mark of their own.
    const begun = called.slice(0, start).search(/<[^<>]*$/)
    const written = called
      .slice(begun < 0 ? start : begun, name)
      .replace(thought, '')
      .trim()
    return written.includes('<tool_call>') ? undefined : /^(<[^>]*>|\[\w+\]|\S+)/.exec(written)?.[0]
  } catch {
    return undefined // it knows no tools
  }
}
