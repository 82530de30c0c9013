import type { Conversation } from './chat-request.ts'
import { sampleChats, sampleTool } from './sample-chats.ts'

/** Writes a conversation otherwise, for a template that would refuse it or leave something out. */
export type Change = (conversation: Conversation) => Conversation
type Message = Conversation['messages'][number]
type Fields = Readonly<Record<string, unknown>>
interface Call extends Fields {
  readonly function: { readonly name: string; readonly arguments: unknown }
}

/** Each list begins with the usual way and ends with the one that most templates take. */
const waysToTellTools: Change[][] = [[], [plainTools], [toolsAsText], [toolsAsVariable], [toolsInSystemMessage]]
const waysWithoutTools: Change[][] = [[withoutTools], [withoutTools, listForNone]]
const waysToTellWork: Change[][] = [
  [],
  [oneCallEach],
  [joinArguments],
  [oneCallEach, joinArguments],
  [callsInText],
  [resultsInText],
  [callsInText, resultsInText],
]
const waysToTellRules: Change[][] = [[], [rulesInText]]
const waysToTakeTurns: Change[][] = [[], [alternate]]

/**
 * Tries sample chats until the model would see all that was said in them. It takes tools when it would see those, too.
 * Nothing comes of a template that can't be used at all.
 */
export function findChanges(
  render: (conversation: Conversation) => string,
): { changes: readonly Change[]; takesTools: boolean } | undefined {
  for (const takesTools of [true, false]) {
    for (const tools of takesTools ? waysToTellTools : waysWithoutTools) {
      const ways = waysToTellWork.flatMap((work) =>
        waysToTellRules.flatMap((rules) => waysToTakeTurns.map((turns) => [...work, ...rules, ...turns, ...tools])),
      )
      const isAllSeen = (changes: Change[]) => seesAll(changes, takesTools, render)
      // What fails with all changes fails with fewer, too.
      const changes = isAllSeen(ways.at(-1)!) && ways.find(isAllSeen)
      if (changes) return { changes: refusesNone(render, changes) ? [...changes, listForNone] : changes, takesTools }
    }
  }
  return
}

/** Titles and summaries are asked for without tools. */
function refusesNone(render: (conversation: Conversation) => string, changes: Change[]): boolean {
  try {
    render(changed({ messages: sampleChats[0]!.messages, tools: null, settings: {} }, changes))
    return false
  } catch {
    return true
  }
}

function seesAll(changes: Change[], takesTools: boolean, render: (conversation: Conversation) => string): boolean {
  return sampleChats.every(({ messages, needles }) => {
    try {
      const text = render(changed({ messages, tools: [sampleTool], settings: {} }, changes))
      return [...needles, ...(takesTools ? [sampleTool.function.description] : [])].every((it) => text.includes(it))
    } catch {
      return false
    }
  })
}

export const changed = (conversation: Conversation, changes: readonly Change[]): Conversation =>
  changes.reduce((result, change) => change(result), conversation)

function withoutTools(conversation: Conversation): Conversation {
  return { ...conversation, tools: null }
}

/** Some templates go through the tools before they look whether there are any. */
function listForNone(conversation: Conversation): Conversation {
  return { ...conversation, tools: conversation.tools ?? [] }
}

/** Some templates need a description and exactly one type for each value. */
function plainTools(conversation: Conversation): Conversation {
  const tools = functionsOf(conversation)?.map((tool) => ({
    type: 'function',
    function: { ...tool, parameters: plainSchema(tool.parameters) },
  }))
  return { ...conversation, tools: tools ?? null }
}

function plainSchema(schema: unknown): Fields {
  const { anyOf, oneOf, ...own } = fieldsOf(schema)
  const choices = [anyOf ?? oneOf ?? []].flat().map(fieldsOf)
  const merged: Fields = { description: '', ...choices.find(({ type }) => type !== 'null'), ...own }
  const types = [merged.type ?? 'string'].flat()
  const properties = Object.entries(fieldsOf(merged.properties)).map(([name, value]) => [name, plainSchema(value)])
  return {
    ...merged,
    type: types.find((type) => type !== 'null') ?? 'string',
    ...(merged.properties !== undefined && { properties: Object.fromEntries(properties) }),
    ...(merged.items !== undefined && { items: plainSchema(merged.items) }),
  }
}

/** Some templates need each as JSON. */
function toolsAsText(conversation: Conversation): Conversation {
  return { ...conversation, tools: functionsOf(conversation)?.map((tool) => JSON.stringify(tool)) ?? null }
}

