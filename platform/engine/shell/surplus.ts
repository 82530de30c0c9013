import type { StoredShell } from '../parts.ts'
import { sizeOf } from './output.ts'

const mostShells = 200
/** In bytes, of all outputs together. */
const mostOutput = 2 * 1024 ** 3

/** Which of these ended shells have to go, since there are too many or their outputs fill the disk. The newest stays. */
export function surplusOf(shells: readonly StoredShell[]): readonly StoredShell[] {
  // By their ends: whoever waited for a long command has yet to read its output.
  const newestFirst = shells.toSorted((a, b) => endOf(b) - endOf(a))
  let total = 0
  const first = newestFirst.findIndex(({ info: { file } }, index) => {
    total += sizeOf(file)
    return index > 0 && (index >= mostShells || total > mostOutput)
  })
  return first === -1 ? [] : newestFirst.slice(first)
}

const endOf = ({ info }: StoredShell) => info.time.completed ?? 0
