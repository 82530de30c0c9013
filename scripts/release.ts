import { execFileSync } from 'node:child_process'
import { createHash, createPublicKey, type KeyObject, sign } from 'node:crypto'
import {
  cpSync,
  createReadStream,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { claudeSdkAddress, claudeSdkLock, recordIn } from '#main/delegates/claude/sdk-package.ts'
import { type PublishedRelease, releaseStatement, releaseTarget } from '#platform/shell/updater.ts'
import { releaseEngines } from './model-server.ts'
import { dist, packagesOfMain } from './parts.ts'
import { root } from './project.ts'
import { copyPackages, licencesOfPackages, packagesUsedIn } from './release-packages.ts'

export interface ReleaseOptions {
  version: string
  channel: 'production' | 'dev'
  /** Counts the builds of one version; 0 when nobody counts. */
  build: number
  /** Where installed programs look for newer ones. */
  feed?: string
  /** Ed25519. Installed programs take only what it has signed. */
  privateKey?: KeyObject
}

/** Starts the version that the file `current` names, on the Node that came with it. */
const launcher = `#!/bin/sh
VX_LAUNCHER=$(readlink -f "$0")
export VX_LAUNCHER
versions=$(dirname "$VX_LAUNCHER")/versions
program=$versions/$(cat "$versions/current")
exec "$program/node_modules/.bin/node" "$program/dist/main/main.js" "$@"
`

/**
 * Writes two folders. `vantrel` is the installed program: it can be copied anywhere, and needs neither npm nor the source.
 * `feed` is what has to lie at the feed's address for installed programs to become this version. Gives the archive's path.
 */
export async function writeRelease(folder: string, options: ReleaseOptions): Promise<string> {
  const installed = path.join(folder, 'vantrel')
  const versions = path.join(installed, 'versions')
  rmSync(folder, { recursive: true, force: true })
  const program = path.join(versions, options.version)
  writeProgram(program, options)
  await tellWhereClaudeSdkLies(path.join(program, claudeSdkLock))
  writeFileSync(path.join(versions, 'current'), options.version)
  writeFileSync(path.join(installed, 'vantrel'), launcher, { mode: 0o755 })
  cpSync(path.join(root, 'renderer/program/icon.svg'), path.join(installed, 'vantrel.svg'))
  return writeFeed(path.join(folder, 'feed'), program, options)
}

/** Packs the installed program for others, who unpack it anywhere and start the file `vantrel` in it. Gives the archive's path. */
export function packForPeople(folder: string, { version, channel }: ReleaseOptions): string {
  const archive = path.join(folder, `vantrel-${version}-${releaseTarget(channel).replace(`${channel}-`, '')}.tar.gz`)
  execFileSync('tar', ['-czf', archive, '-C', folder, 'vantrel'])
  return archive
}

/** Everything lies where it lies in the source, so the program and its launchers find it in the same way. */
function writeProgram(folder: string, options: ReleaseOptions) {
  const copy = (place: string) => {
    if (!existsSync(path.join(root, place))) return
    cpSync(path.join(root, place), path.join(folder, place), {
      recursive: true,
      verbatimSymlinks: true,
      filter: (file) => !/\.test\.ts$|[\\/](testing|node_modules)$/.test(file),
    })
  }
  for (const name of readdirSync(dist)) {
    if (name !== 'release' && !name.endsWith('.built-from')) copy(path.join(path.relative(root, dist), name))
  }
  for (const place of ['resources', 'platform/quorlix', 'platform/swarm', 'platform/claude-agent']) copy(place)
  for (const place of ['.bin/node', 'node/bin', 'inter-ui/package.json', 'inter-ui/variable-latin']) {
    copy(`node_modules/${place}`)
  }
  copyPackages(folder, [...packagesOfMain, ...packagesUsedIn('platform/swarm')])
  copyPackages(folder, [...packagesUsedIn('platform/quorlix'), ...releaseEngines], 'platform/quorlix')
  writeFileSync(path.join(folder, 'LICENCES.txt'), licencesOfPackages())

  const { name } = JSON.parse(readFileSync(path.join(root, 'package.json'), 'utf8'))
  const { version } = options
  writeJson(path.join(folder, 'package.json'), { name, version, private: true, type: 'module' })
  writeJson(path.join(folder, 'resources/build-info.json'), buildInfo(options))
}

/** In a clone npm knows. */
async function tellWhereClaudeSdkLies(lockFile: string) {
  const lock = JSON.parse(readFileSync(lockFile, 'utf8'))
  const record = recordIn(lock)
  record.resolved = await claudeSdkAddress(record.version)
  writeJson(lockFile, lock)
}

function buildInfo({ version, channel, build, feed, privateKey }: ReleaseOptions) {
  const commit = execFileSync('git', ['rev-parse', 'HEAD'], { cwd: root, encoding: 'utf8' }).trim()
  const [, platform, arch] = releaseTarget(channel).split('-')
  const publicKey = privateKey && createPublicKey(privateKey).export({ type: 'spki', format: 'pem' })
  return {
    app: 'desktop-bare',
    channel,
    version,
    build,
    commit,
    shortCommit: commit.slice(0, 10),
    builtAt: new Date().toISOString(),
    platform,
    arch,
    ...(feed && publicKey && { updates: { feed, publicKey } }),
  }
}

async function writeFeed(folder: string, program: string, options: ReleaseOptions): Promise<string> {
  const { version, channel, privateKey } = options
  const target = releaseTarget(channel)
  const name = `vantrel-${version}-${target}${privateKey ? '' : '-unsigned'}.tar.gz`
  const archive = path.join(folder, name)
  mkdirSync(folder, { recursive: true })
  execFileSync('tar', ['-czf', archive, '-C', program, '.'])
  if (!privateKey) return archive

  const hash = createHash('sha256')
  await pipeline(createReadStream(archive), hash)
  const sha256 = hash.digest('hex')
  const signature = sign(null, Buffer.from(releaseStatement(target, { version, sha256 })), privateKey)
  const release = { version, url: name, size: statSync(archive).size, sha256, signature: signature.toString('base64') }
  writeJson(path.join(folder, `${target}.json`), release satisfies PublishedRelease)
  return archive
}

const writeJson = (file: string, value: object) => writeFileSync(file, `${JSON.stringify(value, null, 2)}\n`)
