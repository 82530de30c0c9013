import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { engineNames } from '#platform/engine/index.ts'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { EngineHostContext } from '../context.ts'

/** Where people configure the engine by hand. A file that isn't there yet is made, with what can be filled in. */
export async function getConfigFilePath({ paths, selectedModel }: EngineHostContext): Promise<string> {
  const file = path.join(paths.config, engineNames.configFile)
  const { providerID, id } = toEngineModelRef(selectedModel)
  const content = `${JSON.stringify({ model: `${providerID}/${id}`, mcp: {} }, null, 2)}\n`
  try {
    await mkdir(paths.config, { recursive: true })
    await writeFile(file, content, { flag: 'wx' })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') logNonFatalError('engine', error, 'config-file')
  }
  return file
}
