import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type { InlineConfig } from 'vite'
import { buildWalletPolicy, policySource } from '#platform/wallet-policy/build.ts'
import { buildThreads } from './build-threads.ts'
import { limitFirstLoad } from './first-load.ts'
import { orderFirstRequests } from './first-requests.ts'
import { writePagePolicy } from './page-policy.ts'
import { root } from './project.ts'

/** The folder of all that is built. */
export const dist = path.join(root, 'dist')

/** The main process as `npm start` runs it. One bundle is ready in half the time that hundreds of files take. */
export const builtMain = path.join(dist, 'main/main.js')

/** The script that runs in a page before the page's own. */
export const bridgeFile = path.join(dist, 'bridge.js')

export const runnerFile = path.join(dist, 'runner-daemon.cjs')

/** Packages of the main process that stay packages, since they hold native programs or read files of their own. */
export const packagesOfMain = ['@jitl/quickjs-wasmfile-release-sync', '@napi-rs/keyring', '@vscode/ripgrep'].concat([
  'pdfjs-dist',
  'quickjs-emscripten-core',
  'typescript6',
])

export type PartName = 'pages' | 'worldwright' | 'bridge' | 'main' | 'runner' | 'walletPolicy'

interface Part {
  /** What it is made of: files and folders, from the project's root. */
  sources: string[]
  /** Without this file there is nothing to build yet. */
  entry: string
  vite: InlineConfig
}

const pageFolder = path.join(root, 'renderer/program')
const worldwright = path.join(root, 'renderer/worldwright/index.html')
const runner = path.join(root, 'main/exec/runner/daemon.ts')
/** The service worker keeps files of this folder by the hash in their name. */
const hashed = 'assets/[name].[hash]'
const serviceWorker = 'service-worker'
/** What a page says of itself where no program tells its version. */
const pageBuild = {
  'import.meta.env.VX_VERSION': JSON.stringify(
    JSON.parse(readFileSync(path.join(root, 'package.json'), 'utf8')).version,
  ),
  'import.meta.env.VX_CHANNEL': JSON.stringify(process.env.VX_RELEASE_CHANNEL ?? ''),
  'import.meta.env.VX_DRIFTMARK_URL': JSON.stringify(process.env.DRIFTMARK_URL ?? ''),
}
const pageSources = ['renderer', 'shared', 'gx3d', 'platform/page', 'platform/shell/urls.ts']

/** Importing these changes nothing, so a page gets only those of them that it uses. */
const withoutEffects = /\/(node_modules\/marked|platform\/page)\//

/**
 * A browser reads several files side by side, one thread each, and begins once it has read the longest: so they are of
 * about the same length. Each holds what its modules need of the later ones.
 */
const filesOfFirstLoad = [
  { name: 'packages', test: /\/node_modules\// },
  { name: 'base', test: /\/renderer\/(base|cloud|e2ee|host-bridge|session)\// },
  { name: 'logic', test: /\/renderer\/app\// },
  { name: 'styles', test: /\.css$/ }, // with those of all views, which keep their order only in one file
  { name: 'controls', test: /\/renderer\/(composer|rsi|ui|voice)\// },
].map((file) => ({ ...file, tags: ['$initial' as const] }))

/** Pages that lie side by side in the same folder of the build, each with a root of its own. */
const pagesIn = (folder: string, input: string[]): InlineConfig => ({
  root: folder,
  cacheDir: path.join(root, 'node_modules/.vite', path.basename(folder)),
  define: pageBuild,
  oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
  plugins: [limitFirstLoad(1_500_000), orderFirstRequests, writePagePolicy],
  build: {
    outDir: path.join(dist, 'renderer'),
    // The pages' policy refuses the inline script of the polyfill, and fonts and pictures as data.
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    rolldownOptions: {
      input,
      treeshake: { moduleSideEffects: [{ test: withoutEffects, sideEffects: false }] },
      output: {
        // A worker is known by its address, and serves what lies below it.
        entryFileNames: ({ name }) => (name === serviceWorker ? `${name}.js` : `${hashed}.js`),
        chunkFileNames: `${hashed}.js`,
        assetFileNames: `${hashed}[extname]`,
        codeSplitting: { groups: filesOfFirstLoad },
      },
    },
  },
})

export const parts: Record<PartName, Part> = {
  pages: {
    sources: pageSources,
    entry: path.join(pageFolder, 'index.html'),
    vite: pagesIn(pageFolder, [path.join(pageFolder, 'index.html'), path.join(pageFolder, `${serviceWorker}.ts`)]),
  },
  // Seen from the folder above, its page keeps its folder: /worldwright/index.html.
  worldwright: {
    sources: pageSources,
    entry: worldwright,
    vite: pagesIn(path.join(root, 'renderer'), [worldwright]),
  },
  // One plain script: the shell runs it as text before a page's own scripts.
  bridge: {
    sources: ['main/host/bridge', 'shared', 'platform/shell/urls.ts'],
    entry: path.join(root, 'main/host/bridge/bridge.ts'),
    vite: {
      build: {
        outDir: dist,
        minify: false,
        lib: {
          entry: path.join(root, 'main/host/bridge/bridge.ts'),
          formats: ['iife'],
          name: 'bridge',
          fileName: () => path.basename(bridgeFile),
        },
      },
    },
  },
  main: {
    sources: ['main', 'shared', 'platform'],
    entry: path.join(root, 'main/program/entry/main.ts'),
    vite: {
      ssr: { noExternal: true, external: packagesOfMain },
      plugins: [buildThreads, limitFirstLoad(400_000, '/program/entry/main.ts')], // that starts the browser
      build: {
        outDir: path.dirname(builtMain),
        minify: false,
        ssr: true,
        rolldownOptions: { input: { main: path.join(root, 'main/program/entry/start.ts') } },
      },
    },
  },
  // One file, since it is copied elsewhere before each start: it outlives an update of the program.
  runner: {
    sources: ['main', 'shared', 'platform'],
    entry: runner,
    vite: {
      ssr: { noExternal: true },
      build: {
        outDir: dist,
        minify: false,
        ssr: true,
        rolldownOptions: {
          input: runner,
          output: { format: 'cjs', codeSplitting: false, entryFileNames: path.basename(runnerFile) },
        },
      },
    },
  },
  // The wallet's rules, a module in WebAssembly.
  walletPolicy: {
    sources: ['platform/wallet-policy'],
    entry: policySource,
    vite: {
      plugins: [buildWalletPolicy],
      build: {
        outDir: path.join(dist, 'generated'),
        rolldownOptions: { input: policySource },
      },
    },
  },
}

/** All that the program is made of. Some parts have no source yet. */
export const allParts = (Object.keys(parts) as PartName[]).filter((name) => existsSync(parts[name].entry))
