/** A command at work that may change more than it names. */
export interface Company {
  /** One of another chat has worked in the same folder meanwhile: nobody can tell whose changes are whose. */
  readonly hasMetOthers: () => boolean
  readonly end: () => void
}

interface Worker {
  readonly chat: string
  readonly folder: string
  hasMetOthers: boolean
}

/** Gives a function that is called when such a command begins. */
export function makeCompany(): (chat: string, folder: string) => Company {
  const atWork = new Set<Worker>()
  return (chat, folder) => {
    const worker: Worker = { chat, folder, hasMetOthers: false }
    for (const other of atWork) {
      if (other.chat === chat || !(isIn(other.folder, folder) || isIn(folder, other.folder))) continue
      other.hasMetOthers = true
      worker.hasMetOthers = true
    }
    atWork.add(worker)
    return { hasMetOthers: () => worker.hasMetOthers, end: () => void atWork.delete(worker) }
  }
}

const isIn = (folder: string, other: string) => `${other}/`.startsWith(`${folder}/`)
