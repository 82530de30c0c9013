import { existsSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { readDrmGpuDevices } from '#main/models/hardware/drm-devices.ts'
import { hasTool } from '#platform/shell/desktop/tool.ts'
import { root } from './project.ts'
import { runNpm } from './run-npm.mjs'
import { stop } from './system.ts'

const folder = path.join(root, 'platform/quorlix')
const modules = path.join(folder, 'node_modules')
/** npm writes it last, so without it an installation was interrupted. */
const record = path.join(modules, '.package-lock.json')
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
export async function needModelServer(engines = [plainEngine]) {
  if (!(await installModelServer(engines))) stop('The server for local models could not be installed: see above.')
}

/** The same for the person's own machine, with its graphics card. The program also starts without it. */
export async function bringModelServer() {
  const hasCard = graphicsEngine !== undefined && hasGraphicsCard()
  if (await installModelServer(hasCard ? releaseEngines : [plainEngine])) return
  console.error('Models on this machine have no server yet: see above. The next start tries again.')
}

const hasGraphicsCard = () =>
  platform === 'linux' ? readDrmGpuDevices().length > 0 : hasTool('nvidia-smi', process.env)

async function installModelServer(engines: readonly string[]): Promise<boolean> {
  const dependencies: Record<string, string> = readJson(path.join(folder, 'package.json')).dependencies
  const version = dependencies['node-llama-cpp']!
  const wanted = { ...dependencies, ...Object.fromEntries(engines.map((engine) => [engine, version])) }
  const isThere = () =>
    existsSync(record) &&
    Object.entries(wanted).every(([name, version]) => {
      const file = path.join(modules, name, 'package.json')
      return existsSync(file) && readJson(file).version === version
    })
  if (isThere()) return true

  const forCards = graphicsEngine && engines.includes(graphicsEngine) ? ', with that for graphics cards' : ''
  console.error(`Installing the server for local models${forCards} …`)
  rmSync(existsSync(record) ? record : modules, { recursive: true, force: true })
  const flags = ['--no-save', '--omit=optional', '--ignore-scripts']
  const names = engines.map((engine) => `${engine}@${version}`)
  await runNpm(['install', ...flags, '--prefix', folder, ...names])
  return isThere()
}

const readJson = (file: string) => JSON.parse(readFileSync(file, 'utf8'))
