import { Template } from '@huggingface/jinja'
import { type AnswerMarks, readMarks, sampleConversation } from './answer-marks.ts'
import { type Conversation, RequestError } from './chat-request.ts'

/** For models that bring no template: the most common form. */
const CHATML = `{% for message in messages %}<|im_start|>{{ message.role }}
{{ message.content }}<|im_end|>
{% endfor %}{% if add_generation_prompt %}<|im_start|>assistant
{% endif %}`

/** Stands for the first user message, which nobody has written yet. */
const UNWRITTEN = 'unwritten-message'

/** Writes a conversation as the text that the model was trained to continue. */
export class ChatTemplate {
  readonly source: string
  readonly marks: AnswerMarks
  readonly #template: Template
  readonly #specialTokens: Record<string, string>
  /** Some templates join the arguments of a call to their text, and need them as one. */
  readonly #joinsArguments: boolean = false

  constructor(source: string | undefined, specialTokens: { bos_token: string; eos_token: string }) {
    this.source = source ?? CHATML
    this.#template = new Template(this.source)
    this.#specialTokens = specialTokens
    this.marks = readMarks(this)
    try {
      this.#joinsArguments = this.render(sampleConversation, false).includes('[object ')
    } catch {
      // It knows no tools.
    }
  }

  /** How the model can be told to think: by `enable_thinking`, or not at all. */
  get thinkingControl() {
    if (this.source.includes('enable_thinking')) return 'enable_thinking'
    return this.source.includes('<think>') ? 'always' : 'none'
  }

  render({ tools, settings, ...conversation }: Conversation, add_generation_prompt = true): string {
    const messages = this.#joinsArguments ? conversation.messages.map(withJoinedArguments) : conversation.messages
    try {
      return this.#template.render({ ...this.#specialTokens, ...settings, messages, tools, add_generation_prompt })
    } catch (error) {
      throw new RequestError(400, `The model's chat template refuses this conversation: ${(error as Error).message}`)
    }
  }

  /** The text before the first user message. Many templates refuse a conversation without one, so one is cut off. */
  renderOpening({ messages, ...rest }: Conversation): string {
    const text = this.render({ ...rest, messages: [...messages, { role: 'user', content: UNWRITTEN }] }, false)
    return text.slice(0, text.lastIndexOf(UNWRITTEN))
  }
}

function withJoinedArguments(message: Conversation['messages'][number]) {
  if (!Array.isArray(message.tool_calls)) return message
  const calls = message.tool_calls.map((call) => {
    const { arguments: given } = call.function
    return { ...call, function: { ...call.function, arguments: JSON.stringify(given) } }
  })
  return { ...message, tool_calls: calls }
}
