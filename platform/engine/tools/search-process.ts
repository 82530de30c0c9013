import { spawn } from 'node:child_process'
import { type LineFilter, lineFilter } from './search-lines.ts'

/** What `ripgrep.ts` asks of this process, one after the other. */
export interface SearchWork {
  readonly program: string
  readonly arguments: readonly string[]
  readonly cwd: string
  /** After so many lines the search ends. */
  readonly limit: number
  readonly only: LineFilter | undefined
}

/** First comes the id of the process, if it can be started, then whatever is found, and last how the process ended. */
export type SearchNews =
  | { readonly type: 'started'; readonly pid: number }
  | { readonly type: 'found'; readonly lines: readonly string[] }
  | { readonly type: 'ended'; readonly code: number | null; readonly complaint: string }

const tell = (news: SearchNews) => process.send?.(news)

process.on('disconnect', () => process.exit())
process.on('message', (work: SearchWork) => {
  try {
    search(work)
  } catch (error) {
    // Of a pattern with a zero.
    tell({ type: 'ended', code: 2, complaint: (error as Error).message })
  }
})

function search({ program, arguments: given, cwd, limit, only }: SearchWork): void {
  const keep = only ? lineFilter(only, cwd) : () => true
  const ripgrep = spawn(program, given, { cwd, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true })
  if (ripgrep.pid !== undefined) tell({ type: 'started', pid: ripgrep.pid })

  let complaint = ''
  ripgrep.stderr.setEncoding('utf8').on('data', (text: string) => {
    complaint += text
  })
  let count = 0
  let begun = ''
  ripgrep.stdout.setEncoding('utf8').on('data', (text: string) => {
    if (count >= limit) return
    const arrived = (begun + text).split(/\r?\n/)
    begun = arrived.pop() ?? ''
    const lines = arrived.filter(keep).slice(0, limit - count)
    if (lines.length === 0) return
    count += lines.length
    tell({ type: 'found', lines })
    if (count >= limit) ripgrep.kill()
  })
  ripgrep.once('error', ({ message }) => {
    complaint += message
  })
  ripgrep.once('close', (code) => tell({ type: 'ended', code, complaint: complaint.trim() }))
}
