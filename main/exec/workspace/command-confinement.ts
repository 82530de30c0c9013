import path from 'node:path'
import { findBroadPath, type Surroundings } from './private-folders.ts'

/** They walk through whole folders, whatever their arguments. */
const walkers = ['find', 'fd', 'rg', 'tree', 'du']

/** Why a command may not run: it would walk through the whole computer or through private folders. */
export function commandRefusal(command: string, around: Surroundings): string | null {
  const prompts = around.guardsPrivateFolders ? ' and triggers macOS permission prompts' : ''
  if (/(^|[;&|])\s*(mdfind|locate)(?![\w-])/.test(command)) {
    const slow = around.guardsPrivateFolders ? 'is slow and triggers macOS permission prompts' : 'is slow'
    return `Refused: \`mdfind\`/\`locate\` searches globally across the whole filesystem outside the workspace, which ${slow}. Stay inside the workspace.`
  }
  if (/(^|\s)(\/|~|\$HOME|\$\{HOME\})\/?\*\*/.test(command)) {
    const tcc = prompts.replace('permission', 'TCC')
    return `Refused: recursive glob over \`/\` or \`~\` walks outside the workspace${tcc}. Scope your command to the workspace.`
  }
  const walksByPython = /\b(os\.walk|rglob|glob\.glob)\(\s*(['"])(\/|~|\/Users|\/Volumes)\2/
  if (/\bpython3?\b/.test(command) && walksByPython.test(command)) {
    return 'Refused: python global filesystem walk over `/`, `~`, `/Users`, or `/Volumes` is blocked outside the workspace.'
  }
  for (const segment of command.split(/&&|\|\||[;|]/)) {
    const refusal = walkRefusal(segment, around)
    if (refusal) return refusal
  }
  return null
}

function walkRefusal(segment: string, around: Surroundings): string | null {
  const words = segment.trim().split(/\s+/)
  const start = words.findIndex((word) => !/^[A-Za-z_]\w*=/.test(word))
  const [called = '', ...args] = words.slice(start < 0 ? words.length : start)
  const command = path.basename(called)
  if (!isWalker(command, args)) return null
  for (const arg of args.filter((each) => !each.startsWith('-'))) {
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
