import type { DelegateTarget } from './delegation-turn.ts'

/** By this name an agent goes on with somebody whom it has asked before. */
export interface DelegateHandle {
  /** `sub-01` */
  readonly name: string
  readonly target: DelegateTarget
  /** Empty before the first run. */
  subagentId: string
}

/** Those of each session, in the order in which they were asked. Forgotten when the program ends. */
export class DelegateHandles {
  readonly #sessions = new Map<string, DelegateHandle[]>()

  /** The one that is named, by its handle or by the id of its run; else a new one. */
  resolve(sessionId: string, target: DelegateTarget, named = ''): DelegateHandle {
    const handles = this.#sessions.get(sessionId) ?? []
    const name = named.trim()
    const isNamed = (handle: DelegateHandle) => name !== '' && [handle.name, handle.subagentId].includes(name)
    const known = handles.find((handle) => handle.target === target && isNamed(handle))
    if (known) return known
    const handle = { name: `sub-${String(handles.length + 1).padStart(2, '0')}`, target, subagentId: '' }
    this.#sessions.set(sessionId, [...handles, handle])
    return handle
  }
}
