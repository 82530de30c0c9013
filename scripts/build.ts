import { spawnSync } from 'node:child_process'
import { createPrivateKey } from 'node:crypto'
import { readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { buildParts } from './build-parts.ts'
import { needModelServer, releaseEngines } from './model-server.ts'
import { allParts, dist } from './parts.ts'
import { root } from './project.ts'
import { packForPeople, type ReleaseOptions, writeRelease } from './release.ts'
import { stop } from './system.ts'

// npm run build: everything anew, and nothing else in dist/. `npm start` runs the same files.
// npm run build -- --release: also an installed program and the archive by which others become this version.
const isRelease = process.argv.includes('--release')
if (isRelease && spawnSync('git', ['rev-parse', 'HEAD'], { cwd: root }).status !== 0)
  stop('A release names the commit that it was made from: build it in a clone, with git.')
if (isRelease && process.platform === 'win32') stop('Releases for Windows have no launcher yet: build one elsewhere.')
rmSync(dist, { recursive: true, force: true })
await buildParts(...allParts)
if (isRelease) await release()

/** What belongs to the maker comes from the environment: it must not lie in the source. */
async function release() {
  await needModelServer(releaseEngines) // it comes with the program: there is no npm to add it later
  const { VX_RELEASE_KEY: key, VX_RELEASE_FEED: feed, VX_RELEASE_CHANNEL, VX_RELEASE_BUILD } = process.env
  const { version } = JSON.parse(readFileSync(path.join(root, 'package.json'), 'utf8'))
  const options: ReleaseOptions = {
    version,
    channel: VX_RELEASE_CHANNEL === 'dev' ? 'dev' : 'production',
    build: Number.parseInt(VX_RELEASE_BUILD ?? '', 10) || 0,
    feed: feed?.replace(/\/+$/, ''),
    privateKey: key ? createPrivateKey(key) : undefined,
  }
  const folder = path.join(dist, 'release')
  const update = await writeRelease(folder, options)
  const archive = packForPeople(folder, options)
  if (!key) console.error('The update is not signed, so no program will take it: VX_RELEASE_KEY holds no key.')
  if (!key || !feed)
    console.error('This version will not look for newer ones: that takes VX_RELEASE_KEY and VX_RELEASE_FEED.')
  console.error(`Vantrel ${version} for people to unpack: ${archive}. For updates: ${update}`)
}
