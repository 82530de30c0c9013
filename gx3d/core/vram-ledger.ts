import { Effect } from 'effect'
import { OutOfVramError } from './errors.ts'

/** What graphics buffers take: whole words. */
export const alignBufferBytes = (bytes: number): number => Math.max(4, Math.ceil(bytes / 4) * 4)

/** A backend's own account of the memory that it has given out. It never exceeds the budget. */
export class VramLedger {
  readonly budgetBytes: number
  #allocated = 0

  constructor(budgetBytes: number) {
    this.budgetBytes = budgetBytes
  }

  get allocatedBytes(): number {
    return this.#allocated
  }

  /** Takes the bytes in place of `freed` ones, which are taken now. */
  charge(label: string, requestedBytes: number, freed = 0): Effect.Effect<void, OutOfVramError> {
    return Effect.suspend(() => {
      const others = Math.max(0, this.#allocated - freed)
      const { budgetBytes } = this
      if (others + requestedBytes > budgetBytes) {
        return Effect.fail(new OutOfVramError({ label, requestedBytes, budgetBytes, allocatedBytes: others }))
      }
      this.#allocated = others + requestedBytes
      return Effect.void
    })
  }

  release(bytes: number): void {
    this.#allocated = Math.max(0, this.#allocated - bytes)
  }
}
