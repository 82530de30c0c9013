import type { Plugin, Rolldown } from 'vite'

/**
 * Fails a build whose entries, or the module named so, load more bytes than these before they run. The rest is loaded when
 * it is first needed.
 */
export const limitFirstLoad = (limit: number, module?: string): Plugin => ({
  name: 'limit-first-load',
  apply: 'build',
  generateBundle(_, bundle) {
    for (const chunk of Object.values(bundle)) {
      if (chunk.type !== 'chunk') continue
      if (module ? !chunk.facadeModuleId?.endsWith(module) : !chunk.isEntry) continue
      const files = [...filesOfFirstLoad(chunk, bundle)]
      const size = files.reduce((sum, file) => sum + sizeOf(bundle[file]), 0)
      if (size > limit) this.error(`${chunk.name} first loads ${size} bytes, more than ${limit}: ${files.join(', ')}`)
    }
  },
})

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
