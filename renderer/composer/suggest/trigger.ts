import type { ComposerTrigger } from './types.ts'

/** Whether the last word of a prompt asks for suggestions. */
export function detectComposerTrigger(prompt: string): ComposerTrigger | null {
  const tbench = detectTBenchArgTrigger(prompt)
  if (tbench) return tbench
  // Without the look behind it, each letter of a long word would be a place to begin at.
  const [typed = ''] = /(?<!\S)\S*$/.exec(prompt) ?? []
  const said = typed.replaceAll('＠', '@') // as Japanese methods write it
  const word = unspacedMention.exec(said)?.[0] ?? said
  const kind = kindOf(word)
  if (!kind) return null
  const from = prompt.length - word.length
  return { kind, query: word.slice(1), from, to: prompt.length, atPromptStart: !prompt.slice(0, from).trim() }
}

/** Chinese, Japanese and the like have no blanks between words, nor behind their commas. */
const unspacedMention =
  /(?<=[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}ー\u3001-\u303f\uff01-\uff65])@[^@]*$/u

function kindOf(word: string): ComposerTrigger['kind'] | null {
  // Not the path /usr/bin, nor the mark of a heading.
  if (/^\/[^/]*$/.test(word)) return 'slash-command'
  if (/^#(?!#)/.test(word)) return 'pull-request'
  return word.startsWith('@') ? 'mention' : null
}

const flags = 'tb4|tb41|tb2|legacy|load-only|no-run|container-only|no-verify|skip-verify|rebuild|build|pull'
const tbenchArg = new RegExp(
  `^\\s*/(?:tbench|tb|terminal-bench)[ \\t]+((?:--(?:${flags})[ \\t]+)*)((?:run|start|load|list|ls|tasks)[ \\t]+)?([^\\s-]\\S*)?$`,
  'i',
)

/** The argument that is being typed behind `/tbench` and its flags. */
function detectTBenchArgTrigger(prompt: string): ComposerTrigger | null {
  const found = prompt.includes('\n') ? null : tbenchArg.exec(prompt)
  if (!found) return null
  const [, given = '', verb, query = ''] = found
  const suite = /--tb41?\b/i.test(given) ? 'tb4' : /--(?:tb2|legacy)\b/i.test(given) ? 'tb2' : 'auto'
  return {
    kind: 'tbench-arg',
    query,
    from: prompt.length - query.length,
    to: prompt.length,
    atPromptStart: true,
    tbench: { suite, taskOnly: verb !== undefined },
  }
}
