import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { readDrmGpuDevices } from '#main/models/hardware/drm-devices.ts'
import { hasTool } from '#platform/shell/desktop/tool.ts'
import { root } from './project.ts'
import { stop } from './system.ts'

const folder = path.join(root, 'platform/quorlix')
const { arch, platform } = process

/** For the processor; that of a Mac also uses its graphics. */
const plainEngine =
  platform === 'darwin'
    ? `@node-llama-cpp/${arch === 'arm64' ? 'mac-arm64-metal' : 'mac-x64'}`
    : `@node-llama-cpp/${platform === 'win32' ? 'win' : 'linux'}-${arch}`

/** For graphics cards of any make. Without one the processor takes over. */
const graphicsEngine = arch === 'x64' && platform !== 'darwin' ? `${plainEngine}-vulkan` : undefined

/** What a release brings: nobody knows on which machine it will run. */
export const releaseEngines = graphicsEngine ? [plainEngine, graphicsEngine] : [plainEngine]

/** Installs the packages of the server for local models, or ends this process. */
export function needModelServer(engines = [plainEngine]) {
  if (!installModelServer(engines)) stop('The server for local models could not be installed: see above.')
}

/** The same for the person's own machine, with its graphics card. The program also starts without it. */
export function bringModelServer() {
  const hasCard = graphicsEngine !== undefined && hasGraphicsCard()
  if (installModelServer(hasCard ? releaseEngines : [plainEngine])) return
  console.error('Models on this machine have no server yet: see above. The next start tries again.')
}

const hasGraphicsCard = () =>
  platform === 'linux' ? readDrmGpuDevices().length > 0 : hasTool('nvidia-smi', process.env)

function installModelServer(engines: readonly string[]): boolean {
  const dependencies: Record<string, string> = readJson(path.join(folder, 'package.json')).dependencies
  const version = dependencies['node-llama-cpp']!
  const wanted = { ...dependencies, ...Object.fromEntries(engines.map((engine) => [engine, version])) }
  const isThere = ([name, version]: [string, string]) => {
    const file = path.join(folder, 'node_modules', name, 'package.json')
    return existsSync(file) && readJson(file).version === version
  }
  if (Object.entries(wanted).every(isThere)) return true

  const forCards = graphicsEngine && engines.includes(graphicsEngine) ? ', with that for graphics cards' : ''
  console.error(`Installing the server for local models${forCards} …`)
  const flags = ['--no-save', '--omit=optional', '--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error']
  const names = engines.map((engine) => `${engine}@${version}`)
  const { status } = spawnSync('npm', ['install', ...flags, '--prefix', folder, ...names], {
    stdio: ['ignore', 2, 2],
    shell: platform === 'win32',
  })
  return status === 0
}

const readJson = (file: string) => JSON.parse(readFileSync(file, 'utf8'))
