import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { InlineConfig } from 'vite'
import { needRightTo } from './need-right.mjs'
import { dist, type PartName, parts } from './parts.ts'
import { root } from './project.ts'

/** Room for the files of one part, in bytes, with those of former builds. */
const roomForFiles = 200_000_000

/** Builds those parts whose sources have changed since the last time. Ends this process when one can't be built. */
export async function buildStaleParts(...names: PartName[]) {
  const known = new Map<string, string>() // parts have sources in common
  const stale = names.filter((name) => readIfThere(stampOf(name)) !== stateOf(name, known))
  if (stale.length === 0) return
  needRightTo(dist)
  console.error(`Building ${stale.join(', ')} …`)
  try {
    await buildParts(...stale)
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    process.exit(1)
  }
}

/** Builds parts side by side. */
export async function buildParts(...names: PartName[]) {
  const { NODE_ENV } = process.env
  await Promise.all(
    names.map(async (name) => {
      const state = stateOf(name)
      rmSync(stampOf(name), { force: true })
      await buildWith(parts[name].vite)
      writeFileSync(stampOf(name), state)
    }),
  )
  // Building sets it to `production`, and programs that start from here would take themselves for installed ones.
  if (NODE_ENV === undefined) delete process.env.NODE_ENV
  for (const folder of ['main', 'renderer']) forgetOldFiles(path.join(dist, folder))
}

/** Builds a part in a form of its own. */
export async function buildWith(...configs: InlineConfig[]) {
  const { build, mergeConfig } = await import('vite')
  const common: InlineConfig = {
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: {
      target: 'esnext',
      emptyOutDir: false,
      reportCompressedSize: false,
      chunkSizeWarningLimit: 5000,
      rolldownOptions: { checks: { pluginTimings: false } }, // else a table of build times
    },
  }
  await build(configs.reduce((all, config) => mergeConfig(all, config), common))
}

/** A program that is open goes on loading from the build that it was started with, so files go late, oldest first. */
function forgetOldFiles(folder: string) {
  if (!existsSync(folder)) return
  const files = filesIn(folder).map((file) => ({ file, ...statSync(file) }))
  let size = 0
  for (const { file, size: own } of files.sort((a, b) => b.mtimeMs - a.mtimeMs)) {
    size += own
    if (size > roomForFiles) rmSync(file)
  }
}

const stampOf = (name: PartName) => path.join(dist, `${name}.built-from`)
const readIfThere = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : '')

/** Names, sizes and times of a part's sources. */
function stateOf(name: PartName, known = new Map<string, string>()): string {
  return [...parts[name].sources, 'scripts/parts.ts', 'package-lock.json']
    .map((source) => {
      const state = known.get(source) ?? stateOfSource(source)
      known.set(source, state)
      return state
    })
    .join('\n')
}

function stateOfSource(source: string): string {
  const place = path.join(root, source)
  if (!existsSync(place)) return ''
  return (path.extname(place) ? [place] : filesIn(place))
    .filter((file) => !/\.test\.tsx?$/.test(file))
    .map((file) => {
      const { size, mtimeMs } = statSync(file)
      return `${file.slice(root.length + 1)} ${size} ${mtimeMs}`
    })
    .join('\n')
}

/** Runs at every start, hence by hand: `glob` takes ten times as long. */
function filesIn(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    if (entry.name === 'node_modules') return []
    const place = folder + path.sep + entry.name
    return entry.isDirectory() ? filesIn(place) : [place]
  })
}
