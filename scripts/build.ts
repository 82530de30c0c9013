import path from 'node:path'
import { build } from 'vite'
import { buildPages } from './pages.ts'
import { mainScript, root } from './project.ts'

// npm run build: a release in dist/. `node dist/main/main.js` does there what `npm start` does from source.
await buildPages()
await build({
  configFile: false,
  publicDir: false,
  logLevel: 'warn',
  // Packages with native programs stay packages.
  ssr: { noExternal: true, external: ['@napi-rs/keyring', '@vscode/ripgrep'] },
  build: { ssr: mainScript, outDir: path.join(root, 'dist/main'), target: 'node24', minify: false },
})
