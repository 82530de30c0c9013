import { realpathSync } from 'node:fs'
import path from 'node:path'

/** They change nothing, whatever their arguments are. `git` isn't one of them: a folder's own settings make it run programs. */
const readers = ['ls', 'cat', 'head', 'tail', 'wc', 'pwd', 'grep']

/** Signs by which a shell writes into files, runs something inside a word or fills in a word that can't be seen here. */
const unclear = /[<>`$\\(){}!~\n\r\0]/

/**
 * Whether a command line can only read, and only inside the folder: every command of it begins with a word of a short
 * list, and no word names a place outside.
 */
export function isReadOnlyCommand(command: string, folder: string): boolean {
  if (!command.trim() || unclear.test(command)) return false
  return command.split(/&&|\|\||[|;]/).every((part) => {
    if (part.includes('&')) return false // goes on in the background
    const words = wordsOf(part)
    if (!words?.[0] || !readers.includes(words[0])) return false
    return words.slice(1).every((word) => staysInside(folder, word))
  })
}

/** Nothing where it isn't clear what the words are: quotation marks that don't end, and patterns of file names. */
function wordsOf(command: string): string[] | undefined {
  const plain = command.replace(/"[^"]*"|'[^']*'/g, '')
  if (/["'*?[]/.test(plain)) return
  const words = command.match(/(?:[^\s"']+|"[^"]*"|'[^']*')+/g) ?? []
  return words.map((word) => word.replace(/["']/g, ''))
}

/** Also for `--file=/etc/passwd` and `-f/etc/passwd`, and behind symbolic links. */
function staysInside(folder: string, word: string): boolean {
  const value = word.startsWith('-') ? word.replace(/^-+[^=/.]*=?/, '') : word
  const way = path.relative(realPath(folder), realPath(path.resolve(folder, value)))
  return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
}

function realPath(file: string): string {
  try {
    return realpathSync.native(file)
  } catch {
    return file // there is no such file
  }
}
