import type { ChatTemplate } from './chat-template.ts'
import { sampleCalls, sampleTool } from './sample-chats.ts'

/** How a family of models marks what isn't meant for the person. */
export interface AnswerMarks {
  /** Around a thought. */
  readonly thinking: string
  readonly thought: string
  /** With these a call begins. None for a model that writes calls as the program reads them. */
  readonly calls: readonly string[]
  /** Calls are JSON, and some models leave out the marks around it. */
  readonly hasJsonCalls: boolean
  /** They stand around words and say nothing. */
  readonly empty: readonly string[]
  /** Ends the answer where the model has no token for that. */
  readonly end?: string
}

const thoughtMarks = [
  ['[THINK]', '[/THINK]'],
  ['<|channel|>analysis<|message|>', '<|end|>'],
  ['<|channel>thought', '<channel|>'],
  ['<|START_THINKING|>', '<|END_THINKING|>'],
  ['<|inner_prefix|>', '<|inner_suffix|>'],
  ['Here are my reasoning steps:', '[BEGIN FINAL RESPONSE]'],
] as const

/** Some models name a channel for everything that they say. The beginning of a turn may stand before it, or in the prompt. */
const channels = {
  calls: ['<|start|>assistant to=', '<|start|>assistant<|channel|>commentary to=', '<|channel|>commentary to='],
  empty: ['final', 'commentary']
    .flatMap((name) => [`<|start|>assistant<|channel|>${name}<|message|>`, `<|channel|>${name}<|message|>`])
    .concat('<|end|>'),
}

/** Of LFM2, Granite 3 and Phi 4, Phi 4 mini, and MiniCPM5, whose templates write no calls. */
const unwrittenMarks = ['<|tool_call_start|>', '<|tool_call|>', 'functools[', '<function name="']

const emptyMarks = [
  ...['<|python_tag|>', '<|START_RESPONSE|>', '<|END_RESPONSE|>', '<|START_TEXT|>', '<|END_TEXT|>'],
  '[END FINAL RESPONSE]',
]

export function readMarks(template: ChatTemplate): AnswerMarks {
  const { source } = template
  const [thinking, thought] = thoughtMarks.find(([mark]) => source.includes(mark)) ?? ['<think>', '</think>']
  const hasChannels = source.includes('<|channel|>')
  const written = writtenCall(template, thought)
  return {
    thinking,
    thought,
    calls: [
      ...marksIn(written),
      ...(template.writesCalls ? [] : unwrittenMarks),
      ...(hasChannels ? channels.calls : []),
    ],
    hasJsonCalls: /\{\s*"name"\s*:\s*"$/.test(written),
    empty: [...(hasChannels ? channels.empty : []), ...emptyMarks.filter((mark) => source.includes(mark))],
  }
}

function marksIn(written: string): string[] {
  if (written.includes('<tool_call>')) return written.includes('<function=') ? ['<function='] : []
  const [mark] = /^(<[^>]*>|\[\w+\]|\S+)/.exec(written) ?? []
  return mark && !/^\[?\s*\{/.test(written) ? [mark] : []
}

/** Lets the template write a call: what stands before the tool's name. */
function writtenCall(template: ChatTemplate, thought: string): string {
  try {
    const asked = { messages: [{ role: 'user', content: 'Hello' }], tools: [sampleTool], settings: {} }
    const prompt = template.render(asked)
    const called = template.render({ ...asked, messages: [...asked.messages, sampleCalls('value')] }, false)
    let start = 0
    while (start < prompt.length && prompt[start] === called[start]) start++
    const name = called.indexOf(sampleTool.function.name, start)
    if (name < 0) return ''
    // Both may go on with a mark of their own.
    const begun = called.slice(0, start).search(/<[^<>]*$/)
    return called
      .slice(begun < 0 ? start : begun, name)
      .replace(thought, '')
      .trim()
  } catch {
    return '' // it knows no tools
  }
}
