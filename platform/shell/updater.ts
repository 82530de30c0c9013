import { execFile, spawn } from 'node:child_process'
import { createHash, createPublicKey, verify } from 'node:crypto'
import { createWriteStream, existsSync, renameSync, writeFileSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, readFile, rename, rm, rmdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { Events } from './emitter.ts'
import type { ShellApp, ShellUpdater } from './types.ts'

/** What the release build writes under `updates` in `build-info.json`. */
interface UpdateSource {
  feed: string
  publicKey: string // PEM
  target: string // channel, system and processor, such as "production-linux-x64"
}

/** The feed's answer for one channel and system. */
export interface PublishedRelease {
  version: string
  url: string // of a tar archive; may be relative to the answer's own address
  size: number
  sha256: string
  signature: string // Ed25519 over `releaseStatement`, in base64
}

const keptVersions = 3 // the new one, the running one, and the one that a helper in the background may still run

/** For whom a release is that is built here: its channel, system and processor. */
export function releaseTarget(channel: string): string {
  const systems: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macos', win32: 'windows' }
  return `${channel}-${systems[process.platform] ?? 'linux'}-${process.arch}`
}

/** The text that a release's signature covers. It names the target, so a feed can't pass one release off as another. */
export function releaseStatement(target: string, release: Pick<PublishedRelease, 'version' | 'sha256'>): string {
  return `vantrel ${target} ${release.version} ${release.sha256}`
}

/**
 * Releases lie side by side in `versions/<version>/`, next to the file `current` that names the one to start. The
 * launcher above that folder reads it; it tells its own path as `VX_LAUNCHER`. A new release is unpacked beside the
 * running one and becomes the current one when the program quits.
 */
export function createUpdater(
  app: Pick<ShellApp, 'version' | 'resourcesPath' | 'quit' | 'on'>,
  env: NodeJS.ProcessEnv,
): ShellUpdater {
  const events = new Events<{
    checking: []
    available: [version: string]
    'not-available': [version: string]
    error: [Error]
    downloaded: [version: string]
  }>()
  const launcher = env.VX_LAUNCHER
  const versions = join(dirname(launcher ?? ''), 'versions')
  let installing = false
  let installed: string | null = null
  let nextEnv: NodeJS.ProcessEnv | undefined

  app.on('will-quit', () => {
    if (!installed || !launcher) return
    writeFileSync(join(versions, 'current.next'), installed)
    renameSync(join(versions, 'current.next'), join(versions, 'current'))
    // At the very end, for this process still holds the lock.
    const start = () => spawn(launcher, { detached: true, env: nextEnv, stdio: 'ignore' }).unref()
    if (nextEnv) process.once('exit', start)
  })

  async function install(release: PublishedRelease, address: string) {
    if (installing) return
    installing = true
    try {
      const folder = join(versions, release.version)
      if (!existsSync(folder)) {
        await downloadAndUnpack(new URL(release.url, address), release, folder)
        await removeOldVersions(versions, [release.version, app.version])
      }
      installed = release.version
      events.emit('downloaded', release.version)
    } catch (error) {
      events.emit('error', readable(error))
    } finally {
      installing = false
    }
  }

  return {
    on: events.on.bind(events),

    /**
     * Fails when the feed can't be asked, or when somebody else has to install what is new. What goes wrong after that,
     * while downloading, is an `error` event.
     */
    async check() {
      events.emit('checking')
      const source = launcher ? await readSource(app.resourcesPath) : null
      if (!source) throw new Error('Cannot find channel')
      const address = `${source.feed}/${source.target}.json`
      const release = await fetchRelease(address)
      checkRelease(release, source)
      if (!isNewer(release.version, app.version)) return events.emit('not-available', release.version)
      if (!(await isWritable(versions))) {
        throw new Error(`Version ${release.version} is out. Whoever has installed Vantrel here has to update it.`)
      }
      events.emit('available', release.version)
      void install(release, address)
    },

    quitAndInstall(env) {
      nextEnv = env
      app.quit()
    },
  }
}

async function readSource(resources: string): Promise<UpdateSource | null> {
  const text = await readFile(join(resources, 'build-info.json'), 'utf8').catch(() => '{}')
  const { updates, channel } = JSON.parse(text)
  if (!updates) return null
  return { ...updates, target: releaseTarget(channel) }
}

async function fetchRelease(address: string): Promise<PublishedRelease> {
  const response = await fetch(address).catch((error) => {
    throw readable(error)
  })
  if (!response.ok) throw new Error(`HttpError: ${response.status}`)
  return (await response.json()) as PublishedRelease
}

/** Nothing that the feed says counts before this. */
function checkRelease(release: PublishedRelease, source: UpdateSource): void {
  const statement = Buffer.from(releaseStatement(source.target, release))
  if (!verify(null, statement, createPublicKey(source.publicKey), Buffer.from(release.signature, 'base64'))) {
    throw new Error('The update is not signed by its maker.')
  }
  // The version becomes the name of a folder, beside the file `current`.
  if (!/^\d[\w.-]*$/.test(release.version)) throw new Error(`The feed names an impossible version: ${release.version}`)
}

/** Tries it: Windows says of every folder that one may write there. */
async function isWritable(folder: string): Promise<boolean> {
  try {
    await rmdir(await mkdtemp(join(folder, 'trial-')))
    return true
  } catch (error) {
    return !['EACCES', 'EPERM', 'EROFS'].includes((error as NodeJS.ErrnoException).code ?? '')
  }
}

async function downloadAndUnpack(url: URL, release: PublishedRelease, folder: string): Promise<void> {
  const archive = `${folder}.download`
  try {
    await download(url, archive, release)
    await unpack(archive, folder)
  } finally {
    await rm(archive, { force: true })
  }
}

async function download(url: URL, file: string, release: PublishedRelease): Promise<void> {
  const response = await fetch(url)
  if (!response.ok || !response.body) throw new Error(`HttpError: ${response.status}`)
  const hash = createHash('sha256')
  let size = 0
  async function* measured(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      size += chunk.length
      if (size > release.size) throw new Error('The update is larger than announced.')
      hash.update(chunk)
      yield chunk
    }
  }
  await pipeline(Readable.fromWeb(response.body), measured, createWriteStream(file, { mode: 0o600 }))
  if (size !== release.size || hash.digest('hex') !== release.sha256) throw new Error('The update is damaged.')
}

