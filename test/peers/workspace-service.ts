/*
 * Serves file, search and shell operations over a socket, with one JSON object a line in both
 * directions. A client first asks for a grant and then sends it with the host id and epoch in each
 * operation; a mismatch is answered as a failure. Operations are looked up by name and run
 * synchronously, except that a shell command goes on in the background after ExecStart and is
 * followed with ExecPoll. Running commands sit in one map for the whole module, found by their
 * random handle.
 */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import path from 'node:path'

/** What another computer does in its own folders for whoever it has given a grant. One JSON object a line. */

interface Asked {
  readonly op: keyof typeof operations
  readonly cwd: string
  // biome-ignore lint/suspicious/noExplicitAny: each operation knows its own
  readonly [field: string]: any
}

export interface WorkspaceServiceOptions {
  /** Whoever was given a grant in an earlier epoch is a stranger. */
  readonly host: { readonly hostId: string; readonly label: string; readonly epoch: number }
  /** Commands get nowhere before their time is over. */
  readonly isBusy: () => boolean
  /** Every request that came, with what it asked. */
  readonly requests: Asked[]
}

/**
 * Replaces the result of a poll while the host is busy; the command itself is still started and
 * goes on.
 */
const tooLate = { status: 'timeout', eof: true }

export function createWorkspaceService({ host, isBusy, requests }: WorkspaceServiceOptions) {
  // The id and label are fixed here, but the epoch is read from host at each request, so raising
  // it there turns away clients that hold the old one.
  const { hostId, label } = host
  const grant = randomUUID()
  return createServer((socket) => {
    // Without a listener, an error such as a reset connection would end the whole test process.
    socket.on('error', () => {})
    let begun = ''
    socket.setEncoding('utf8').on('data', (text: string) => {
      const lines = (begun + text).split('\n')
      // A chunk may end in the middle of a line. The last piece is kept for the next chunk, and is
      // empty when the chunk ended with a line break.
      begun = lines.pop() ?? ''
      for (const line of lines) answer(socket, JSON.parse(line))
    })
  })

  function answer(socket: Socket, asked: Asked) {
    const say = (reply: object) => socket.write(`${JSON.stringify(reply)}\n`)
    if (asked.v === 'vantrel.host-tailnet-grant-request.v1') {
      return say({ host: hostId, grant, epoch: host.epoch, label })
    }
    if (asked.v === 'vantrel.history-observer-direct.v1') return say({})
    const { epoch, grantId, requestId } = asked
    // Recorded before the check, so refused requests are in the list too.
    requests.push(asked)
    try {
      if (asked.hostId !== hostId || grantId !== grant || epoch !== host.epoch) throw new Error('Who are you?')
      say({ requestId, ok: true, ...(isBusy() && asked.op === 'ExecPoll' ? tooLate : operations[asked.op](asked)) })
    } catch (error) {
      say({ requestId, ok: false, code: 'failed', error: (error as Error).message })
    }
  }
}

const place = ({ cwd, path: named }: Asked) => path.resolve(cwd, named ?? '.')

