import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { CannotStart, cannotKeepDataIn } from './cannot-start.ts'
import { readScreenAddress, type ScreenAddress } from './screen-address.ts'

/** The right to be the only process of a user-data folder. */
export interface InstanceClaim {
  /** The process is on its way out: whoever starts the program from now on waits for that, and takes its place. */
  stopListening(): void
  /** Includes that. */
  release(): void
}

export interface StartArguments {
  argv: string[]
  cwd: string
  screen?: ScreenAddress
}

const answerLimit = 10_000 // a busy computer may take seconds to start a program
const leavingLimit = 30_000 // a process may have servers to stop
const retryDelay = 50
const longestMessage = 64 * 1024
const longestSocketPath = 100 // bytes; the OS cuts longer ones off

/** Held here because a database that nobody refers to is closed, and the lock goes with it. */
const locks = new Set<DatabaseSync>()

const sqliteBusy = 5
const sqliteNotADatabase = 26

/** Makes this process the only one of its user-data folder. Null when another one is, and has taken its arguments. */
export async function claimInstance(
  folder: string,
  own: StartArguments,
  onSecondStart: (other: StartArguments) => void,
): Promise<InstanceClaim | null> {
  const addressFile = join(folder, 'instance.address')
  for (const start = Date.now(); ; await sleep(retryDelay)) {
    const lock = openFolder(folder)
    if (lock) return hold(lock, listen(folder, addressFile, onSecondStart))

    // Without an address the other process is still starting, or about to end.
    const address = readAddress(addressFile)
    if (address && (await send(address, own, answerLimit))) return null
    if (Date.now() - start >= (address ? answerLimit : leavingLimit)) {
      throw new CannotStart(
        "The program runs already, but does not answer. End its process, then start it again. If there is none, the drive can't lock files.",
      )
    }
  }
}

function hold(lock: DatabaseSync, stopListening: () => void): InstanceClaim {
  return {
    stopListening,
    release() {
      stopListening()
      lock.close()
      locks.delete(lock)
    },
  }
}

/** The lock on the folder, or null when another process has it. */
function openFolder(folder: string): DatabaseSync | null {
  try {
    mkdirSync(folder, { recursive: true })
    chmodSync(folder, 0o700)
    return takeLock(join(folder, 'instance.lock'))
  } catch (error) {
    throw cannotKeepDataIn(folder, error)
  }
}

/** An open exclusive transaction is the lock: the OS frees it with the process, however that ends. */
function takeLock(file: string): DatabaseSync | null {
  const database = new DatabaseSync(file, { timeout: 0 })
  try {
    database.exec('BEGIN EXCLUSIVE')
    locks.add(database)
    return database
  } catch (error) {
    database.close()
    const code = (error as { errcode?: number }).errcode
    if (code === sqliteBusy) return null
    if (code !== sqliteNotADatabase) throw error
    rmSync(file) // damaged, and nobody can hold a lock on it
    return takeLock(file)
  }
}

function listen(folder: string, addressFile: string, onSecondStart: (other: StartArguments) => void): () => void {
  const address = socketAddress(folder)
  rmSync(address, { force: true })
  const server = createServer((socket) => receive(socket, onSecondStart))
  server.listen(address, () => writeFileSync(addressFile, address, { mode: 0o600 }))
  server.unref()
  return () => {
    if (!server.listening) return
    server.close()
    rmSync(addressFile, { force: true })
    if (dirname(address) === folder || process.platform === 'win32') return
    rmSync(dirname(address), { recursive: true, force: true }) // systems tidy up such folders themselves
  }
}

function socketAddress(folder: string): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\vantrel-${crypto.randomUUID()}`
  const address = join(folder, 'instance.socket')
  if (Buffer.byteLength(address) <= longestSocketPath) return address
  return join(mkdtempSync(join(tmpdir(), 'vantrel-')), 'instance.socket')
}

/** One JSON line with the arguments in, "ok" out. */
function receive(socket: Socket, onSecondStart: (other: StartArguments) => void): void {
  let text = ''
  socket.setEncoding('utf8').setTimeout(answerLimit, () => socket.destroy())
  socket.on('error', () => socket.destroy())
  socket.on('data', (chunk: string) => {
    text += chunk
    if (text.length > longestMessage) return socket.destroy()
    if (!text.endsWith('\n')) return
    const other = readStartArguments(text)
    if (!other) return socket.destroy()
    socket.end('ok')
    onSecondStart(other)
  })
}

function readStartArguments(line: string): StartArguments | null {
  try {
    const { argv, cwd, screen } = JSON.parse(line)
    const valid = Array.isArray(argv) && argv.every((argument) => typeof argument === 'string')
    return valid && typeof cwd === 'string' ? { argv, cwd, screen: readScreenAddress(screen) } : null
  } catch {
    return null
  }
}

function readAddress(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return null
  }
}

/** Whether a process at the address has taken the arguments. */
function send(address: string, own: StartArguments, limit: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address)
    let answer = ''
    socket.setEncoding('utf8').setTimeout(limit, () => socket.destroy())
    socket.on('connect', () => socket.write(`${JSON.stringify(own)}\n`))
    socket.on('data', (chunk) => {
      answer += chunk
    })
    socket.on('error', () => {})
    socket.on('close', () => resolve(answer === 'ok'))
  })
}
