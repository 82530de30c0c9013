import path from 'node:path'
import type { InlineConfig } from 'vite'
import { buildThreads } from './build-threads.ts'
import { limitFirstLoad } from './first-load.ts'
import { orderFirstRequests } from './first-requests.ts'
import { writePagePolicy } from './page-policy.ts'
import { root } from './project.ts'

/** The folder of all that is built. */
export const dist = path.join(root, 'dist')

/** The main process as `npm start` runs it. One bundle is ready in half the time that hundreds of files take. */
export const builtMain = path.join(dist, 'main/main.js')

export type PartName = 'pages' | 'bridge' | 'main'

interface Part {
  /** What it is made of: files and folders, from the project's root. */
  sources: string[]
  vite: InlineConfig
}

const pageFolder = path.join(root, 'renderer/app/program')
/** The service worker keeps files of this folder by the hash in their name. */
const hashed = 'assets/[name].[hash]'
const serviceWorker = 'service-worker'

export const parts: Record<PartName, Part> = {
  pages: {
    sources: ['renderer', 'shared', 'gx3d', 'platform/page', 'platform/shell/urls.ts'],
    vite: {
      root: pageFolder,
      cacheDir: path.join(root, 'node_modules/.vite/pages'),
      oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
      plugins: [limitFirstLoad, orderFirstRequests, writePagePolicy],
      build: {
        outDir: path.join(dist, 'renderer'),
        // The pages' policy refuses the inline script of the polyfill, and fonts and pictures as data.
        modulePreload: { polyfill: false },
        assetsInlineLimit: 0,
        rolldownOptions: {
          input: [path.join(pageFolder, 'index.html'), path.join(pageFolder, `${serviceWorker}.ts`)],
          output: {
            // A worker is known by its address, and serves what lies below it.
            entryFileNames: ({ name }) => (name === serviceWorker ? `${name}.js` : `${hashed}.js`),
            chunkFileNames: `${hashed}.js`,
            assetFileNames: `${hashed}[extname]`,
          },
        },
      },
    },
  },
  // One plain script: the shell runs it as text before a page's own scripts.
  bridge: {
    sources: ['main/host/bridge', 'shared', 'platform/shell/urls.ts'],
    vite: {
      build: {
        outDir: dist,
        minify: false,
        lib: {
          entry: path.join(root, 'main/host/bridge/bridge.ts'),
          formats: ['iife'],
          name: 'bridge',
          fileName: () => 'bridge.js',
        },
      },
    },
  },
  main: {
    sources: ['main', 'shared', 'platform'],
    vite: {
      // Packages with native programs stay packages.
      ssr: { noExternal: true, external: ['@napi-rs/keyring', '@vscode/ripgrep', 'pdfjs-dist'] },
      plugins: [buildThreads],
      build: {
        outDir: path.dirname(builtMain),
        minify: false,
        ssr: true,
        rolldownOptions: { input: { main: path.join(root, 'main/program/entry/main.ts') } },
      },
    },
  },
}
