/*
 * Resolves to false on any access failure, not just absence, and never rejects.
 */
import { access } from 'node:fs/promises'

export const exists = (file: string): Promise<boolean> =>
  access(file).then(
    () => true,
    () => false,
  )
