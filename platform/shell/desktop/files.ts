import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ShellFiles } from '../types.ts'
import { runTool } from './tool.ts'

type Command = [program: string, ...args: string[]]

interface Opener {
  /** Opens a link or a path with the user's own program for it. */
  open(target: string): Command
  /** Shows a path selected in the file manager. */
  reveal(path: string): Command
}

const linux: Opener = {
  open: (target) => ['xdg-open', target],
  reveal(path) {
    const url = pathToFileURL(path).href.replaceAll("'", '%27') // stands between quotes
    const manager = ['--dest', 'org.freedesktop.FileManager1', '--object-path', '/org/freedesktop/FileManager1']
    const method = ['--method', 'org.freedesktop.FileManager1.ShowItems', `['${url}']`, '']
    return ['gdbus', 'call', '--session', ...manager, ...method]
  },
}
const macos: Opener = {
  open: (target) => ['open', target],
  reveal: (path) => ['open', '-R', path],
}
// Without quotes a target would end at its first comma. One with quotes of its own, as in an address, could add options.
const quoted = (target: string) => `"${target.replaceAll('"', '%22')}"`
const windows: Opener = {
  open: (target) => ['explorer.exe', quoted(target)],
  reveal: (path) => ['explorer.exe', `/select,${quoted(path)}`],
}

const openableProtocols = ['http:', 'https:', 'mailto:']
const patience = 2000 // ms; a program that still runs by then has opened its target

/** Opens links and files with the user's own programs. */
export function createFiles(env: NodeJS.ProcessEnv): ShellFiles {
  const opener = { darwin: macos, win32: windows }[process.platform as string] ?? linux

  /** The program gets a life of its own: what it starts must outlive this process. */
  function start([program, ...args]: Command): Promise<boolean> {
    return new Promise((done) => {
      const child = spawn(program, args, { env, detached: true, stdio: 'ignore', windowsVerbatimArguments: true })
      child.unref()
      child.on('error', () => done(false))
      child.on('exit', (code) => done(code === 0 || opener === windows)) // Explorer always ends with 1
      setTimeout(() => done(true), patience).unref()
    })
  }

  const open = (target: string) => start(opener.open(target))

  async function reveal(path: string): Promise<boolean> {
    const command = opener.reveal(path)
    if (opener !== linux) return start(command)
    const [program, ...args] = command
    const { code } = await runTool(program, args, env)
    return code === 0 || open(dirname(path)) // a file manager that can only open folders
  }

  return {
    async openExternal(address) {
      const url = URL.parse(address)
      if (!url || !openableProtocols.includes(url.protocol)) throw new Error(`This link can't be opened: ${address}`)
      if (!(await open(url.href))) throw new Error(`No program could open ${url.href}`)
    },
    async openPath(path) {
      const target = resolve(path)
      if (!existsSync(target)) return `${target} does not exist.`
      return (await open(target)) ? '' : `No program could open ${target}`
    },
    async showInFolder(path) {
      const target = resolve(path)
      return existsSync(target) && reveal(target)
    },
  }
}
