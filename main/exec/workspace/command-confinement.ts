/*
 * Judges a shell line by its text alone and gives a refusal to show, or null. `commandRefusal` has
 * `commandsIn` break the line into lists of words, then tries its checks in order: global search
 * programs, recursive globs, walks in Python code, and last the paths that walking programs are
 * given. The first match is the answer. The surroundings shape the wording and help
 * `findBroadPath` to judge a path.
 */
import path from 'node:path'
import { nodesBelow, readShellLine, wordsAsWritten } from '../../base/processes/shell-line.ts'
import { withoutSought } from '../effects/program-call.ts'
import { findBroadPath, type Surroundings } from './private-folders.ts'

/** They walk through whole folders, whatever their arguments. */
const walkers = ['find', 'fd', 'rg', 'tree', 'du']

/** They run what they read. */
const running = /^(?:(?:ba|da|fi|k|z)?sh|eval|source|\.|sudo|su|xargs)$/

/** Why a command may not run: it would walk through the whole computer or through private folders. */
export function commandRefusal(command: string, around: Surroundings): string | null {
  const prompts = around.guardsPrivateFolders ? ' and triggers macOS permission prompts' : ''
  const commands = commandsIn(command)
  if (commands.some(([name = '']) => /^(?:mdfind|locate)$/.test(name))) {
    const slow = around.guardsPrivateFolders ? 'is slow and triggers macOS permission prompts' : 'is slow'
    return `Refused: \`mdfind\`/\`locate\` searches globally across the whole filesystem outside the workspace, which ${slow}. Stay inside the workspace.`
  }
  if (commands.flat().some((word) => /^(\/|~|\$HOME|\$\{HOME\})\/?\*\*/.test(word))) {
    const tcc = prompts.replace('permission', 'TCC')
    return `Refused: recursive glob over \`/\` or \`~\` walks outside the workspace${tcc}. Scope your command to the workspace.`
  }
  // The `\2` wants the closing quote right behind the path: `os.walk("/")` matches,
  // `os.walk("/srv/data")` doesn't.
  const walksByPython = /\b(os\.walk|rglob|glob\.glob)\(\s*(['"])(\/|~|\/Users|\/Volumes)\2/
  if (/\bpython3?\b/.test(command) && walksByPython.test(command)) {
    return 'Refused: python global filesystem walk over `/`, `~`, `/Users`, or `/Volumes` is blocked outside the workspace.'
  }
  return commands.map((words) => walkRefusal(words, around)).find((refusal) => refusal !== null) ?? null
}

/** What a line runs, word by word as it is written. A line that nobody can read waits for the person anyway. */
function commandsIn(line: string): readonly (readonly string[])[] {
  // A line that can't be read gives no commands, so only the Python check, which takes the raw
  // text, can still refuse it.
  return (readShellLine(line)?.commands ?? []).flatMap((statement) => {
    const nodes = nodesBelow(statement)
    const commands = nodes.flatMap((node) => {
      if (node.type === 'Command') return [wordsAsWritten(node)]
      return node.type === 'For' ? [['for', ...(node.wordlist ?? []).map(({ text }) => text)]] : []
    })
    // Behind `<<END` stands only text, unless a shell gets it. In code, `/**` begins a comment.
    const isRun = commands.some(([name = '']) => running.test(path.basename(name)))
    const texts = isRun ? nodes.flatMap((node) => (node.type === 'HereDocBody' ? node.text : [])) : []
    return [...commands, ...texts.flatMap(commandsIn)]
  })
}

function walkRefusal([called = '', ...args]: readonly string[], around: Surroundings): string | null {
  const command = path.basename(called)
  if (!isWalker(command, args)) return null
  for (const arg of withoutSought(command, args).filter((each) => !each.startsWith('-'))) {
    const broad = findBroadPath(arg.replace(/\/\*+$/, '') || '/', around)
    if (!broad) continue
    const prompts = around.guardsPrivateFolders
      ? ' or triggers macOS permission prompts (Photos, Desktop, Documents, Downloads)'
      : ''
    return `Refused: \`${command}\` targets broad/TCC path (${broad}) outside the workspace (${around.workspace}), which walks system/home folders${prompts}. Nothing ran. Stay inside the workspace or target a specific narrow path.`
  }
  return null
}

function isWalker(command: string, args: readonly string[]): boolean {
  if (walkers.includes(command)) return true
  // Matches `-rn` and `-inR`. The second dash keeps long options such as `--color` out.
  if (command === 'grep') return args.some((arg) => /^-[^-]*[rR]/.test(arg) || arg === '--recursive')
  return command === 'ls' && args.some((arg) => /^-[^-]*R/.test(arg) || /^(~|\$HOME|\$\{HOME\})\/\*$/.test(arg))
}
