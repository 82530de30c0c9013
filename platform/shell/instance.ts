import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'

export type InstanceClaim =
  | { first: true; release(): void }
  /** `handedOver` tells whether the first process took this one's arguments. Wait for it before leaving. */
  | { first: false; handedOver: Promise<boolean> }

export interface StartArguments {
  argv: string[]
  cwd: string
}

const handOverLimit = 2000
const longestMessage = 64 * 1024
const longestSocketPath = 100 // bytes; the OS cuts longer ones off

/** Held here because a database that nobody refers to is closed, and the lock goes with it. */
const locks = new Set<DatabaseSync>()

const sqliteBusy = 5
const sqliteNotADatabase = 26

/** Makes this process the only one of its user-data folder, or hands its arguments to the one that already is. */
export function claimInstance(
  folder: string,
  own: StartArguments,
  onSecondStart: (other: StartArguments) => void,
): InstanceClaim {
  mkdirSync(folder, { recursive: true })
  chmodSync(folder, 0o700)
  const addressFile = join(folder, 'instance.address')
  const lock = takeLock(join(folder, 'instance.lock'))
  if (!lock) return { first: false, handedOver: handOver(addressFile, own) }

  const stopListening = listen(folder, addressFile, onSecondStart)
  return {
    first: true,
    release() {
      stopListening()
      lock.close()
      locks.delete(lock)
    },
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
    server.close()
    rmSync(addressFile, { force: true })
    if (dirname(address) !== folder && process.platform !== 'win32') rmSync(dirname(address), { recursive: true })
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
  socket.setEncoding('utf8').setTimeout(handOverLimit, () => socket.destroy())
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
    const { argv, cwd } = JSON.parse(line)
    const valid = Array.isArray(argv) && argv.every((argument) => typeof argument === 'string')
    return valid && typeof cwd === 'string' ? { argv, cwd } : null
  } catch {
    return null
  }
}

/** The first process may still be starting, so its address is asked for until it answers. */
async function handOver(addressFile: string, own: StartArguments): Promise<boolean> {
  const deadline = Date.now() + handOverLimit
  while (Date.now() < deadline) {
    if (await send(addressFile, own, deadline - Date.now())) return true
    await sleep(50)
  }
  return false
}

function send(addressFile: string, own: StartArguments, limit: number): Promise<boolean> {
  return new Promise((resolve) => {
    let address: string
    try {
      address = readFileSync(addressFile, 'utf8')
    } catch {
      return resolve(false)
    }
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
