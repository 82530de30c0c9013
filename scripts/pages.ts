import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { InlineConfig, Plugin, Rolldown } from 'vite'
import { root } from './project.ts'

const dist = path.join(root, 'dist')

/** What a window loads before it can show its page, without fonts. The rest is loaded when it is first needed. */
const firstLoadLimit = 1_500_000

/** The built pages and their bridge depend on these. */
const sources = [
  ...['renderer', 'shared', 'gx3d', 'platform/page', 'platform/shell/urls.ts', 'main/host/bridge'],
  ...['scripts/pages.ts', 'package-lock.json'],
]

/** How Vite reads the pages, for the build and for the server of `npm run dev`. */
export const pages: InlineConfig = {
  configFile: false,
  root: path.join(root, 'renderer/app/program'),
  cacheDir: path.join(root, 'node_modules/.vite/pages'),
  publicDir: false,
  oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
}

/** Builds the pages and their bridge when a source has changed since the last time. */
export async function buildStalePages() {
  const stamp = path.join(dist, 'pages-built-from')
  const state = stateOfSources()
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === state) return
  console.error('Building the pages …')
  rmSync(stamp, { force: true })
  try {
    await buildPages()
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    process.exit(1)
  }
  writeFileSync(stamp, state)
}

export async function buildPages() {
  const { build } = await import('vite')
  const names = '[name].[hash].js'
  await build({
    ...pages,
    logLevel: 'warn',
    plugins: [limitFirstLoad],
    build: {
      outDir: path.join(dist, 'renderer'),
      emptyOutDir: true,
      target: 'esnext',
      // The pages' policy refuses the inline script of the polyfill, and fonts and pictures as data.
      modulePreload: { polyfill: false },
      assetsInlineLimit: 0,
      reportCompressedSize: false,
      rolldownOptions: {
        output: { entryFileNames: names, chunkFileNames: names, assetFileNames: '[name].[hash][extname]' },
      },
    },
  })
  await buildBridge()
}

/** The bridge is one plain script: the shell runs it as text before a page's own scripts. */
export async function buildBridge() {
  const { build } = await import('vite')
  const entry = path.join(root, 'main/host/bridge/bridge.ts')
  await build({
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: {
      outDir: dist,
      emptyOutDir: false,
      target: 'esnext',
      minify: false,
      lib: { entry, formats: ['iife'], name: 'bridge', fileName: () => 'bridge.js' },
    },
  })
}

/** Names, sizes and times of all source files but the tests. Runs at every start, hence by hand: `glob` is too slow. */
function stateOfSources(): string {
  const lines: string[] = []
  const add = (file: string) => {
    const { size, mtimeMs } = statSync(file)
    lines.push(`${path.relative(root, file)} ${size} ${mtimeMs}`)
  }
  const addFolder = (folder: string) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const place = path.join(folder, entry.name)
      if (entry.isDirectory()) addFolder(place)
      else if (!/\.test\.tsx?$/.test(entry.name)) add(place)
    }
  }
  for (const source of sources.map((name) => path.join(root, name)).filter(existsSync)) {
    if (path.extname(source)) add(source)
    else addFolder(source)
  }
  return lines.join('\n')
}

const limitFirstLoad: Plugin = {
  name: 'limit-first-load',
  generateBundle(_, bundle) {
    for (const entry of Object.values(bundle)) {
      if (entry.type !== 'chunk' || !entry.isEntry) continue
      const files = [...filesOfFirstLoad(entry, bundle)]
      const size = files.reduce((sum, file) => sum + sizeOf(bundle[file]), 0)
      if (size > firstLoadLimit) {
        this.error(
          `The first load of ${entry.name} has ${size} bytes, more than ${firstLoadLimit}: ${files.join(', ')}`,
        )
      }
    }
  },
}

function filesOfFirstLoad(chunk: Rolldown.OutputChunk, bundle: Rolldown.OutputBundle, files = new Set<string>()) {
  if (files.has(chunk.fileName)) return files
  files.add(chunk.fileName)
  for (const sheet of chunk.viteMetadata?.importedCss ?? []) files.add(sheet)
  for (const name of chunk.imports) {
    const imported = bundle[name]
    if (imported?.type === 'chunk') filesOfFirstLoad(imported, bundle, files)
  }
  return files
}

function sizeOf(output: Rolldown.OutputBundle[string] | undefined): number {
  if (!output) return 0
  return Buffer.byteLength(output.type === 'chunk' ? output.code : output.source)
}
