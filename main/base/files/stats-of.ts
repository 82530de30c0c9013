import { type Stats, statSync } from 'node:fs'

/** What is there, also by way of a link. Nothing for what can't be reached either, as on a disk that was taken away. */
export function statsOf(file: string): Stats | undefined {
  try {
    return statSync(file, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}
