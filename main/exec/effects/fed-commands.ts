import { changedBy, withinFolder } from './fillings.ts'

const mostNames = 100

/**
 * The commands that such a program starts, as words or as a whole line: `xargs -I{} rm a/{}`, `parallel 'gzip {}' ::: a b`.
 * `found` stands for the names that it reads. Nothing where it reads the commands themselves, or too many names.
 */
export function commandsFedBy(
  program: 'xargs' | 'parallel',
  options: readonly string[],
  started: readonly string[],
  found: string,
): readonly (readonly string[] | string)[] | undefined {
  const end = started.indexOf(':::')
  const command = end < 0 ? started : started.slice(0, end)
  const names = end < 0 ? [found] : started.slice(end + 1)
  if (command.length === 0) return program === 'xargs' ? [] : undefined
  if (names.length > mostNames) return
  const mark = program === 'parallel' ? parallelMark : markIn(options)
  return names.map((name) => {
    const filled = mark && command.map((word) => withinFolder(word.replace(mark, (sign) => placed(sign, name))))
    const words = filled && filled.join() !== command.join() ? filled : [...command, name]
    return program === 'parallel' && /\s/.test(command[0]!) ? words.join(' ') : words
  })
}

const parallelMark = /\{(?:\.|\/\/?|\/\.)?\}/g
const changes: Readonly<Record<string, readonly string[]>> = {
  '{.}': ['%.*'],
  '{/}': ['##*/'],
  '{//}': ['%/*'],
  '{/.}': ['##*/', '%.*'],
}
const placed = (sign: string, name: string) =>
  (changes[sign] ?? []).reduce((value, change) => changedBy(change, value), name)

/** What `xargs` puts names in the place of, if it doesn't add them: `-I{}`, `-0I %`. */
function markIn(options: readonly string[]): RegExp | undefined {
  const [mark] = options.flatMap((option, index) => {
    const [, attached] = /^-\w*I(.*)$/s.exec(option) ?? []
    if (attached === undefined) return /^(?:-i|--replace)$/.test(option) ? '{}' : []
    return attached || (options[index + 1] ?? [])
  })
  return mark === undefined ? undefined : new RegExp(RegExp.escape(mark), 'g')
}
