import { randomUUID } from 'node:crypto'
import { lstat, mkdir, realpath, writeFile } from 'node:fs/promises'
import path from 'node:path'

/** More than this would crowd out what else the agent has to read. */
const longestAnswer = 32_000

export interface SpilledOutput {
  readonly text: string
  readonly truncated: boolean
  readonly spilledPath?: string
}

/** Shortens a long output, and keeps the whole of it in a file of the workspace. */
export async function spillRunLocalCommandOutput(workspace: string, output: string): Promise<SpilledOutput> {
  if (output.length <= longestAnswer) return { text: output, truncated: false }
  let folder = await realpath(workspace)
  for (const name of ['.context', 'vantrel']) {
    folder = path.join(folder, name)
    await makeRealFolder(folder)
  }
  const name = `run-local-command-output-${randomUUID().slice(0, 12)}.txt`
  const spilledPath = path.join(folder, name)
  await writeFile(spilledPath, output, { flag: 'wx', mode: 0o600 })
  const note = `[Output exceeded ${longestAnswer} characters (${output.length} total); full output saved to .context/vantrel/${name}]`
  return { text: `${output.slice(0, longestAnswer)}\n\n${note}`, truncated: true, spilledPath }
}

/** A link in its place would lead the output out of the workspace. */
async function makeRealFolder(folder: string): Promise<void> {
  await mkdir(folder, { mode: 0o700 }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error
  })
  if (!(await lstat(folder)).isDirectory()) {
    throw new Error(`Refusing to spill RunLocalCommand output through symlink or non-directory: ${folder}`)
  }
}
