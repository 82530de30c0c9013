// Runs a command of the project (`npm start`, `npm test`, …) on any machine that has Node 20 or later: brings the
// packages up to date, then goes on with the Node that came with them. Plain JavaScript, because an older Node reads it.
import '../main/program/entry/hide-secrets.mjs'
import { spawn } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import module from 'node:module'
import { constants } from 'node:os'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { needRightTo } from './need-right.mjs'
import { runNpm } from './run-npm.mjs'

const oldestNode = 20
if (Number.parseInt(process.versions.node, 10) < oldestNode) {
  console.error(`This needs Node ${oldestNode} or later. Yours is ${process.versions.node}.`)
  process.exit(1)
}

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))
if (/[#?]/.test(root)) {
  console.error(`Vantrel can't be built in ${root}: no folder on the way may have # or ? in its name.`)
  process.exit(1)
}
const modules = path.join(root, 'node_modules')
/** What npm has installed. It writes this last, so without it an installation was interrupted. */
const record = path.join(modules, '.package-lock.json')
const projectNode = path.join(modules, 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node')

/** With NODE_ENV=production or settings of their own, people would get only some of the packages, or none. */
const allPackages = [
  ...['--include=dev', '--include=optional', '--legacy-peer-deps=false', '--ignore-scripts=false'],
  '--engine-strict=false', // they run on the Node that comes with them
]

const [command, ...args] = process.argv.slice(2)
const script = path.join(root, 'scripts', `${command}.ts`)

endWithNpm()
const wanted = packagesOf(path.join(root, 'package-lock.json'))
if (!packagesAreThere()) await installPackages()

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

/** Optional packages are those of other systems. */
function packagesAreThere() {
  if (!existsSync(record) || !existsSync(projectNode)) return false
  const installed = packagesOf(record)
  return Object.entries(wanted).every(
    ([name, { version, optional }]) =>
      name === '' || (installed[name] ? installed[name].version === version : optional),
  )
}

async function installPackages() {
  console.error('Installing packages …')
  needRightTo(modules)
  // A change is brought in package by package: `npm ci` would first delete what other programs are running from.
  const install = existsSync(record) ? ['install', '--no-save'] : ['ci']
  rmSync(record, { force: true })
  // Packages run scripts of their own, which are to find no secrets.
  const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => !/_(KEY|MNEMONIC)$/i.test(name)))
  // npm must not run on the Node that it is about to replace.
  env.PATH = process.env.PATH.split(path.delimiter)
    .filter((folder) => !folder.startsWith(modules))
    .join(path.delimiter)
  await runNpm([...install, ...allPackages], { cwd: root, env })
  // An older npm says that all went well when it did not.
  if (packagesAreThere()) return
  console.error('The packages could not be fetched. Is this computer online? The next start tries again.')
  process.exit(1)
}

/**
 * npm runs its scripts through a shell, and that keeps a SIGTERM to itself. Not for the program in a terminal, which people
 * end by Ctrl+C: there, it's mostly an agent that ends the shell, since `pkill -f node` finds the word in its command line.
 */
function endWithNpm() {
  if (!process.env.npm_lifecycle_event || (command === 'start' && process.stdin.isTTY)) return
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
  process.title = 'vantrel' // as the program calls itself: it ends with this process
  const child = spawn(projectNode, [fileURLToPath(import.meta.url), command, ...args], {
    stdio: 'inherit',
    detached: process.platform !== 'win32',
  })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal))
  child.on('exit', (code, signal) => process.exit(code ?? 128 + constants.signals[signal]))
}
