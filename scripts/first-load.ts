import type { Plugin, Rolldown } from 'vite'

/** What a window may load before it shows its page, without fonts. The rest is loaded when it is first needed. */
const limit = 1_500_000

export const limitFirstLoad: Plugin = {
  name: 'limit-first-load',
  apply: 'build',
  generateBundle(_, bundle) {
    for (const entry of Object.values(bundle)) {
      if (entry.type !== 'chunk' || !entry.isEntry) continue
      const files = [...filesOfFirstLoad(entry, bundle)]
      const size = files.reduce((sum, file) => sum + sizeOf(bundle[file]), 0)
      if (size > limit) this.error(`${entry.name} first loads ${size} bytes, more than ${limit}: ${files.join(', ')}`)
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
