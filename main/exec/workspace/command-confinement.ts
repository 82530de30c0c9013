import path from 'node:path'
import { withoutSought } from '../effects/program-call.ts'
import { findBroadPath, type Surroundings } from './private-folders.ts'

/** They walk through whole folders, whatever their arguments. */
const walkers = ['find', 'fd', 'rg', 'tree', 'du']

/** Lines on which a shell gets the text behind `<<END`, or may get it. */
const running = /(?:^|[\s;&|(/])(?:(?:ba|da|fi|k|z)?sh|eval|source|\.|sudo|su|xargs)(?=[\s;&|)]|$)|\|\s*$/

/** Why a command may not run: it would walk through the whole computer or through private folders. */
export function commandRefusal(command: string, around: Surroundings): string | null {
  const prompts = around.guardsPrivateFolders ? ' and triggers macOS permission prompts' : ''
  const run = withoutTexts(command)
  if (/(^|[;&|])\s*(mdfind|locate)(?![\w-])/.test(run)) {
    const slow = around.guardsPrivateFolders ? 'is slow and triggers macOS permission prompts' : 'is slow'
    return `Refused: \`mdfind\`/\`locate\` searches globally across the whole filesystem outside the workspace, which ${slow}. Stay inside the workspace.`
  }
  if (/(^|\s)(\/|~|\$HOME|\$\{HOME\})\/?\*\*/.test(run)) {
    const tcc = prompts.replace('permission', 'TCC')
    return `Refused: recursive glob over \`/\` or \`~\` walks outside the workspace${tcc}. Scope your command to the workspace.`
  }
  const walksByPython = /\b(os\.walk|rglob|glob\.glob)\(\s*(['"])(\/|~|\/Users|\/Volumes)\2/
  if (/\bpython3?\b/.test(command) && walksByPython.test(command)) {
    return 'Refused: python global filesystem walk over `/`, `~`, `/Users`, or `/Volumes` is blocked outside the workspace.'
  }
  for (const segment of run.split(/&&|\|\||[;|]/)) {
    const refusal = walkRefusal(segment, around)
    if (refusal) return refusal
  }
  return null
}

/** Without the texts up to `END` that commands only get: in code, `/**` begins a comment. */
function withoutTexts(command: string): string {
  const lines = command.split('\n')
  const last = new Map(lines.map((line, index) => [line.trim(), index]))
  const ends: string[] = []
  const isRun = (line: string, index: number) => {
    if (ends.length > 0) {
      if (line.trim() === ends[0]) ends.shift()
      return false
    }
    const begun = running.test(line) ? [] : [...line.matchAll(/(?<!<)<<-?[ \t]*\\?['"]?([\w.-]+)/g)]
    ends.push(...begun.flatMap(([, end = '']) => ((last.get(end) ?? 0) > index ? end : [])))
    return true
  }
  return lines.filter(isRun).join('\n')
}

function walkRefusal(segment: string, around: Surroundings): string | null {
  const words = segment.match(/(?:"[^"]*"|'[^']*'|[^\s"']|["'])+/g) ?? []
  const start = words.findIndex((word) => !/^[A-Za-z_]\w*=/.test(word))
  const [called = '', ...args] = words.slice(start < 0 ? words.length : start)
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
  if (command === 'grep') return args.some((arg) => /^-[^-]*[rR]/.test(arg) || arg === '--recursive')
  return command === 'ls' && args.some((arg) => /^-[^-]*R/.test(arg) || /^(~|\$HOME|\$\{HOME\})\/\*$/.test(arg))
}
