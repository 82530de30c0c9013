import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { SmokePage } from './smoke-page.ts'

/** Pictures of what a scenario has seen, for people. Nothing depends on them. */
export class Screenshots {
  /** In the order in which they were taken. */
  readonly files: string[] = []
  readonly #page: SmokePage
  readonly #folder: string | undefined

  /** Without a folder none are taken. */
  constructor(page: SmokePage, folder: string | undefined) {
    this.#page = page
    this.#folder = folder
    if (folder) page.enlarge()
  }

  async take(name: `${string}.png`): Promise<void> {
    if (!this.#folder) return
    try {
      const picture = await this.#page.capture()
      if (picture.length === 0) return
      await mkdir(this.#folder, { recursive: true })
      const file = path.join(this.#folder, name)
      await writeFile(file, picture)
      this.files.push(file)
    } catch (error) {
      logNonFatalError('desktop/smoke', error, 'screenshot')
    }
  }
}
