import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, rm, stat, writeFile } from 'node:fs/promises'
import { connect, type Socket } from 'node:net'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { stopChild } from '../../base/processes/process.ts'
import { makeWhole } from './make-whole.ts'
import { runProgram } from './run-program.ts'

/** The program that runs a virtual machine, and leads two of its ports to sockets here. */
export interface VmHelper {
  /** Leads to the tools inside. */
  readonly toolSocket: Socket
  stop(): Promise<void>
}

export interface VmHelperStart {
  readonly program: string
  readonly arguments: readonly string[]
  readonly cwd: string
  /** The helper makes it once the machine is up. */
  readonly toolSocketPath: string
  readonly limitMs: number
  readonly signal: AbortSignal
}

const helperName = 'vx-cowork-vz'
const compileLimitMs = 60_000
const signLimitMs = 15_000
const stopLimitMs = 2000
const retryEveryMs = 50
const keptErrors = 4096

/** The system lets only programs run machines that say so in their signature. */
const entitlements = `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>com.apple.security.virtualization</key>
  <true/>
</dict>
</plist>
`

/** Where the helper is, built anew when its source has changed. */
export async function ensureCoworkVzHelper(source: string, folder: string): Promise<string> {
  const program = path.join(folder, helperName)
  await mkdir(folder, { recursive: true })
  if (!(await isStale(program, source))) return program
  const entitlementsPath = `${program}.entitlements.plist`
  await writeFile(entitlementsPath, entitlements)
  await makeWhole(program, async (file) => {
    await runProgram('xcrun', ['swiftc', '-parse-as-library', '-O', source, '-o', file], compileLimitMs)
    await runProgram('codesign', ['--force', '--sign', '-', '--entitlements', entitlementsPath, file], signLimitMs)
  })
  return program
}

async function isStale(program: string, source: string): Promise<boolean> {
  try {
    return (await stat(source)).mtimeMs > (await stat(program)).mtimeMs
  } catch {
    return true
  }
}

/** Waits until the machine is up. Fails when the helper ends before that, or takes too long; then it is ended. */
export async function startVmHelper({
  cwd,
  limitMs,
  program,
  signal,
  toolSocketPath,
  ...given
}: VmHelperStart): Promise<VmHelper> {
  const child = spawn(program, given.arguments, { cwd, signal, stdio: ['ignore', 'ignore', 'pipe'] })
  let said = ''
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    said = (said + text).slice(-keptErrors)
  })
  const over = new AbortController()
  try {
    const toolSocket = await Promise.race([
      reach(toolSocketPath, over.signal),
      ended(child).then((how) =>
        Promise.reject(new Error(`Cowork VM exited before handshake (${how}) — ${said.trim()}`)),
      ),
      delay(limitMs, undefined, { signal: over.signal }).then(() =>
        Promise.reject(new Error(`Cowork VM boot timed out (${limitMs} ms) — ${said.trim()}`)),
      ),
    ])
    return {
      toolSocket,
      async stop() {
        await stopChild(child, stopLimitMs)
        await rm(toolSocketPath, { force: true })
      },
    }
  } catch (error) {
    child.kill('SIGKILL')
    await rm(toolSocketPath, { force: true })
    throw error
  } finally {
    over.abort()
  }
}

/** Fails when the program can't even be started. */
async function ended(child: ChildProcess): Promise<string> {
  const [code, signal] = await once(child, 'exit')
  return `code=${code}, sig=${signal}`
}

async function reach(socketPath: string, signal: AbortSignal): Promise<Socket> {
  for (;;) {
    const socket = connect(socketPath)
    try {
      await once(socket, 'connect', { signal })
      return socket
    } catch {
      socket.destroy()
      await delay(retryEveryMs, undefined, { signal })
    }
  }
}
