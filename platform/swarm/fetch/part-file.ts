import { constants } from 'node:fs'
import { type FileHandle, mkdir, open } from 'node:fs/promises'
import { dirname } from 'node:path'

/** The beginning of a file that is still being fetched. Its length says how much there is, so it only ever grows whole. */
export class PartFile {
  readonly path: string
  readonly #file: FileHandle
  #length: number

  private constructor(path: string, file: FileHandle, length: number) {
    this.path = path
    this.#file = file
    this.#length = length
  }

  static async open(path: string): Promise<PartFile> {
    await mkdir(dirname(path), { recursive: true })
    const file = await open(path, constants.O_RDWR | constants.O_CREAT)
    return new PartFile(path, file, (await file.stat()).size)
  }

  get length(): number {
    return this.#length
  }

  async append(bytes: Uint8Array): Promise<void> {
    for (let written = 0; written < bytes.length; ) {
      const { bytesWritten } = await this.#file.write(bytes, written, bytes.length - written, this.#length)
      written += bytesWritten
      this.#length += bytesWritten
    }
  }

  async cutTo(length: number): Promise<void> {
    if (length >= this.#length) return
    await this.#file.truncate(length)
    this.#length = length
  }

  read(buffer: Buffer, offset: number, length: number, position: number) {
    return this.#file.read(buffer, offset, length, position)
  }

  /** What was written is on the disk afterwards, so that a file which counts as whole survives a power cut. */
  async close(): Promise<void> {
    await this.#file.sync()
    await this.#file.close()
  }
}
