/** What a person asks with `/infer`, which says where the model runs. */
export type InferCommand =
  | { readonly action: 'status' | 'list' | 'help' | 'disconnect' }
  /** Of a rented GPU; the invite may be missing. */
  | { readonly action: 'connect'; readonly invite: string }
  | { readonly action: 'qualify'; readonly target?: string }
  | { readonly action: 'set'; readonly target: string }

/** And with `/exec`, which says where commands run and files lie. */
export type ExecCommand =
  { readonly action: 'status' } | { readonly action: 'set'; readonly target: string; readonly cwd?: string }

const words: Readonly<Record<string, 'status' | 'list' | 'help' | 'disconnect'>> = {
  '': 'status',
  status: 'status',
  list: 'list',
  hosts: 'list',
  help: 'help',
  '?': 'help',
  disconnect: 'disconnect',
  off: 'disconnect',
  stop: 'disconnect',
}

export function parseInferCommand(text: string): InferCommand {
  const said = behindCommand(text)
  const word = said.toLowerCase()
  if (Object.hasOwn(words, word)) return { action: words[word]! }
  if (/^vxt1_[\w-]{12,}$/.test(said)) return { action: 'connect', invite: said }
  const [, verb = '', rest = ''] = /^(\S+)\s*(.*)$/s.exec(said) ?? []
  if (verb.toLowerCase() === 'connect') return { action: 'connect', invite: rest }
  if (verb.toLowerCase() === 'qualify') return { action: 'qualify', ...(rest && { target: rest }) }
  return { action: 'set', target: said }
}

/** Names of folders may have spaces, those of computers don't. */
export function parseExecCommand(text: string): ExecCommand {
  const said = behindCommand(text)
  if (['', 'status', 'list', 'hosts'].includes(said.toLowerCase())) return { action: 'status' }
  const [, target = '', cwd = ''] = /^(\S+)\s*(.*)$/s.exec(said) ?? []
  return { action: 'set', target, ...(cwd && { cwd }) }
}

const behindCommand = (text: string) => text.trim().replace(/^\/\S+\s*/, '')
