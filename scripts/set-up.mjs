// Runs a command of the project (`npm start`, `npm test`, …) on any machine that has Node 20 or later: brings the
// packages up to date, then goes on with the Node that came with them. Plain JavaScript, because an older Node reads it.
import '../main/program/entry/hide-secrets.mjs'
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import module from 'node:module'
import { constants } from 'node:os'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const oldestNode = 20
if (Number.parseInt(process.versions.node, 10) < oldestNode) {
  console.error(`This needs Node ${oldestNode} or later. Yours is ${process.versions.node}.`)
  process.exit(1)
}

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))
const modules = path.join(root, 'node_modules')
const projectNode = path.join(modules, 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node')

const [command, ...args] = process.argv.slice(2)
const script = path.join(root, 'scripts', `${command}.ts`)

endWithNpm()
const wanted = packagesOf(path.join(root, 'package-lock.json'))
if (!packagesAreThere()) installPackages()

if (process.versions.node === wanted['node_modules/node'].version) {
  module.enableCompileCache(path.join(modules, '.cache/node')) // the source is TypeScript: saves half of the start
  process.argv = [process.execPath, script, ...args]
  await import(pathToFileURL(script).href)
} else {
  handOver()
}

/** @returns {Record<string, { version?: string, optional?: boolean }>} */
function packagesOf(lockFile) {
  return JSON.parse(readFileSync(lockFile, 'utf8')).packages
}

/** Compares with npm's own record of what it installed. Optional packages are those of other systems. */
function packagesAreThere() {
  const record = path.join(modules, '.package-lock.json')
  if (!existsSync(record) || !existsSync(projectNode)) return false
  const installed = packagesOf(record)
  return Object.entries(wanted).every(
    ([name, { version, optional }]) =>
      name === '' || (installed[name] ? installed[name].version === version : optional),
  )
}

function installPackages() {
  console.error('Installing packages …')
  // A change is brought in package by package: `npm ci` would first delete what other programs are running from.
  const install = existsSync(modules) ? ['install', '--no-save'] : ['ci']
  // npm must not run on the Node that it is about to replace.
  const { PATH } = process.env
  process.env.PATH = PATH.split(path.delimiter)
    .filter((folder) => !folder.startsWith(modules))
    .join(path.delimiter)
  const flags = ['--no-audit', '--no-fund', '--no-update-notifier', '--loglevel=error', '--ignore-scripts=false']
  const { status } = spawnSync('npm', [...install, ...flags], {
    cwd: root,
    stdio: ['ignore', 2, 2],
    shell: process.platform === 'win32',
  })
  process.env.PATH = PATH
  if (status !== 0) {
    console.error('The packages could not be installed: see above.')
    process.exit(1)
  }
}

/** npm runs its scripts through a shell, and that keeps a SIGTERM to itself. */
function endWithNpm() {
  if (!process.env.npm_lifecycle_event) return
  const shell = process.ppid
  const timer = setInterval(() => {
    if (process.ppid === shell) return
    clearInterval(timer)
    process.kill(process.pid, 'SIGTERM')
  }, 500)
  timer.unref()
}

/** Goes on as a child process. In a group of its own it gets each signal once: from here, not from the terminal too. */
function handOver() {
  const child = spawn(projectNode, [fileURLToPath(import.meta.url), command, ...args], {
    stdio: 'inherit',
    detached: process.platform !== 'win32',
  })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal))
  child.on('exit', (code, signal) => process.exit(code ?? 128 + constants.signals[signal]))
}
