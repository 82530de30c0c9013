import { spawn } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import type { Diagnostic } from './language-results.ts'
import { canonicalizePath, displayPath, trySource } from './source-files.ts'

const checkLimitMs = 10_000
const keptOutput = 64 * 1024
const mostChecked = 8

/** Checkers that run now, to be ended with the thread. */
export const runningCheckers = new Set<ReturnType<typeof spawn>>()

/** What the checker says, where it is installed and says anything; otherwise what can be seen without it. */
export async function veskDiagnostics(
  files: readonly string[],
  root: string,
  onRunning: () => void,
): Promise<readonly Diagnostic[]> {
  const checker = files.length > 0 ? findChecker() : undefined
  const found: Diagnostic[] = []
  for (const file of checker ? [...new Set(files)].slice(0, mostChecked) : []) {
    found.push(...parseChecks(await runChecker(checker!, file, root, onRunning), root))
  }
  if (found.length > 0) return found
  return files.flatMap((file) => {
    const text = trySource(file)
    return text === undefined ? [] : checkVeskText(text).map((fault) => ({ ...fault, file: displayPath(root, file) }))
  })
}

/** The newest that the person has installed. One that an opened folder brings along is never run. */
function findChecker(): string | undefined {
  const releases = path.join(homedir(), '.cache', 'vesk-release')
  const versions = existsSync(releases) ? readdirSync(releases).sort().reverse() : []
  return versions.map((version) => path.join(releases, version, 'vesk')).find((file) => existsSync(file))
}

/** Everything that it prints within the time limit. */
function runChecker(checker: string, file: string, root: string, onRunning: () => void): Promise<string> {
  return new Promise((resolve) => {
    const child = spawn(checker, ['check', file], { cwd: root, stdio: ['ignore', 'pipe', 'pipe'] })
    const texts = [child.stdout, child.stderr].map((stream) => {
      const kept = { text: '' }
      stream.setEncoding('utf8').on('data', (chunk: string) => {
        if (kept.text.length < keptOutput) kept.text += chunk
      })
      return kept
    })
    const end = () => {
      clearTimeout(limit)
      runningCheckers.delete(child)
      onRunning()
      resolve(texts.map(({ text }) => text).join('\n'))
    }
    const limit = setTimeout(() => {
      child.kill('SIGKILL')
      end() // what it has started may keep its output open
    }, checkLimitMs)
    runningCheckers.add(child)
    onRunning()
    child.once('close', end).once('error', end)
  })
}

const checkLine = /^([^\s:][^:\n]*\.vesk):(\d+):(\d+):\s*(error|warning)(?:\[([A-Z0-9_]+)\])?:\s*(.*)$/gm

const parseChecks = (output: string, root: string): Diagnostic[] =>
  [...output.matchAll(checkLine)].map(([, file = '', line, col, severity, code = 'VESK', message = '']) => ({
    file: displayPath(root, canonicalizePath(path.resolve(root, file))),
    line: Number(line),
    col: Number(col),
    severity: severity === 'error' ? 'error' : 'warning',
    code,
    message: message.trim(),
  }))

/** Marks that a merge has left, and braces that don't fit. */
export function checkVeskText(text: string): Omit<Diagnostic, 'file'>[] {
  const faults: Omit<Diagnostic, 'file'>[] = []
  const add = (line: number, col: number, code: string, message: string) =>
    faults.push({ line, col, severity: 'error', code, message })
  let level = 0
  let blockStart = 1
  for (const [index, content] of text.split('\n').entries()) {
    const line = index + 1
    if (/^(<<<<<<< |>>>>>>> |=======)/.test(content)) {
      add(line, 1, 'VESK_CONFLICT', 'Unresolved git merge conflict marker.')
    }
    for (const { 0: brace, index: column } of withoutTexts(content).matchAll(/[{}]/g)) {
      if (brace === '{') {
        if (level === 0) blockStart = line
        level++
      } else if (level > 0) level--
      else add(line, column + 1, 'VESK_SYNTAX', 'Unexpected closing `}`.')
    }
  }
  if (level > 0) add(blockStart, 1, 'VESK_SYNTAX', `Unclosed \`{\` block (${level} remaining at EOF).`)
  return faults
}

/** Blanks in place of strings and comments, so that the rest keeps its columns. */
const withoutTexts = (line: string) => line.replace(/"(?:\\.|[^"\\])*"|\/\/.*/g, (text) => ' '.repeat(text.length))