/** The folder gets its name only when it is complete. `tar` is part of all three systems. */
export async function unpack(archive: string, folder: string): Promise<void> {
  const unfinished = `${folder}.unpacking`
  await rm(unfinished, { recursive: true, force: true })
  await mkdir(unfinished)
  await promisify(execFile)('tar', ['-xf', archive, '-C', unfinished])
  await rename(unfinished, folder)
}

async function removeOldVersions(versions: string, used: string[]): Promise<void> {
  const folders = (await readdir(versions, { withFileTypes: true })).filter((entry) => entry.isDirectory())
  const unused = folders.map((entry) => entry.name).filter((name) => !used.includes(name))
  const dated = await Promise.all(
    unused.map(async (name) => ({ name, time: (await stat(join(versions, name))).mtimeMs })),
  )
  const oldest = dated.sort((a, b) => b.time - a.time).slice(keptVersions - used.length)
  await Promise.all(oldest.map(({ name }) => rm(join(versions, name), { recursive: true, force: true })))
}

/** Network errors name their reason only in the cause. */
function readable(error: unknown): Error {
  const { message, cause } = error as Error & { cause?: { code?: string } }
  return cause?.code ? new Error(`${message}: ${cause.code}`, { cause }) : (error as Error)
}

/** Compares versions such as "1.2.0" and "1.2.0-rc15"; a preview comes before its release. */
function isNewer(candidate: string, running: string): boolean {
  const natural = new Intl.Collator('en', { numeric: true })
  const [release = '', preview] = candidate.split(/-(.*)/)
  const [runningRelease = '', runningPreview] = running.split(/-(.*)/)
  const order = natural.compare(release, runningRelease)
  if (order !== 0 || !preview || !runningPreview) return order > 0 || (order === 0 && !preview && !!runningPreview)
  return natural.compare(preview, runningPreview) > 0
}