/** SmolLM3 looks for them there. */
function toolsAsVariable(conversation: Conversation): Conversation {
  const { tools } = toolsAsText(conversation)
  return { ...conversation, settings: { ...conversation.settings, xml_tools: tools } }
}

/** Phi 4 looks for them there. */
function toolsInSystemMessage(conversation: Conversation): Conversation {
  const functions = functionsOf(conversation)
  if (!functions) return conversation
  const { rules, others } = withRulesApart(conversation)
  const system = { role: 'system', content: '', ...rules, tools: JSON.stringify(functions) }
  return { ...conversation, messages: [system, ...others] }
}

const functionsOf = ({ tools }: Conversation) => tools?.map((tool) => fieldsOf(fieldsOf(tool).function))

const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {})

function withRulesApart({ messages }: Conversation) {
  const [first, ...others] = messages
  return first?.role === 'system' ? { rules: first, others } : { others: messages }
}

/** The system's text stands above the person's first words. */
function rulesInText(conversation: Conversation): Conversation {
  const { rules, others } = withRulesApart(conversation)
  const [first, ...later] = others
  if (!rules) return conversation
  const messages =
    first?.role === 'user'
      ? [{ ...first, content: `${rules.content}\n\n${first.content}` }, ...later]
      : [{ ...rules, role: 'user' }, ...others]
  return { ...conversation, messages }
}

const callsOf = (message: Message | undefined) => (message?.tool_calls ?? []) as readonly Call[]

/** Each becomes an answer of its own, with its result behind it: some templates write no more than one. */
function oneCallEach(conversation: Conversation): Conversation {
  const messages = conversation.messages.flatMap((message, at, all) => {
    const answer = message.role === 'tool' ? all.slice(0, at).findLast(({ role }) => role !== 'tool') : message
    const calls = callsOf(answer)
    if (calls.length < 2) return [message]
    if (message !== answer) return [] // It stands behind its call.
    const end = all.findIndex(({ role }, index) => index > at && role !== 'tool')
    const results = all.slice(at + 1, end < 0 ? undefined : end)
    return calls.flatMap((call, index) => [
      { ...(index > 0 ? { role: 'assistant', content: '' } : message), tool_calls: [call] },
      ...results.slice(index, index + 1 < calls.length ? index + 1 : undefined),
    ])
  })
  return { ...conversation, messages }
}

/** Some templates join the arguments of a call to their text, and need them as one. */
function joinArguments(conversation: Conversation): Conversation {
  const messages = conversation.messages.map((message) => {
    const calls = callsOf(message).map((call) => ({
      ...call,
      function: { ...call.function, arguments: JSON.stringify(call.function.arguments) },
    }))
    return calls.length > 0 ? { ...message, tool_calls: calls } : message
  })
  return { ...conversation, messages }
}

/** In the form that most models know. */
export function callsInText(conversation: Conversation): Conversation {
  const messages = conversation.messages.map((message) => {
    const calls = callsOf(message).map((call) => `<tool_call>\n${JSON.stringify(call.function)}\n</tool_call>`)
    const { tool_calls, ...rest } = message
    return calls.length > 0 ? { ...rest, content: [message.content, ...calls].filter(Boolean).join('\n') } : message
  })
  return { ...conversation, messages }
}

function resultsInText(conversation: Conversation): Conversation {
  const messages = conversation.messages.map((message) =>
    message.role === 'tool'
      ? { role: 'user', content: `<tool_response>\n${message.content}\n</tool_response>` }
      : message,
  )
  return { ...conversation, messages }
}

/** Some templates refuse a chat unless person and model speak in turns, and calls don't count as words. */
function alternate(conversation: Conversation): Conversation {
  const messages: Message[] = []
  let lastSpeaker: unknown
  for (const message of conversation.messages) {
    const last = messages.at(-1)
    const speaks = message.role === 'user' || (message.role === 'assistant' && callsOf(message).length === 0)
    if (speaks && message.role === last?.role && callsOf(last).length === 0) {
      messages[messages.length - 1] = { ...last, content: `${last.content}\n\n${message.content}` }
      continue
    }
    if (message.role === 'user' && lastSpeaker === 'user') messages.push({ role: 'assistant', content: 'I stopped.' })
    messages.push(message)
    if (speaks) lastSpeaker = message.role
  }
  return { ...conversation, messages }
}
