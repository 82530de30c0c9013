import type { ShellApp, ShellDialogs, ShellWindow } from '#platform/shell/types.ts'

interface Surroundings {
  readonly app: Pick<ShellApp, 'quit'>
  readonly dialogs: Pick<ShellDialogs, 'message' | 'bringForward'>
  /** What would end with the program. */
  readonly work: () => 'agent' | 'command' | null
  readonly primaryWindow: () => ShellWindow | null
  /** Puts a window before the person; a new one when there is none. */
  readonly show: () => void
}

const questions = {
  agent: {
    message: "An agent hasn't finished",
    detail: 'Closing Vantrel stops it, and the commands that it runs.',
  },
  command: {
    message: 'A command still runs in the background',
    detail: 'Closing Vantrel stops it.',
  },
}

const untilNextTry = 10_000

/** Quits the program for a person who has closed its last window or chosen "Quit". While something works, asks first. */
export function leaving({ app, dialogs, primaryWindow, show, work }: Surroundings): () => Promise<void> {
  let question: Promise<number> | undefined
  /** Until the new window shows its page. One that closes before has found no screen, as after a remote session. */
  let isOpening = false
  let nextTry: NodeJS.Timeout | undefined

  const open = () => {
    if (primaryWindow()) return // somebody has started the program again, at another screen
    show()
    isOpening = true
    primaryWindow()?.page.on('load-finished', () => {
      isOpening = false
    })
  }

  return async () => {
    clearTimeout(nextTry)
    if (question) return dialogs.bringForward(primaryWindow(), question) // it may have been the last window itself
    const atWork = work()
    if (!atWork) return app.quit()
    if (isOpening) {
      isOpening = false
      nextTry = setTimeout(open, untilNextTry)
      return
    }
    question = dialogs.message(primaryWindow(), {
      kind: 'warning',
      title: 'Vantrel',
      ...questions[atWork],
      buttons: ['Stay open', 'Stop and close'],
      defaultId: 0,
      cancelId: 0,
    })
    // Where nobody can be asked any more, the computer is shutting down.
    const answer = await question.catch(() => 1)
    question = undefined
    if (answer === 1) app.quit()
    else open()
  }
}
