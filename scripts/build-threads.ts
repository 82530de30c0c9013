import path from 'node:path'
import type { Plugin } from 'vite'

/** How the source names a module that a thread starts with: so Node finds it by itself. */
const threadModule = /new URL\('(\.[^']+\.ts)', import\.meta\.url\)/g

/** Builds the modules that threads start with, each as a file of its own. */
export const buildThreads: Plugin = {
  name: 'build-threads',
  enforce: 'pre',
  transform(code, importer) {
    return code.replace(threadModule, (_, file: string) => {
      const id = path.resolve(path.dirname(importer), file)
      return `import.meta.ROLLUP_FILE_URL_${this.emitFile({ type: 'chunk', id })}`
    })
  },
  resolveFileUrl({ chunkId, fileName }) {
    const fromChunk = path.posix.relative(path.posix.dirname(chunkId), fileName)
    return `new URL('${fromChunk}', import.meta.url)`
  },
}
