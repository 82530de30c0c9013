import { Template } from '@huggingface/jinja'
import { type AnswerMarks, readMarks } from './answer-marks.ts'
import { type Conversation, RequestError } from './chat-request.ts'
import { type Change, callsInText, changed, findChanges } from './template-changes.ts'

const CHATML_END = '<|im_end|>'

/** For models that bring no template: the most common form. */
const CHATML = `{% for message in messages %}<|im_start|>{{ message.role }}
{{ message.content }}${CHATML_END}
{% endfor %}{% if add_generation_prompt %}<|im_start|>assistant
{% endif %}`

/** Stands for the first user message, which nobody has written yet. */
const UNWRITTEN = 'unwritten-message'

type SpecialTokens = Readonly<Record<'bos_token' | 'eos_token', string>>

/**
 * Some files, such as those of Hermes, have a second template for agents. Where none can be used, the model is spoken to in
 * the most common form, which nearly all have met.
 */
export function templateOf(tokenizer: object | undefined, specialTokens: SpecialTokens): ChatTemplate {
  const sources: Readonly<Record<string, string | undefined>> = { ...tokenizer }
  const templates = ['chat_template', 'chat_template.tool_use'].flatMap((name) => {
    const source = sources[name]
    if (!source) return []
    try {
      const template = new ChatTemplate(source, specialTokens)
      return template.canTalk ? [template] : []
    } catch (error) {
      console.error(`The model's ${name} can't be read: ${(error as Error).message}`)
      return []
    }
  })
  return templates.find(({ takesTools }) => takesTools) ?? templates[0] ?? new ChatTemplate(undefined, specialTokens)
}

/** Writes a conversation as the text that the model was trained to continue. */
export class ChatTemplate {
  readonly source: string
  readonly marks: AnswerMarks
  /** False when it refuses all chats. */
  readonly canTalk: boolean
  /** False for a model that can only talk: it would never see them. */
  readonly takesTools: boolean
  /** False when it would leave out what the model has called. */
  readonly writesCalls: boolean
  readonly #template: Template
  readonly #specialTokens: SpecialTokens
  readonly #changes: readonly Change[]

  constructor(source: string | undefined, specialTokens: SpecialTokens) {
    this.source = source ?? CHATML
    // A tool may have a parameter of that name, which would hide the method. Hermes confuses the two the other way round.
    const readable = this.source.replaceAll('.items()', '|items').replaceAll('(json_spec|items)', '(json_spec.items)')
    this.#template = new Template(readable)
    this.#specialTokens = specialTokens
    const found = findChanges((conversation) => this.#write(conversation))
    const { changes, takesTools } = found ?? { changes: [], takesTools: false }
    this.canTalk = found !== undefined
    this.#changes = changes
    this.takesTools = takesTools
    this.writesCalls = !changes.includes(callsInText)
    this.marks = { ...readMarks(this), ...(source === undefined && { end: CHATML_END }) }
  }

  /** How the model can be told to think: by `enable_thinking`, or not at all. */
  get thinkingControl() {
    if (this.source.includes('enable_thinking')) return 'enable_thinking'
    return this.source.includes('<think>') ? 'always' : 'none'
  }

  render(conversation: Conversation, opensAnswer = true): string {
    try {
      return this.#write(changed(conversation, this.#changes), opensAnswer)
    } catch (error) {
      throw new RequestError(400, `The model's chat template refuses this conversation: ${(error as Error).message}`)
    }
  }

  /** The text before the first user message. Many templates refuse a conversation without one, so one is cut off. */
  renderOpening({ messages, ...rest }: Conversation): string {
    const text = this.render({ ...rest, messages: [...messages, { role: 'user', content: UNWRITTEN }] }, false)
    return text.slice(0, text.lastIndexOf(UNWRITTEN))
  }

  #write({ messages, tools, settings }: Conversation, add_generation_prompt = true): string {
    return this.#template.render({ ...this.#specialTokens, ...settings, messages, tools, add_generation_prompt })
  }
}
