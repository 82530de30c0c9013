import type { ShellDialogs, ShellWindow } from '../types.ts'
import type { DialogTool } from './requests.ts'

interface DialogOptions {
  /** The desktop's own dialogs; null where there are none, or nobody to see them. */
  findTool(): DialogTool | null
  own: DialogTool
}

export function createDialogs({ findTool, own }: DialogOptions): ShellDialogs {
  /** The window that asked gets the focus back. */
  async function ask<T>(parent: ShellWindow | null, question: Promise<T>): Promise<T> {
    const answer = await question
    if (parent && !parent.isDestroyed()) parent.focus()
    return answer
  }
  return {
    open: (parent, request) => ask(parent, (findTool() ?? own).chooseFiles(request)),
    async save(parent, request) {
      const [path = null] = await ask(parent, (findTool() ?? own).chooseNewFile(request))
      return path
    },
    message: (parent, request) => ask(parent, findTool()?.ask(request) ?? own.ask(request)!),
  }
}
