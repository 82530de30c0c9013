import { askedOnce } from '../base/files/one-look.ts'
import { statsOf } from '../base/files/stats-of.ts'

/** A regular file that isn't empty, also by way of a link. What can't be looked at counts as missing. */
export const isFilledFile = askedOnce((file: string): boolean => {
  const found = statsOf(file)
  return found?.isFile() === true && found.size > 0
})
