import { execFile } from 'node:child_process'
import { access } from 'node:fs/promises'
import { promisify } from 'node:util'
import { recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { hasVersionTriple } from './version.ts'

/** Where the maker publishes the agent's program. */
export interface ReleaseSource {
  /** Holds a description of the latest release for each system. */
  readonly manifests: string
  /** What the addresses of archives begin with. */
  readonly archives: string
}

/** Not known yet. Until then people install the program by hand. */
export const releaseSource: ReleaseSource | undefined = undefined

export interface AntigravityManifest {
  readonly version: string
  /** Of a tar archive. */
  readonly url: string
  readonly sha512: string
}

const manifestLimit = 15_000

export async function fetchAntigravityManifest(source: ReleaseSource): Promise<AntigravityManifest> {
  const target = await antigravityPlatformTarget()
  const response = await fetch(`${source.manifests.replace(/\/+$/, '')}/${target}.json`, {
    headers: { accept: 'application/json' },
    redirect: 'error',
    signal: AbortSignal.timeout(manifestLimit),
  })
  if (!response.ok) throw new Error(`Antigravity manifest HTTP ${response.status} for target ${target}`)
  const manifest = recordOf(await response.json())
  const [version = '', address = '', digest = ''] = [manifest?.version, manifest?.url, manifest?.sha512].map(
    trimmedTextOf,
  )
  // It becomes the name of a folder.
  if (!hasVersionTriple(version) || !/^[\w.+-]+$/.test(version)) {
    throw new Error(`Invalid version in Antigravity manifest: ${JSON.stringify(version)}`)
  }
  const sha512 = digest.toLowerCase()
  if (!/^[\da-f]{128}$/.test(sha512)) throw new Error('Invalid SHA-512 digest in Antigravity manifest')
  const url = URL.parse(address)
  if (!url?.href.startsWith(source.archives)) throw new Error(`Disallowed Antigravity artifact address: ${address}`)
  return { version, url: url.href, sha512 }
}

/** The maker's name for this kind of computer. */
export async function antigravityPlatformTarget(platform = process.platform, arch = process.arch): Promise<string> {
  const system = ({ darwin: 'darwin', win32: 'windows', linux: 'linux' } as Partial<Record<NodeJS.Platform, string>>)[
    platform
  ]
  if (!system) throw new Error(`Unsupported platform/arch for Antigravity CLI: ${platform}/${arch}`)
  const target = `${system}_${arch === 'arm64' ? 'arm64' : 'amd64'}`
  return system === 'linux' && (await hasMusl()) ? `${target}_musl` : target
}

/** Some small systems have another C library. */
async function hasMusl(): Promise<boolean> {
  const isAlpine = access('/etc/alpine-release').then(() => true)
  const saysMusl = (told: { readonly stdout?: string; readonly stderr?: string }) =>
    /musl/i.test(`${told.stdout}${told.stderr}`)
  return isAlpine.catch(() => promisify(execFile)('ldd', ['--version'], { timeout: 1500 }).then(saysMusl, saysMusl))
}