const operations = {
  FsRead(asked: Asked) {
    const { limit = 2000, offset = 1 } = asked
    // Splitting behind each line break keeps it, so joined lines give back the exact text.
    // "a\nb\n" counts as two lines.
    const lines = readFileSync(place(asked), 'utf8').split(/(?<=\n)/)
    const content = lines.slice(offset - 1, offset - 1 + limit).join('')
    // With offset 1 and limit 2, a file of three lines is truncated (3 >= 3) and one of two is
    // not.
    return { path: place(asked), content, offset, totalLines: lines.length, truncated: lines.length >= offset + limit }
  },
  FsWrite(asked: Asked) {
    const content = Buffer.from(asked.contentBase64, 'base64')
    if (asked.createDirs) mkdirSync(path.dirname(place(asked)), { recursive: true })
    writeFileSync(place(asked), content)
    return { path: place(asked), bytesWritten: content.length }
  },
  FsEdit(asked: Asked) {
    let text = readFileSync(place(asked), 'utf8')
    for (const { replacement, target } of asked.edits) {
      const parts = text.split(target)
      // One occurrence gives two parts; none or several are refused. Nothing is written until
      // every edit has fitted, and each edit sees the text the earlier ones left.
      if (parts.length !== 2) throw new Error(`The text occurs ${parts.length - 1} times.`)
      text = parts.join(replacement)
    }
    writeFileSync(place(asked), text)
    return { path: place(asked), appliedEdits: asked.edits.length, bytesWritten: Buffer.byteLength(text) }
  },
  FsGlob: ({ cwd, maxEntries, pattern }: Asked) => ({ entries: globSync(pattern, { cwd }).slice(0, maxEntries) }),
  FsGrep({ cwd, glob = '**', path: folder = '.', query }: Asked) {
    const files = globSync(path.join(folder, glob), { cwd, withFileTypes: true }).filter((entry) => entry.isFile())
    const matches = files.flatMap(({ name, parentPath }) => {
      const file = path.join(parentPath, name)
      const lines = readFileSync(file, 'utf8').split('\n')
      return lines.flatMap((text, at) =>
        new RegExp(query).test(text) ? [{ path: path.relative(cwd, file), line: at + 1, text }] : [],
      )
    })
    return { matches }
  },
  StepZeroProbe: ({ cwd }: Asked) => ({
    os: 'linux',
    arch: 'x64',
    shell: '/bin/sh',
    cwd: path.resolve(cwd),
    topLevelEntries: readdirSync(cwd),
  }),
  ExecStart({ command, cwd, timeoutMs }: Asked) {
    const handle = randomUUID()
    commands.set(handle, new RunningCommand(command, cwd, timeoutMs))
    return { handle, cwd }
  },
  ExecPoll: ({ cursor, handle, maxBytes, stderrCursor }: Asked) =>
    commands.get(handle)!.poll(cursor, stderrCursor, maxBytes),
  ExecKill({ handle }: Asked) {
    commands.get(handle)!.end('killed')
    return { killed: true }
  },
}

const commands = new Map<string, RunningCommand>()

class RunningCommand {
  readonly #pid: number | undefined
  #status = 'running'
  #stdout = ''
  #stderr = ''
  /**
   * Stays undefined until the command has closed; null means that a signal ended it.
   */
  #exitCode: number | null | undefined

  constructor(command: string, cwd: string, timeoutMs: number) {
    // Detached makes the shell the leader of its own process group, which lets end reach the
    // programs it started as well.
    const child = spawn('/bin/sh', ['-c', command], { cwd, detached: true, stdio: ['ignore', 'pipe', 'pipe'] })
    this.#pid = child.pid
    const timer = setTimeout(() => this.end('timeout'), timeoutMs)
    child.stdout.setEncoding('utf8').on('data', (text) => {
      this.#stdout += text
    })
    child.stderr.setEncoding('utf8').on('data', (text) => {
      this.#stderr += text
    })
    // Unlike exit, close comes after both outputs have ended, so no text can follow once an exit
    // code is set.
    child.on('close', (code) => {
      clearTimeout(timer)
      this.#exitCode = code
      if (this.#status === 'running') this.#status = 'completed'
    })
  }

  end(status: string): void {
    // Set before the kill, so that the close handler finds it no longer running and leaves it as
    // it is.
    this.#status = status
    if (this.#pid) process.kill(-this.#pid, 'SIGKILL')
  }

  poll(cursor: number, stderrCursor: number, most: number) {
    const [stdout, stderr] = [
      this.#stdout.slice(cursor, cursor + most),
      this.#stderr.slice(stderrCursor, stderrCursor + most),
    ]
    // The caller sends these back with its next poll. Of 10 characters, cursor 0 and most 4 give
    // the first four, a cursor of 4 and hasMore.
    const told = { cursor: cursor + stdout.length, stderrCursor: stderrCursor + stderr.length }
    const hasMore = told.cursor < this.#stdout.length || told.stderrCursor < this.#stderr.length
    // A finished command is not at its end before both outputs have been read.
    const eof = this.#exitCode !== undefined && !hasMore
    return { status: this.#status, exitCode: this.#exitCode, stdout, stderr, ...told, hasMore, eof }
  }
}
