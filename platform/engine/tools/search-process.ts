import { spawn } from 'node:child_process'
import { type FoundKind, FoundReader, inFilesLike } from './search-lines.ts'

/** What `ripgrep.ts` asks of this process, one after the other. */
export interface SearchWork {
  readonly program: string
  readonly arguments: readonly string[]
  readonly cwd: string
  readonly finds: FoundKind
  /** When it has found so much, the search ends. */
  readonly limit: number
  /** Leaves only files that fit it. */
  readonly only: string | undefined
}

/** First comes the id of the process, if it can be started, then whatever is found, and last how the process ended. */
export type SearchNews =
  | { readonly type: 'started'; readonly pid: number }
  | { readonly type: 'found'; readonly found: readonly string[] }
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

function search({ program, arguments: given, cwd, finds, limit, only }: SearchWork): void {
  const keep = only === undefined ? () => true : inFilesLike(only, cwd)
  const reader = new FoundReader(finds)
  const ripgrep = spawn(program, given, { cwd, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true })
  if (ripgrep.pid !== undefined) tell({ type: 'started', pid: ripgrep.pid })

  let complaint = ''
  ripgrep.stderr.setEncoding('utf8').on('data', (text: string) => {
    complaint += text
  })
  let count = 0
  ripgrep.stdout.setEncoding('latin1').on('data', (text: string) => {
    if (count >= limit) return
    const found = reader
      .take(text)
      .filter(keep)
      .slice(0, limit - count)
    if (found.length === 0) return
    count += found.length
    tell({ type: 'found', found })
    if (count >= limit) ripgrep.kill()
  })
  ripgrep.once('error', ({ message }) => {
    complaint += message
  })
  ripgrep.once('close', (code) => tell({ type: 'ended', code, complaint: complaint.trim() }))
}
