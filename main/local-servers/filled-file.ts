import { statSync } from 'node:fs'
import { askedOnce } from '../support/one-look.ts'

/** A regular file that isn't empty, also by way of a link. What can't be looked at counts as missing. */
export const isFilledFile = askedOnce((file: string): boolean => {
  try {
    const found = statSync(file)
    return found.isFile() && found.size > 0
  } catch {
    return false
  }
})
