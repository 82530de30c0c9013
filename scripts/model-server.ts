import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { root } from './project.ts'
import { stop } from './system.ts'

const folder = path.join(root, 'platform/quorlix')

/** The packages of the server for local models, for tests: without those for graphics cards, a tenth of the size. */
export function needModelServer() {
  const dependencies: Record<string, string> = readJson(path.join(folder, 'package.json')).dependencies
  const version = dependencies['node-llama-cpp']!
  const wanted = { ...dependencies, [enginePackage()]: version }
  const isThere = ([name, version]: [string, string]) => {
    const file = path.join(folder, 'node_modules', name, 'package.json')
    return existsSync(file) && readJson(file).version === version
  }
  if (Object.entries(wanted).every(isThere)) return

  console.error('Installing the server for local models …')
  const flags = ['--no-save', '--omit=optional', '--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error']
  const { status } = spawnSync('npm', ['install', ...flags, '--prefix', folder, `${enginePackage()}@${version}`], {
    stdio: ['ignore', 2, 2],
    shell: process.platform === 'win32',
  })
  if (status !== 0) stop('The server for local models could not be installed: see above.')
}

function enginePackage(): string {
  const { arch, platform } = process
  if (platform === 'darwin') return `@node-llama-cpp/${arch === 'arm64' ? 'mac-arm64-metal' : 'mac-x64'}`
  return `@node-llama-cpp/${platform === 'win32' ? 'win' : 'linux'}-${arch}`
}

const readJson = (file: string) => JSON.parse(readFileSync(file, 'utf8'))
