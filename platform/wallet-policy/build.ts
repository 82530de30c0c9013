/*
 * Compiles the AssemblyScript sources in `module` to WebAssembly and hands the result to a Vite
 * build as an asset. The plugin does this when the entry source is loaded, and removes the script
 * chunks once the bundle is generated. `compileWalletPolicy` also works without the plugin and
 * keeps its results under `node_modules/.cache`, named by a hash of what went into them.
 */
import { createHash } from 'node:crypto'
import { mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Plugin } from 'vite'

const folder = path.join(import.meta.dirname, 'module')
const packages = path.join(import.meta.dirname, '../../node_modules')

/** Where the module begins. */
export const policySource = path.join(folder, 'index.ts')

/** Makes `wallet-policy.wasm`, and no script, of the module's source. */
export const buildWalletPolicy: Plugin = {
  name: 'build-wallet-policy',
  async load(id) {
    if (id !== policySource) return
    this.emitFile({ type: 'asset', fileName: 'wallet-policy.wasm', source: await compileWalletPolicy() })
    return ''
  },
  generateBundle(_, bundle) {
    for (const [name, { type }] of Object.entries(bundle)) if (type === 'chunk') delete bundle[name]
  },
}

/** The compiler takes seconds, so what it has made of the same source before is taken again. */
export async function compileWalletPolicy(): Promise<Uint8Array> {
  const cache = path.join(packages, '.cache/wallet-policy')
  const made = path.join(cache, `${await hashOfSource()}.wasm`)
  const known = await readFile(made).catch(() => undefined)
  if (known) return known
  const module = await compile()
  // Written under a name of this process and then renamed, so that a build running at the same
  // time doesn't read half a module.
  const unfinished = `${made}.${process.pid}`
  await mkdir(cache, { recursive: true })
  await writeFile(unfinished, module)
  await rename(unfinished, made)
  return module
}

async function hashOfSource(): Promise<string> {
  // Sorted, because another order of the same files would give another hash. A subfolder here
  // would make `readFile` fail.
  const sources = (await readdir(folder)).sort().map((name) => path.join(folder, name))
  const hash = createHash('sha256')
  // This script holds the compiler's options and `package.json` its version, so a change to either
  // also leads to a new compilation.
  for (const file of [...sources, import.meta.filename, path.join(packages, 'assemblyscript/package.json')]) {
    hash.update(await readFile(file))
  }
  return hash.digest('hex').slice(0, 16)
}

async function compile(): Promise<Uint8Array> {
  const { main } = await import('assemblyscript/asc')
  let module: Uint8Array | undefined
  const options = ['--baseDir', folder, '--outFile', 'module.wasm', '--runtime', 'stub', '-O1', '--noAssert']
  const { error, stderr } = await main([path.basename(policySource), ...options], {
    writeFile: (name, contents) => {
      // The compiler hands its output to this callback; only the binary is kept.
      if (name === 'module.wasm' && typeof contents !== 'string') module = contents
    },
  })
  if (error || !module) throw new Error(`The wallet's rules can't be compiled.\n${stderr}`, { cause: error })
  return module
}
