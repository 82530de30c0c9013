import { randomUUID } from 'node:crypto'
import { rename, rm } from 'node:fs/promises'

/** Lets `make` write a file at another place first, so that what was cut off in the middle never counts as there. */
export async function makeWhole(file: string, make: (temporary: string) => Promise<unknown>): Promise<void> {
  const temporary = `${file}.${randomUUID()}.part`
  try {
    await make(temporary)
    await rename(temporary, file)
  } finally {
    await rm(temporary, { force: true })
  }
}
