import path from 'node:path'
import type { InlineConfig } from 'vite'
import { limitFirstLoad } from './first-load.ts'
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

const hashed = '[name].[hash].js'

export const parts: Record<PartName, Part> = {
  pages: {
    sources: ['renderer', 'shared', 'gx3d', 'platform/page', 'platform/shell/urls.ts'],
    vite: {
      root: path.join(root, 'renderer/app/program'),
      cacheDir: path.join(root, 'node_modules/.vite/pages'),
      oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } },
      plugins: [limitFirstLoad],
      build: {
        outDir: path.join(dist, 'renderer'),
        // The pages' policy refuses the inline script of the polyfill, and fonts and pictures as data.
        modulePreload: { polyfill: false },
        assetsInlineLimit: 0,
        rolldownOptions: {
          output: { entryFileNames: hashed, chunkFileNames: hashed, assetFileNames: '[name].[hash][extname]' },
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
      ssr: { noExternal: true, external: ['@napi-rs/keyring', '@vscode/ripgrep'] },
      build: {
        outDir: path.dirname(builtMain),
        minify: false,
        ssr: true,
        rolldownOptions: { input: { main: path.join(root, 'main/host/entry/main.ts') } },
      },
    },
  },
}
