/*
 * Plays two parts. Imported, it fills a home folder with images and a small shell script; that
 * script starts this same module again with Node, which then acts as the machine. As the machine
 * it listens on a Unix socket, takes one JSON request a line and answers each with a line that
 * carries the same id. Files and shell commands work directly in the folder given as mount-dir,
 * while a plain curl goes out through the egress socket.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'

/**
 * The program that runs virtual machines, without one: the guest's tools work right in the shared folder. `installIn` puts
 * it where the program looks for it, with images to start from.
 *
 *     installVmHelper(home)
 *     const vms = new CoworkVmManager({ homeDir: home, machine: { platform: 'darwin', arch: 'arm64' }, … })
 */
export function installVmHelper(home: string): void {
  const [programs, images] = ['bin', 'vm'].map((name) => path.join(home, '.vantrel', name)) as [string, string]
  for (const folder of [programs, images]) mkdirSync(folder, { recursive: true })
  const program = path.join(programs, 'vx-cowork-vz')
  const command = [process.execPath, fileURLToPath(import.meta.url)].map((part) => `'${part}'`).join(' ')
  // With exec, Node takes the place of the shell, so a signal sent to the started process reaches
  // the SIGTERM handler below.
  writeFileSync(program, `#!/bin/sh\nexec ${command} "$@"\n`)
  chmodSync(program, 0o755)
  writeFileSync(path.join(images, 'vmlinuz'), 'kernel')
  // The text packed here is what runMachine compares its rootfs with, so the machine starts only
  // from an unpacked disk.
  const disk = spawnSync('zstd', ['-q', '-o', path.join(images, 'rootfs.img.zst')], { input: 'root' })
  if (disk.status !== 0) throw new Error(`zstd: ${disk.stderr ?? disk.error}`)
}

if (import.meta.main) runMachine()

function runMachine(): void {
  // parseArgs refuses an option it does not know, so each one the program passes must be named
  // here, even if nothing reads it.
  const names = ['kernel', 'rootfs', 'session-disk', 'mount-dir', 'mount-tag', 'vsock-port', 'unix-socket']
  const more = ['egress-vsock-port', 'egress-unix-socket', 'cpus', 'memory-mib', 'initrd']
  const options = Object.fromEntries([...names, ...more].map((name) => [name, { type: 'string' as const }]))
  const { values } = parseArgs({ options })
  const given = (name: string) => {
    const value = values[name]
    if (typeof value !== 'string') throw new Error(`--${name} is missing.`)
    return value
  }
  if (readFileSync(given('rootfs'), 'utf8') !== 'root') throw new Error('The root disk has no system.')
  const server = createServer((socket) => {
    createInterface({ input: socket }).on('line', (line) => void answer(socket, JSON.parse(line)))
  })
  server.listen(given('unix-socket'))
  process.once('SIGTERM', () => process.exit())

  async function answer(socket: Socket, { id, input, tool }: { id: string; tool: string; input: Input }) {
    const say = (result: object) => socket.write(`${JSON.stringify({ type: 'tool.result', id, ...result })}\n`)
    try {
      // What work returns comes last and wins: a command that exits with 1 turns ok into false
      // without an error text.
      say({ ok: true, ...(await work(tool, input)) })
    } catch (error) {
      say({ ok: false, error: String(error) })
    }
  }

  /** What the guest has at `/workspace`. */
  const place = (file = '') => file.replace(/^\/workspace/, given('mount-dir'))

  async function work(tool: string, input: Input): Promise<object> {
    if (tool === 'read') return { output: readFileSync(place(input.path), 'utf8') }
    if (tool === 'write') {
      writeFileSync(place(input.path), input.content ?? '')
      return { output: 'Written.' }
    }
    if (tool !== 'shell') throw new Error(`This machine has no ${tool}.`)
    const [, url] = /^curl (\S+)$/.exec(input.command ?? '') ?? []
    if (url) return { output: await throughProxy(url), exitCode: 0 }
    // With mount-dir /tmp/m, a workdir of /workspace/src becomes /tmp/m/src.
    const cwd = place(input.workdir ?? input.cwd)
    const { status, stdout } = spawnSync('sh', ['-c', input.command ?? ''], { cwd, encoding: 'utf8' })
    return { ok: status === 0, output: stdout, exitCode: status }
  }

  function throughProxy(url: string): Promise<string> {
    const proxy = connect(given('egress-unix-socket'))
    // A proxy wants the whole URL in the request line. The output is the raw response with its
    // headers, and it is complete only when the proxy closes the connection.
    proxy.write(`GET ${url} HTTP/1.1\r\nHost: ${new URL(url).host}\r\nProxy-Connection: close\r\n\r\n`)
    return text(proxy)
  }
}

interface Input {
  readonly path?: string
  readonly content?: string
  readonly command?: string
  readonly workdir?: string
  readonly cwd?: string
}
