import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { unpack } from '#platform/shell/updater.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { ClaudeSdk } from './sdk.ts'

const name = '@anthropic-ai/claude-agent-sdk'
const downloadLimitMs = 120_000

interface Places {
  /** The program's own folder, which names the version. */
  readonly appPath: string
  readonly userDataPath: string
}

/** What npm has written down of the package. Only a release says where it lies. */
interface PackageRecord {
  readonly version: string
  readonly integrity: string
  resolved?: string
}

/**
 * The SDK may not be handed on with the program, so it is fetched when somebody first uses Claude Code. Its optional
 * package, a Claude Code of its own, and those for its other uses aren't needed.
 */
export function claudeSdkLoader(places: Places): () => Promise<ClaudeSdk> {
  let loading: Promise<ClaudeSdk> | undefined
  const load = async () => {
    const folder = await bring(places)
    const file = createRequire(path.join(folder, 'package/package.json')).resolve(name)
    return import(/* @vite-ignore */ pathToFileURL(file).href)
  }
  return () => {
    loading ??= load().catch((error) => {
      loading = undefined
      throw error
    })
    return loading
  }
}

/** The folder of the unpacked package, which is fetched when it isn't there. */
async function bring({ appPath, userDataPath }: Places): Promise<string> {
  const record = recordIn(JSON.parse(await readFile(path.join(appPath, claudeSdkLock), 'utf8')))
  const home = path.join(userDataPath, 'claude-agent-sdk')
  const folder = path.join(home, record.version)
  if (existsSync(folder)) return folder

  const content = await download(record)
  const [algorithm = '', digest] = record.integrity.split(/-(.*)/)
  if (createHash(algorithm).update(content).digest('base64') !== digest) {
    throw new Error("The Claude Agent SDK that was fetched isn't the version that this program was made for.")
  }
  await rm(home, { recursive: true, force: true }) // older versions
  await mkdir(home, { recursive: true })
  const archive = `${folder}.tgz`
  await writeFile(archive, content)
  await unpack(archive, folder)
  await rm(archive)
  return folder
}

async function download({ resolved, version }: PackageRecord): Promise<Uint8Array> {
  const address = resolved ?? (await claudeSdkAddress(version))
  try {
    const response = await fetch(address, { signal: AbortSignal.timeout(downloadLimitMs) })
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    return new Uint8Array(await response.arrayBuffer())
  } catch (error) {
    const why = messageOf(error)
    throw new Error(`The Claude Agent SDK has to be fetched once, but ${new URL(address).host} failed: ${why}`, {
      cause: error,
    })
  }
}

/** From the program's folder: npm's record of the package. */
export const claudeSdkLock = 'platform/claude-agent/package-lock.json'

export const recordIn = (lock: { packages: Record<string, PackageRecord> }) => lock.packages[`node_modules/${name}`]!

/** Where the npm of this machine would fetch it. Installed programs have none, so a release writes it down. */
export async function claudeSdkAddress(version: string): Promise<string> {
  const shell = process.platform === 'win32' // there npm is a script
  const { stdout } = await promisify(execFile)('npm', ['config', 'get', 'registry'], { shell, windowsHide: true })
  return `${stdout.trim().replace(/\/$/, '')}/${name}/-/${path.basename(name)}-${version}.tgz`
}
