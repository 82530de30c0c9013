import { parseArgs } from 'node:util'

export interface ServerOptions {
  readonly modelPath: string
  readonly host: string
  readonly port: number
  readonly contextSize: number
  readonly slots: number
  readonly loraPath?: string
  readonly chatTemplatePath?: string
  /** How many beginnings of conversations are kept on disk. */
  readonly savedOpenings: number
}

const FLAGS = {
  model: { type: 'string' },
  host: { type: 'string', default: '127.0.0.1' },
  port: { type: 'string', default: '8093' },
  'ctx-size': { type: 'string', default: '32768' },
  'max-slots': { type: 'string', default: '1' },
  lora: { type: 'string' },
  'chat-template-file': { type: 'string' },
  'prefix-slots': { type: 'string', default: '4' },
  'auto-prefix-cache': { type: 'boolean' },
  'probe-hw': { type: 'boolean' },
  'check-model': { type: 'string' },
  // Callers pass these for engines that have kernels of their own, drafting or images.
  kernels: { type: 'string' },
  mtp: { type: 'string' },
  'no-mtp': { type: 'boolean' },
  'draft-k': { type: 'string' },
  mmproj: { type: 'string' },
} as const

/** An unknown flag is an error: who asks for something else must not get a server that runs on. */
export function readCommandLine(args: string[]): ServerOptions | 'probe-hardware' | { readonly checkedModel: string } {
  const { values } = parseArgs({ args, options: FLAGS })
  if (values['probe-hw']) return 'probe-hardware'
  if (values['check-model']) return { checkedModel: values['check-model'] }
  if (!values.model) throw new Error('missing --model with the path of a GGUF file')
  return {
    modelPath: values.model,
    host: values.host,
    port: wholeNumber('--port', values.port),
    contextSize: wholeNumber('--ctx-size', values['ctx-size']),
    slots: wholeNumber('--max-slots', values['max-slots']),
    loraPath: values.lora,
    chatTemplatePath: values['chat-template-file'],
    savedOpenings: values['auto-prefix-cache'] ? wholeNumber('--prefix-slots', values['prefix-slots']) : 0,
  }
}

function wholeNumber(flag: string, text: string): number {
  if (!/^\d+$/.test(text)) throw new Error(`invalid ${flag}: "${text}" is not a whole number`)
  return Number(text)
}
