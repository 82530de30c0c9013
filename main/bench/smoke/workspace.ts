import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { SmokeHost } from './smoke-host.ts'

/** Works in a new folder that holds one file. Afterwards the program is where it was, and the folder is gone. */
export async function withSmokeWorkspace<Result>(
  host: Pick<SmokeHost, 'activeCwd' | 'applyWorkingDirectory'>,
  file: { readonly name: string; readonly text: string },
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const before = host.activeCwd
  const folder = await mkdtemp(path.join(tmpdir(), 'vx-smoke-'))
  try {
    await writeFile(path.join(folder, file.name), file.text)
    if (!host.applyWorkingDirectory(folder)) throw new Error(`The program doesn't go to ${folder}.`)
    return await work(folder)
  } finally {
    host.applyWorkingDirectory(before)
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
