import { StringDecoder } from 'node:string_decoder'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

/** One thing that has happened in a session. */
export type Update = JsonRecord & { readonly sessionUpdate: string }

interface Terminal {
  /** The tool call that shows it. */
  toolCallId?: string
  /** What it has said before any did. */
  early: string
  readonly decoder: StringDecoder
}

/**
 * Says in the words of the protocol's first generation what an agent of the second tells, so that nobody else needs to
 * know both. What the first has itself stays as it is. One for each agent, since an update can continue an earlier one.
 */
export class UpdateTranslator {
  readonly #tools = new Set<string>()
  readonly #messages = new Set<unknown>()
  readonly #terminals = new Map<string, Terminal>()
  /** Of programs that have ended in the terminal of a tool call. */
  readonly #exitCodes = new Map<string, number>()

  translate(update: Update): readonly Update[] {
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
      case 'agent_thought_chunk':
        if (update.messageId) this.#messages.add(update.messageId)
        return [update]
      case 'agent_message':
      case 'agent_thought':
        // A whole message also comes when all its pieces have.
        return this.#messages.has(update.messageId) ? [] : [update]
      case 'state_update':
        if (update.state === 'idle') this.#messages.clear()
        return [update]
      case 'plan_update':
        return [flattenPlan(update)]
      case 'tool_call':
      case 'tool_call_update':
      case 'tool_call_content_chunk':
        return this.#translateTool(update)
      case 'terminal_update':
      case 'terminal_output_chunk':
        return this.#translateTerminal(update)
      case 'notice':
        return [normalizeNoticeUpdate(update)]
      case 'prompt_suggestions_update':
        return [normalizePromptSuggestionsUpdate(update)]
      default:
        return [update]
    }
  }

  #translateTool(update: Update): Update[] {
    const toolCallId = trimmedTextOf(update.toolCallId)
    if (!toolCallId) return [update]
    const isNew = !this.#tools.has(toolCallId)
    this.#tools.add(toolCallId)
    const said: Update[] = []
    const content = listOf([update.content].flat(), recordOf)
    for (const terminalId of content.map(terminalOf)) {
      if (!terminalId) continue
      const terminal = this.#terminal(terminalId)
      terminal.toolCallId = toolCallId
      if (terminal.early) said.push(outputChunk(toolCallId, terminal.early))
      terminal.early = ''
    }
    const told = { ...update, ...(content.length > 0 && { content: content.map(flattenDiff) }), ...this.#endOf(update) }
    const isCall = update.sessionUpdate === 'tool_call'
    return [...(isNew && !isCall ? [{ ...told, sessionUpdate: 'tool_call' }] : []), told, ...said]
  }

  /** The end of a program belongs to the end of its tool call, unless that tells its own. */
  #endOf({ toolCallId, rawOutput, status }: Update) {
    const exitCode = status === 'completed' ? this.#exitCodes.get(String(toolCallId)) : undefined
    const output = recordOf(rawOutput)
    if (exitCode === undefined || (rawOutput && !output)) return {}
    return { rawOutput: { exitCode, ...output } }
  }

  #translateTerminal(update: Update): Update[] {
    const terminal = this.#terminal(String(update.terminalId))
    const { toolCallId } = terminal
    const exitCode = numberOf(recordOf(update.exitStatus)?.exitCode)
    if (toolCallId && exitCode !== undefined) this.#exitCodes.set(toolCallId, exitCode)
    const isPiece = update.sessionUpdate === 'terminal_output_chunk'
    const data = textOf(isPiece ? update.data : recordOf(update.output)?.data)
    if (data === undefined) return []
    const text = decode(data, isPiece ? terminal.decoder : new StringDecoder())
    if (!toolCallId) terminal.early = isPiece ? terminal.early + text : text
    else if (isPiece) return [outputChunk(toolCallId, text)]
    else return [{ sessionUpdate: 'tool_call_update', toolCallId, rawOutput: { output: text } }]
    return []
  }

  #terminal(id: string): Terminal {
    const known = this.#terminals.get(id)
    if (known) return known
    const terminal: Terminal = { early: '', decoder: new StringDecoder() }
    this.#terminals.set(id, terminal)
    return terminal
  }
}

/** The same for a request for permission. What the agent says of it replaces what the tool call is called. */
export function translatePermission(params: unknown): JsonRecord {
  const { description, subject, title, ...request } = recordOf(params) ?? {}
  if (request.toolCall) return request
  const { type, toolCall, toolCallId, ...about } = recordOf(subject) ?? {}
  const call = type === 'command' ? { toolCallId, rawInput: about } : recordOf(toolCall)
  return { ...request, toolCall: { ...call, ...(trimmedTextOf(title) && { title }) } }
}

/** Some agents call the title of a notice its message. */
export function normalizeNoticeUpdate(update: Update): Update {
  const title = textOf(update.title) || textOf(update.message)
  if (!title) return update
  const { description, sessionUpdate } = update
  return { sessionUpdate, severity: textOf(update.severity) ?? 'info', title, description, ...metaOf(update) }
}

/** Gives each suggested prompt the text by which people choose it. One that can't be shown as text is left out. */
export function normalizePromptSuggestionsUpdate(update: Update): Update {
  if (!Array.isArray(update.suggestions)) return update
  const suggestions = listOf(update.suggestions, (suggestion) => {
    const { prompt, ...rest } = recordOf(suggestion) ?? {}
    const labels = Array.isArray(prompt) ? prompt.map((block) => labelOf(recordOf(block) ?? {})) : []
    const text = labels.join('').replace(/\s+/g, ' ').trim()
    return text && !labels.includes(undefined) ? { prompt, text, ...metaOf(rest) } : undefined
  })
  const { sessionUpdate } = update
  return { sessionUpdate, suggestions, withdrawn: suggestions.length === 0, transient: true, ...metaOf(update) }
}

function labelOf({ name, text, title, type, uri }: JsonRecord): string | undefined {
  if (type === 'text') return textOf(text)
  return type === 'resource_link' ? [name, title, uri].map(trimmedTextOf).find(Boolean) : undefined
}

function metaOf({ _meta }: JsonRecord) {
  const meta = recordOf(_meta)
  return meta && { _meta: meta }
}

const terminalOf = ({ type, terminalId }: JsonRecord) => (type === 'terminal' ? textOf(terminalId) : undefined)

const outputChunk = (toolCallId: string, data: string): Update => ({
  sessionUpdate: 'terminal_output_chunk',
  toolCallId,
  data,
})

/** Bytes in base64, by the protocol; some agents send the text itself. */
function decode(data: string, decoder: StringDecoder): string {
  const bytes = Buffer.from(data, 'base64')
  return bytes.toString('base64') === data ? decoder.write(bytes) : data
}

function flattenDiff(content: JsonRecord): JsonRecord {
  const [change] = listOf(content.changes, recordOf)
  if (content.type !== 'diff' || !change) return content
  return { type: 'diff', path: change.path, patch: recordOf(content.patch)?.text }
}

function flattenPlan(update: Update): Update {
  const plan = recordOf(update.plan)
  if (!plan) return { ...update, sessionUpdate: 'plan' }
  const { content, entries, path } = plan
  return { sessionUpdate: 'plan', entries, markdown: content, filePath: path }
}
