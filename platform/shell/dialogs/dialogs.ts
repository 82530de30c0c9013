import type { ShellDialogs, ShellWindow } from '../types.ts'
import type { DialogTool } from './requests.ts'

interface DialogOptions {
  /** The desktop's own dialogs; null where there are none, or nobody to see them. */
  findTool(): DialogTool | null
  own(): DialogTool
}

/** Each question has a tool of its own. */
export function createDialogs({ findTool, own }: DialogOptions): ShellDialogs {
  const questions = new WeakMap<Promise<unknown>, { parent: ShellWindow | null; tool: DialogTool }>()

  /** `put` gives null where the desktop's tool can't ask such a question. */
  function ask<T>(parent: ShellWindow | null, put: (tool: DialogTool) => Promise<T> | null): Promise<T> {
    let tool = findTool()
    let asked = tool && put(tool)
    if (!tool || !asked) {
      tool = own()
      asked = put(tool)!
    }
    const question = { parent, tool }
    const answer = asked.then((given) => {
      // The window that asked gets the focus back.
      if (question.parent && !question.parent.isDestroyed()) question.parent.focus()
      return given
    })
    questions.set(answer, question)
    return answer
  }

  return {
    open: (parent, request) => ask(parent, (tool) => tool.chooseFiles(request)),
    save: (parent, request) => ask(parent, (tool) => tool.chooseNewFile(request).then(([path = null]) => path)),
    message: (parent, request) => ask(parent, (tool) => tool.ask(request)),
    bringForward(parent, answer) {
      const question = questions.get(answer)
      if (!question) return
      question.parent = parent
      question.tool.bringForward()
    },
  }
}
