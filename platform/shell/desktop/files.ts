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
const windows: Opener = {
  open: (target) => ['explorer.exe', target],
  // Explorer understands a path between quotes, but not the option with it.
  reveal: (path) => ['explorer.exe', '/select,', path],
}

const openableProtocols = ['http:', 'https:', 'mailto:']
const patience = 2000 // ms; a program that still runs by then has opened its target

/** Opens links and files with the user's own programs. */
export function createFiles(env: NodeJS.ProcessEnv): ShellFiles {
  const opener = { darwin: macos, win32: windows }[process.platform as string] ?? linux

  /** The program gets a life of its own: what it starts must outlive this process. */
  function open(target: string): Promise<boolean> {
    return new Promise((done) => {
      const [program, ...args] = opener.open(target)
      const child = spawn(program, args, { env, detached: true, stdio: 'ignore' })
      child.unref()
      child.on('error', () => done(false))
      child.on('exit', (code) => done(code === 0 || opener === windows)) // Explorer always ends with 1
      setTimeout(() => done(true), patience).unref()
    })
  }

  async function reveal(path: string): Promise<void> {
    const [program, ...args] = opener.reveal(path)
    const { code } = await runTool(program, args, env)
    if (code !== 0 && opener === linux) await open(dirname(path)) // a file manager that can only open folders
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
    showInFolder(path) {
      const target = resolve(path)
      if (!existsSync(target)) return false
      void reveal(target)
      return true
    },
  }
}
